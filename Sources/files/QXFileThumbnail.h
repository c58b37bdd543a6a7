#pragma once

class JxString;
class QXEngineContext;

/// Renders the main view into a small picture file that ends a scene file. False when there is no picture;
/// the name is that of a file in the context's temporary folder.
bool QXMakeThumbnail(QXEngineContext& context, JxString& fileName);
