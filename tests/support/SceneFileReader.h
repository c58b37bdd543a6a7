#pragma once

#include "Sources/QXTypes.h"
#include "Sources/files/QXChunk.h"
#include "mathlib/containers/QXGuid.h"

#include <cstdint>
#include <map>
#include <memory>
#include <string>
#include <vector>

/// Reads a whole scene file without the writer's code and fails the test wherever sizes, offsets, sections,
/// position lists or nested chunks don't fit together.
class SceneFileReader
{
public:
    struct Object
    {
        QXObjectId id = 0;
        bool isReference = false;
        QXClassId classId = 0;
        std::string name;
        std::vector<std::uint8_t> state; ///< the chunk as stored
    };
    struct ManagerData
    {
        QXGuid manager;
        std::vector<std::uint8_t> state;
    };
    struct Dependency
    {
        int category = 0;
        std::vector<QXGuid> plugins;
    };
    struct IncludedFile
    {
        std::string name;
        std::vector<std::uint8_t> content;
    };

    explicit SceneFileReader(const std::string& fileName);

    /// Null when there is none.
    const Object* Find(QXClassId classId, const std::string& name) const;
    int Count(QXClassId classId) const;
    /// A chunk of the file for reading; object references come back as places in the object table.
    static std::unique_ptr<QXChunk> ReadChunk(const std::vector<std::uint8_t>& state);

    /// Makes all objects in another context and loads their states. Answers them by their place in the file.
    std::vector<QXObject*> LoadInto(QXEngineContext& context) const;

    std::uint32_t writeMode = 0;
    bool isHeaderPacked = false;
    bool isDataPacked = false;
    std::vector<Object> objects;
    std::vector<ManagerData> managers;
    std::vector<Dependency> dependencies;
    std::vector<IncludedFile> includedFiles;

private:
    void Read(const std::vector<std::uint8_t>& file);
};
