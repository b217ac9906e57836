// Objects that count their references, which are mostly CountedPtrs. Any thread may hold a reference; releasing the
// last one deletes the object.
#pragma once
#include <atomic>
#include <cstdint>

class ReferenceCount {
public:
    explicit ReferenceCount(int32_t count = 0) : m_count(count) {}
    ReferenceCount(const ReferenceCount&) = delete;
    ReferenceCount& operator=(const ReferenceCount&) = delete;

    // Add and Drop return the new count.
    int32_t Add() { return m_count.fetch_add(1, std::memory_order_relaxed) + 1; }
    int32_t Drop()
    {
        const int32_t left = m_count.fetch_sub(1, std::memory_order_release) - 1;
        if (left == 0)
            // Makes what other threads did with the object visible before it is deleted.
            std::atomic_thread_fence(std::memory_order_acquire);
        return left;
    }
    // Only the result 1 is reliable: the caller then has the only reference, and sees all that other threads did with
    // the object.
    int32_t Get() const
    {
        const int32_t count = m_count.load(std::memory_order_relaxed);
        if (count == 1)
            std::atomic_thread_fence(std::memory_order_acquire);
        return count;
    }

private:
    std::atomic<int32_t> m_count;
};

// Base for class Node : public RefCounted<Node>. New objects and copies have no reference yet. A class with a private
// destructor must make RefCounted its friend.
template <class Self> class RefCounted {
public:
    int32_t AddRef() { return m_references.Add(); }
    int32_t Release()
    {
        const int32_t left = m_references.Drop();
        if (left == 0)
            delete static_cast<Self*>(this);
        return left;
    }
    int32_t RefCount() const { return m_references.Get(); }

protected:
    RefCounted() = default;
    RefCounted(const RefCounted&) {}
    RefCounted& operator=(const RefCounted&) { return *this; }
    ~RefCounted() = default;

private:
    ReferenceCount m_references;
};

// An object whose references outside code counts, too, through the object's interfaces. Code that makes one for
// outside code must take the first reference. The destructor comes after the operations in the table of the
// interfaces, where no outside caller uses it.
template <class... Interfaces> class CountedObject : public Interfaces... {
public:
    CountedObject(const CountedObject&) = delete;
    CountedObject& operator=(const CountedObject&) = delete;

    uint32_t AddRef() override { return uint32_t(m_references.Add()); }
    uint32_t Release() override
    {
        const int32_t left = m_references.Drop();
        if (left == 0)
            delete this;
        return uint32_t(left);
    }

protected:
    static constexpr int32_t kOfItsMaker = 1;

    explicit CountedObject(int32_t references = 0) : m_references(references) {}
    virtual ~CountedObject() = default;
    int32_t RefCount() const { return m_references.Get(); }

private:
    ReferenceCount m_references;
};
