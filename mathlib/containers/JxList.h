/*
 * Links nodes into a ring through a sentinel inside the list object, so adding to an empty list
 * needs no special case and the end iterator is just the sentinel's address.
 */
#pragma once

#include <utility>

/// A circular, doubly linked list: the sentinel, which holds no value, closes the circle. Elements never
/// move.
template <class T>
class JxList
{
    struct Link
    {
        Link* next = this;
        Link* previous = this;
    };
    struct Node : Link
    {
        explicit Node(T value) : value(std::move(value)) {}
        T value;
    };

public:
    class Iterator
    {
    public:
        explicit Iterator(Link* link) : link(link) {}
        // Not for the end iterator: the sentinel is a bare Link without a value.
        T& operator*() const { return static_cast<Node*>(link)->value; }
        Iterator& operator++()
        {
            link = link->next;
            return *this;
        }
        bool operator==(const Iterator&) const = default;

    private:
        Link* link;
    };

    JxList() = default;
    // The first and last nodes point at the sentinel inside this object, so a memberwise copy
    // would lead into the other list.
    JxList(const JxList&) = delete;
    JxList& operator=(const JxList&) = delete;
    ~JxList()
    {
        // The exchange reads the next link before its node is deleted.
        for (Link* link = sentinel.next; link != &sentinel;)
            delete static_cast<Node*>(std::exchange(link, link->next));
    }

    int Count() const { return count; }
    Iterator begin() { return Iterator(sentinel.next); }
    Iterator end() { return Iterator(&sentinel); }

    void PushBack(T value)
    {
        Node* const node = new Node(std::move(value));
        node->previous = sentinel.previous;
        node->next = &sentinel;
        node->previous->next = node;
        sentinel.previous = node;
        ++count;
    }

private:
    Link sentinel;
    int count = 0;
};
