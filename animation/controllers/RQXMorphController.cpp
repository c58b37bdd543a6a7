/*
 * Samples, edits, compares and serialises morph keys. Sampling finds the two keys around a time
 * and blends them vertex by vertex, or copies the end key when the time lies outside them. A key
 * keeps the size it was made with while the controller's vertexCount can change, so vertex counts
 * are cut to what the arrays hold before they are used. ReadKeys has to take the fields in just
 * the order in which WriteKeys puts them.
 */
#include "animation/controllers/RQXMorphController.h"

#include "mathlib/math/JxStrided.h"

static void CopyKey(const QXMorphKey& key, int count, void* positions, int stride, JxPackedNormal* normals)
{
    count = std::min(count, key.GetVertexCount());
    // Tightly packed output can be copied in one go; other strides go vertex by vertex.
    if (stride == sizeof(JxVec3))
        std::copy_n(key.GetPositions(), count, static_cast<JxVec3*>(positions));
    else
        JxCopyStrided(count, positions, stride, sizeof(JxVec3), key.GetPositions(), sizeof(JxVec3));
    // Without normals in the key the caller's normals stay untouched.
    if (normals && key.GetNormals())
        std::copy_n(key.GetNormals(), count, normals);
}

static void BlendKeys(const QXMorphKey& from, const QXMorphKey& to, float fraction, int count,
                      void* positions, int stride, JxPackedNormal* normals)
{
    count = std::min({count, from.GetVertexCount(), to.GetVertexCount()});
    auto* out = static_cast<char*>(positions);
    for (int i = 0; i < count; ++i, out += stride) {
        const JxVec3& start = from.GetPositions()[i];
        const JxVec3 blended = start + fraction * (to.GetPositions()[i] - start);
        // Copied as bytes, since the stride may put out where a JxVec3 would not be aligned.
        std::memcpy(out, &blended, sizeof(blended));
    }
    if (!normals || !from.GetNormals() || !to.GetNormals())
        return;
    for (int i = 0; i < count; ++i) {
        const JxVec3 start = JxVec3::FromPackedNormal(from.GetNormals()[i]);
        const JxVec3 end = JxVec3::FromPackedNormal(to.GetNormals()[i]);
        // The straight blend of two unit vectors is shorter than one, so it is normalised before
        // packing.
        normals[i] = JxPackedNormal::Encode(JxNormalizeVec3(start + fraction * (end - start)));
    }
}

bool RQXMorphController::SampleIntoArrays(float time, int count, void* positions, int stride,
                                          JxPackedNormal* normals)
{
    if (keys.IsEmpty())
        return false;
    const int key = FindKeyFrom(time);
    if (key == 0 || key == GetKeyCount()) {
        CopyKey(key == 0 ? keys[0] : keys.Back(), count, positions, stride, normals);
        return true;
    }
    const QXMorphKey &from = keys[key - 1], &to = keys[key];
    // With keys at 0 and 10, time 4 gives key 1 and the fraction 4 / 10 = 0.4.
    const float fraction = (time - from.time) / (to.time - from.time);
    BlendKeys(from, to, fraction, count, positions, stride, normals);
    return true;
}

int RQXMorphController::InsertMorphKey(const QXMorphKey* key, bool withNormals)
{
    if (!key)
        return -1;
    const int index = FindKeyFrom(key->time);
    // Returning early here keeps key times distinct on this path, so the division in
    // SampleIntoArrays does not meet two inserted keys of equal time.
    if (HasKey(index) && keys[index].time == key->time)
        return index;

    // Starts out zeroed at the controller's size, so vertices that the given key lacks need no
    // further step. Normals in the given key are kept even when withNormals is false.
    QXMorphKey added(key->time, vertexCount, withNormals || key->GetNormals());
    const int count = CountValid(*key);
    if (key->GetPositions())
        std::copy_n(key->GetPositions(), count, added.GetPositions());
    if (key->GetNormals())
        std::copy_n(key->GetNormals(), count, added.GetNormals());
    keys.Insert(index, std::move(added));
    return index;
}

int RQXMorphController::AddEmptyMorphKey(float time, bool withNormals)
{
    const QXMorphKey empty(time);
    return InsertMorphKey(&empty, withNormals);
}

bool RQXMorphController::CopyKeysFrom(const QXAnimController& other)
{
    // Has to come first: the cast below relies on the base class having accepted the other
    // controller.
    if (!QXKeyStore::CopyKeysFrom(other))
        return false;
    vertexCount = static_cast<const RQXMorphController&>(other).vertexCount;
    return true;
}

bool RQXMorphController::IsSimilar(const QXAnimController* other, float threshold) const
{
    if (!other || other->GetType() != GetType())
        return false;
    const auto& morph = static_cast<const RQXMorphController&>(*other);
    if (morph.vertexCount != vertexCount)
        return false;

    const auto haveEqualVertices = [this](const QXMorphKey& a, const QXMorphKey& b) {
        // Vertices beyond the controller's count do not take part in the comparison.
        const int count = CountValid(a);
        if (count != CountValid(b))
            return false;
        if (a.GetPositions() &&
            (!b.GetPositions() || !std::equal(a.GetPositions(), a.GetPositions() + count, b.GetPositions())))
            return false;
        return !a.GetNormals() ||
               (b.GetNormals() && std::equal(a.GetNormals(), a.GetNormals() + count, b.GetNormals()));
    };
    // With both end iterators given, a different number of keys also counts as a difference.
    return std::equal(keys.begin(), keys.end(), morph.keys.begin(), morph.keys.end(),
                      [&](const QXMorphKey& a, const QXMorphKey& b) {
                          return QXIsWithin(a.time, b.time, threshold) && haveEqualVertices(a, b);
                      });
}

/// Files hold the same number of vertices for each key: what a key lacks is written as zeros.
template <class T>
static void PutPadded(KeyDumpWriter& dump, const T* values, int valid, int count)
{
    if (!values)
        valid = 0;
    dump.PutArray(values, valid);
    // With count 10 and valid 6 this writes four entries of zeros; for a missing array, all ten.
    dump.PutZeros(static_cast<std::int64_t>(count - valid) * static_cast<std::int64_t>(sizeof(T)));
}

std::int64_t RQXMorphController::WriteKeys(void* buffer) const
{
    // The header has one flag for all keys, and the first key decides it.
    const bool withNormals = !keys.IsEmpty() && keys[0].GetNormals();
    KeyDumpWriter dump(buffer);
    dump.Put<std::int32_t>(keys.Count());
    dump.Put<std::int32_t>(vertexCount);
    dump.Put<std::int32_t>(withNormals);
    for (const QXMorphKey& key : keys) {
        const int valid = CountValid(key);
        dump.Put(key.time);
        PutPadded(dump, key.GetPositions(), valid, vertexCount);
        if (withNormals)
            PutPadded(dump, key.GetNormals(), valid, vertexCount);
    }
    return dump.GetSize();
}

std::int64_t RQXMorphController::ReadKeys(const void* buffer, std::int64_t available)
{
    if (!buffer)
        return 0;
    // The old keys go before the header is checked, so a failed read leaves the controller without
    // keys.
    keys.Free();

    KeyDumpReader dump(buffer, available);
    const auto keyCount = dump.Get<std::int32_t>();
    const auto verticesPerKey = dump.Get<std::int32_t>();
    const bool withNormals = dump.Get<std::int32_t>() != 0;
    const std::int64_t vertexSize = sizeof(JxVec3) + (withNormals ? sizeof(JxPackedNormal) : 0);
    // The size is checked before Resize, so a damaged count cannot ask for memory that the buffer
    // does not back up.
    if (dump.HasFailed() || verticesPerKey < 0 ||
        !dump.Holds(keyCount, static_cast<std::int64_t>(sizeof(float)) + verticesPerKey * vertexSize))
        return 0;

    vertexCount = keyCount > 0 ? verticesPerKey : 0; // without keys nothing tells whether it can be true
    keys.Resize(keyCount);
    for (QXMorphKey& key : keys) {
        key = QXMorphKey(dump.Get<float>(), vertexCount, withNormals);
        dump.GetArray(key.GetPositions(), vertexCount);
        if (withNormals)
            dump.GetArray(key.GetNormals(), vertexCount);
    }
    return dump.GetUsed();
}
