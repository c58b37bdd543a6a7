#pragma once

#include "Sources/files/QXFile.h"

#include <memory>

class QXMemoryBufferParser;
class QXStreamWriter;

/// Sizes in bytes of what a scene file holds, unpacked.
struct QXSceneFileSizes
{
    std::int64_t header = 0;
    std::int64_t managers = 0;
    std::int64_t data = 0; ///< managers included
    JxArray<int> objects;  ///< of each stored chunk

    /// Offsets are 32-bit numbers.
    bool FitFile() const;
};

QXSceneFileSizes QXMeasureSceneFile(const std::vector<QXSceneFileObject>& entries,
                                    const JxArray<QXSceneFileManager>& managers,
                                    const JxArray<QXPluginDependency>& dependencies);

/// The list of objects, plug-ins and included files; null when there is no memory for it.
std::unique_ptr<QXMemoryBufferParser> QXBuildHeaderBuffer(const QXSceneFileSizes& sizes,
                                                          const std::vector<QXSceneFileObject>& entries,
                                                          const JxArray<QXPluginDependency>& dependencies,
                                                          int includedFileCount);

/// The chunks of managers and objects, each freed as soon as it is written; null when there is no room for
/// them.
std::unique_ptr<QXMemoryBufferParser> QXBuildDataBuffer(const QXSceneFileSizes& sizes,
                                                        std::vector<QXSceneFileObject>& entries,
                                                        JxArray<QXSceneFileManager>& managers);

/// Appends a file to the scene file, with size 0 when it can't be opened; false when not all of it was read
/// and written.
bool QXWriteIncludedFile(QXStreamWriter& stream, const JxString& fileName);
