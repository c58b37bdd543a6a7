#pragma once

#include "mathlib/containers/JxArray.h"
#include "mathlib/containers/JxCompactArray.h"
#include "mathlib/containers/JxString.h"
#include "mathlib/containers/QXGuid.h"

#include <cstdint>

/// How JxHashMap hashes and compares its keys. `Lookup` is the type by which keys are passed in.
template <class K>
struct JxKeyTraits
{
    using Lookup = const K&;

    static std::uint32_t Hash(const K& key)
    {
        // Pooled objects that lie close together share a bucket.
        if constexpr (std::is_pointer_v<K>)
            return static_cast<std::uint32_t>(reinterpret_cast<std::uintptr_t>(key) >> 8);
        else
            return static_cast<std::uint32_t>(key);
    }
    static bool Equal(const K& a, const K& b) { return a == b; }
};

template <>
struct JxKeyTraits<QXGuid>
{
    using Lookup = const QXGuid&;
    static std::uint32_t Hash(const QXGuid& key) { return key.first; }
    static bool Equal(const QXGuid& a, const QXGuid& b) { return a == b; }
};

template <>
struct JxKeyTraits<JxString>
{
    using Lookup = JxStringRef;
    static std::uint32_t Hash(JxStringRef key) { return JxHashString(key.CStr()); }
    static bool Equal(JxStringRef a, JxStringRef b) { return a == b; }
};

/// A hash table whose entries stand in one array, in the order of insertion; the last entry takes the place
/// of a removed one. Saved tables are written in this order. Inserting and removing makes pointers to entries
/// invalid.
template <class K, class V, class Traits = JxKeyTraits<K>>
class JxHashMap
{
public:
    using Lookup = typename Traits::Lookup;

    struct Entry
    {
        K key;
        V value;
        Entry* next; // in the same bucket
    };

    /// The bucket count is raised to a power of two. The table holds three entries for every four buckets
    /// before it doubles.
    explicit JxHashMap(int bucketCount = 16) { Rehash(bucketCount); }
    JxHashMap(const JxHashMap& other) : JxHashMap(other.buckets.Count())
    {
        for (const Entry& entry : other)
            Append(entry.key, entry.value);
    }
    JxHashMap(JxHashMap&& other) : JxHashMap() { Swap(other); }
    JxHashMap& operator=(JxHashMap other) noexcept
    {
        Swap(other);
        return *this;
    }

    int Count() const { return entries.Count(); }
    bool IsEmpty() const { return entries.IsEmpty(); }
    /// Entries that the table holds before it doubles.
    int Capacity() const { return entries.Capacity(); }

    Entry* begin() { return entries.begin(); }
    Entry* end() { return entries.end(); }
    const Entry* begin() const { return entries.begin(); }
    const Entry* end() const { return entries.end(); }

    /// The key's entry, the end when there is none.
    Entry* Find(Lookup key)
    {
        Entry* const entry = *LinkTo(key);
        return entry ? entry : end();
    }
    const Entry* Find(Lookup key) const { return const_cast<JxHashMap*>(this)->Find(key); }
    bool Contains(Lookup key) const { return Find(key) != end(); }

    /// Address of the key's value, null when there is none.
    V* FindValue(Lookup key)
    {
        Entry* const entry = *LinkTo(key);
        return entry ? &entry->value : nullptr;
    }
    const V* FindValue(Lookup key) const { return const_cast<JxHashMap*>(this)->FindValue(key); }
    /// Text of the key's value, null when there is none.
    const char* FindText(Lookup key) const requires std::is_same_v<V, JxString>
    {
        const V* const value = FindValue(key);
        return value ? value->CStr() : nullptr;
    }

    /// Stores the value for the key, in place of an earlier one.
    Entry* Insert(Lookup key, V value)
    {
        if (Entry* const entry = *LinkTo(key)) {
            entry->value = std::move(value);
            return entry;
        }
        K ownKey(key); // the key may lie in an entry that is about to move
        if (entries.Count() == entries.Capacity())
            Rehash(2 * buckets.Count());
        return Append(std::move(ownKey), std::move(value));
    }

    void Remove(Lookup key)
    {
        Entry** const link = LinkTo(key);
        Entry* const removed = *link;
        if (!removed)
            return;
        *link = removed->next;
        Entry& last = entries.Back();
        if (removed != &last) {
            Entry** toLast = &Bucket(last.key);
            while (*toLast != &last)
                toLast = &(*toLast)->next;
            *toLast = removed;
            *removed = std::move(last);
        }
        entries.GrowBy(-1);
    }

    /// Drops all entries and keeps the storage.
    void Clear()
    {
        entries.Clear();
        std::fill(buckets.begin(), buckets.end(), nullptr);
    }

    /// Gives the table at least so many buckets and as many as its entries need. The entries keep their
    /// order.
    void Rehash(int bucketCount)
    {
        std::int64_t count = std::max<std::int64_t>(4, JxNextPowerOfTwo(std::max(bucketCount, 0)));
        while (count / 4 * 3 < entries.Count())
            count *= 2;
        JxCompactArray<Entry*> fresh;
        fresh.Resize(static_cast<int>(count));
        std::fill(fresh.begin(), fresh.end(), nullptr);
        entries.Reserve(count / 4 * 3);
        buckets.Swap(fresh);
        for (Entry& entry : entries)
            LinkIn(entry);
    }

    void Swap(JxHashMap& other) noexcept
    {
        entries.Swap(other.entries);
        buckets.Swap(other.buckets);
    }

private:
    Entry*& Bucket(Lookup key)
    {
        return buckets[static_cast<int>(Traits::Hash(key) & (buckets.Count() - 1u))];
    }

    /// The link that leads to the key's entry, or the null at the end of its chain.
    Entry** LinkTo(Lookup key)
    {
        Entry** link = &Bucket(key);
        while (*link && !Traits::Equal((*link)->key, key))
            link = &(*link)->next;
        return link;
    }

    void LinkIn(Entry& entry)
    {
        Entry*& bucket = Bucket(entry.key);
        entry.next = bucket;
        bucket = &entry;
    }

    /// Adds an entry whose key is new. There must be a free slot.
    Entry* Append(K key, V value)
    {
        assert(entries.Count() < entries.Capacity());
        entries.GrowBy(1);
        Entry& entry = entries.Back();
        entry.key = std::move(key);
        entry.value = std::move(value);
        LinkIn(entry);
        return &entry;
    }

    JxArray<Entry> entries;
    JxCompactArray<Entry*> buckets;
};
