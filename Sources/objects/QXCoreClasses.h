#pragma once

/// Registers the classes of the engine core and the behaviour library.
void QXRegisterCoreClasses();
