#pragma once

#include "animation/controllers/KeyDump.h"
#include "animation/controllers/QXAnimController.h"
#include "mathlib/containers/JxArray.h"

#include <algorithm>

/// Keeps keys in the order of their times. The base is the interface that the controller serves.
template <class Key, class Base = QXAnimController>
class QXKeyStore : public Base
{
public:
    int GetKeyCount() const override { return keys.Count(); }

    Key* FetchKey(int index) override { return HasKey(index) ? &keys[index] : nullptr; }

    void DeleteKey(int index) override
    {
        if (!HasKey(index))
            return;
        keys[index] = Key(); // frees what the key holds
        keys.RemoveAt(index);
        DropDerivedData();
    }

    bool CopyKeysFrom(const QXAnimController& other) override
    {
        if (other.GetType() != this->GetType())
            return false;
        keys = static_cast<const QXKeyStore&>(other).keys;
        this->SetLength(other.GetLength());
        DropDerivedData();
        return true;
    }

protected:
    using Base::Base;

    /// What was worked out from the keys no longer holds.
    virtual void DropDerivedData() {}

    bool HasKey(int index) const { return index >= 0 && index < GetKeyCount(); }

    /// Index of the first key that isn't before the time; the key count when all are.
    int FindKeyFrom(float time) const
    {
        // Most keys arrive in their order: look at the end first.
        if (keys.IsEmpty() || !(keys.Back().time >= time))
            return GetKeyCount();
        const auto place = std::lower_bound(keys.begin(), keys.end(), time,
                                            [](const Key& key, float limit) { return key.time < limit; });
        return static_cast<int>(place - keys.begin());
    }

    JxArray<Key> keys;
};

inline bool QXIsWithin(float a, float b, float threshold)
{
    // Not-a-number is within no threshold of anything.
    const float difference = a - b;
    return difference <= threshold && -difference <= threshold;
}

inline bool QXIsWithin(const JxVec3& a, const JxVec3& b, float threshold)
{
    return QXIsWithin(a.x, b.x, threshold) && QXIsWithin(a.y, b.y, threshold) &&
           QXIsWithin(a.z, b.z, threshold);
}

inline bool QXIsWithin(const JxQuat& a, const JxQuat& b, float threshold)
{
    return QXIsWithin(a.x, b.x, threshold) && QXIsWithin(a.y, b.y, threshold) &&
           QXIsWithin(a.z, b.z, threshold) && QXIsWithin(a.w, b.w, threshold);
}

/// Controller of one value at a time. A family adds how values run from key to key.
template <class Key>
class QXValueController : public QXKeyStore<Key>
{
public:
    using Value = typename Key::Value;

    bool SampleAt(float time, void* value) override
    {
        if (keys.IsEmpty())
            return false;
        const Value sampled = Sample(time);
        std::memcpy(value, &sampled, sizeof(sampled));
        return true;
    }

    int InsertKey(const QXAnimKey* key) override
    {
        if (!key)
            return -1;
        const Key& added = static_cast<const Key&>(*key);
        const int index = this->FindKeyFrom(added.time);
        if (this->HasKey(index) && keys[index].time == added.time)
            keys[index].value = added.value;
        else
            keys.Insert(index, added);
        this->DropDerivedData();
        return index;
    }

    std::int64_t WriteKeys(void* buffer) const override
    {
        KeyDumpWriter dump(buffer);
        dump.Put<std::int32_t>(keys.Count());
        dump.PutArray(keys.begin(), keys.Count());
        return dump.GetSize();
    }

    std::int64_t ReadKeys(const void* buffer, std::int64_t available) override
    {
        if (!buffer)
            return 0;
        keys.Free();
        this->DropDerivedData();

        KeyDumpReader dump(buffer, available);
        const auto count = dump.Get<std::int32_t>();
        if (dump.HasFailed() || !dump.Holds(count, sizeof(Key)))
            return 0;
        keys.Resize(count);
        dump.GetArray(keys.begin(), count);
        return dump.GetUsed();
    }

    bool IsSimilar(const QXAnimController* other, float threshold) const override
    {
        if (!other || other->GetType() != this->GetType())
            return false;
        const auto& otherKeys = static_cast<const QXValueController*>(other)->keys;
        return std::equal(keys.begin(), keys.end(), otherKeys.begin(), otherKeys.end(),
                          [this, threshold](const Key& a, const Key& b) {
                              return HaveEqualShape(a, b) && QXIsWithin(a.time, b.time, threshold) &&
                                     QXIsWithin(a.value, b.value, threshold);
                          });
    }

protected:
    using QXKeyStore<Key>::QXKeyStore;
    using QXKeyStore<Key>::keys;

    /// The value between the key before the given one and that key. The fraction is above 0 and up to 1.
    virtual Value Interpolate(int key, float fraction) = 0;

    /// Whether two keys of equal time and value give the same curve. No threshold applies.
    virtual bool HaveEqualShape(const Key& /*a*/, const Key& /*b*/) const { return true; }

private:
    Value Sample(float time)
    {
        // Written so that not-a-number, as time or as key time, ends here as well.
        if (!(time > keys[0].time))
            return keys[0].value;
        if (!(time < keys.Back().time))
            return keys.Back().value;
        const int key = this->FindKeyFrom(time);
        const float start = keys[key - 1].time;
        return Interpolate(key, (time - start) / (keys[key].time - start));
    }
};
