#pragma once

/// Registers the classes of the render engine and its log source. Once a start of the engine, before the
/// first engine context.
void RQXRegisterRenderClasses();
