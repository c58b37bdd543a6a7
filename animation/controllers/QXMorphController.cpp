/*
 * Gives morph keys deep copies of their vertex arrays and routes the general key insertion to
 * InsertMorphKey.
 */
#include "animation/controllers/QXMorphController.h"

#include <algorithm>

template <class T>
static std::unique_ptr<T[]> CopyArray(const std::unique_ptr<T[]>& array, int count)
{
    if (!array)
        return nullptr;
    auto copy = std::make_unique<T[]>(count);
    std::copy_n(array.get(), count, copy.get());
    return copy;
}

QXMorphKey::QXMorphKey(float time, int vertexCount, bool withNormals)
    : QXAnimKey(time), vertexCount(vertexCount), positions(std::make_unique<JxVec3[]>(vertexCount))
{
    if (withNormals)
        CreateNormals();
}

// vertexCount is declared before the arrays, so it is already set when CopyArray reads it.
QXMorphKey::QXMorphKey(const QXMorphKey& other)
    : QXAnimKey(other), vertexCount(other.vertexCount), positions(CopyArray(other.positions, vertexCount)),
      normals(CopyArray(other.normals, vertexCount))
{}

QXMorphKey& QXMorphKey::operator=(const QXMorphKey& other)
{
    // The temporary makes this pick the move assignment instead of calling itself. The old arrays
    // go only once the copy is complete, so assigning a key to itself works too.
    return *this = QXMorphKey(other);
}

void QXMorphKey::CreateNormals()
{
    if (!normals)
        normals = std::make_unique<JxPackedNormal[]>(vertexCount);
}

int QXMorphController::InsertKey(const QXAnimKey* key)
{
    return InsertMorphKey(static_cast<const QXMorphKey*>(key), true);
}
