#pragma once

#include "animation/controllers/QXAnimController.h"
#include "mathlib/math/JxPackedNormal.h"

#include <memory>

/// The vertices of a mesh at one time. Either array can be missing; both hold GetVertexCount entries.
class QXMorphKey : public QXAnimKey
{
public:
    QXMorphKey() = default;
    explicit QXMorphKey(float time) : QXAnimKey(time) {}

    /// All positions and normals are zero.
    QXMorphKey(float time, int vertexCount, bool withNormals);
    QXMorphKey(const QXMorphKey& other);
    QXMorphKey& operator=(const QXMorphKey& other);
    QXMorphKey(QXMorphKey&&) noexcept = default;
    QXMorphKey& operator=(QXMorphKey&&) noexcept = default;

    int GetVertexCount() const { return vertexCount; }
    JxVec3* GetPositions() { return positions.get(); }
    const JxVec3* GetPositions() const { return positions.get(); }
    JxPackedNormal* GetNormals() { return normals.get(); }
    const JxPackedNormal* GetNormals() const { return normals.get(); }

    /// Adds zero normals unless there are some.
    void CreateNormals();
    void DropNormals() { normals.reset(); }

private:
    int vertexCount = 0;
    std::unique_ptr<JxVec3[]> positions;
    std::unique_ptr<JxPackedNormal[]> normals;
};

/// The keys of a mesh whose vertices all move.
class QXMorphController : public QXAnimController
{
public:
    int InsertKey(const QXAnimKey* key) override;
    QXMorphKey* FetchKey(int index) override = 0;

    /// The new key holds the controller's number of vertices: what the given one lacks is zero. A key of
    /// exactly that time stays as it is.
    virtual int InsertMorphKey(const QXMorphKey* key, bool withNormals) = 0;
    virtual int AddEmptyMorphKey(float time, bool withNormals) = 0;

    /// Writes up to count positions, stride bytes apart, and packed normals unless that pointer is null.
    /// False without keys.
    virtual bool SampleIntoArrays(float time, int count, void* positions, int stride,
                                  JxPackedNormal* normals) = 0;

    /// For keys to come; those that exist keep their size.
    virtual void SetVertexCount(int count) = 0;
    virtual int GetVertexCount() const = 0;

protected:
    using QXAnimController::QXAnimController;
};
