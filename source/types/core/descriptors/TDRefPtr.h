// Shared objects of the type-descriptor layer, which count who refers to them, and the pointers that do
// the counting. An object is made with new and handed to a pointer at once; the last pointer that lets
// go deletes it. Objects may be shared between threads, a single pointer variable may not.
#pragma once
#include "core/Types.h"
#include "core/memory/Counted.h"
#include "core/threads/Atomic.h"
#include <concepts>
#include <cstdint>
#include <utility>

class TDRefCountedObj : public RefCounted<TDRefCountedObj> {
public:
    TDRefCountedObj() = default;
    TDRefCountedObj(const TDRefCountedObj&) = delete;
    TDRefCountedObj& operator=(const TDRefCountedObj&) = delete;
    virtual ~TDRefCountedObj() = default;
};

// Adds a hash of the object's content, which is kept until the content changes.
class TDRefCountedHashedObj : public TDRefCountedObj {
public:
    virtual uint32_t GetHashValue() const;
    virtual uint32_t ComputeHashValue() const = 0;

    // Every operation that changes what enters the hash calls this first.
    void ClearHash() { m_hashValid.store(0, std::memory_order_relaxed); }
    bool HasHash() const { return LoadFirst(m_hashValid); }

protected:
    uint32_t KeptHash() const { return m_hash.load(std::memory_order_relaxed); }
    uint32_t ComputeAndKeepHash() const;

private:
    // Several threads may fill these at once; all of them store the same.
    mutable std::atomic<uint32_t> m_hash{0};
    mutable std::atomic<uint32_t> m_hashValid{0};
};

// What all the pointers share. Nothing happens when the pointer holds that object already. The new
// reference is taken first: the new object may live only through the old one.
inline void TDRefPtrAssign(TDRefCountedObj** pointerInOut, OrNull<TDRefCountedObj*> raw)
{
    TDRefCountedObj* old = *pointerInOut;
    if (old == raw)
        return;
    if (raw)
        raw->AddRef();
    *pointerInOut = raw;
    if (old)
        old->Release();
}

// One word. T may still be an incomplete type where a pointer is copied, assigned, destroyed or tested;
// only making one from a T* and reaching the object need the class itself.
template <class T> class TDRefPtr {
public:
    constexpr TDRefPtr() = default;
    constexpr TDRefPtr(std::nullptr_t) {}
    TDRefPtr(OrNull<T*> raw) : m_object(raw)
    {
        if (m_object)
            m_object->AddRef();
    }
    TDRefPtr(const TDRefPtr& other) : m_object(other.m_object)
    {
        if (m_object)
            m_object->AddRef();
    }
    TDRefPtr(TDRefPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    template <class U> requires std::convertible_to<U*, T*>
    TDRefPtr(const TDRefPtr<U>& other) : TDRefPtr(other.Get()) {}
    ~TDRefPtr()
    {
        if (m_object)
            m_object->Release();
    }

    TDRefPtr& operator=(const TDRefPtr& other)
    {
        TDRefPtrAssign(&m_object, other.m_object);
        return *this;
    }
    TDRefPtr& operator=(TDRefPtr&& other) noexcept
    {
        TDRefPtr taken(std::move(other));
        std::swap(m_object, taken.m_object);
        return *this;
    }

    T* Get() const { return static_cast<T*>(m_object); }
    T* operator->() const { return Get(); }
    T& operator*() const { return *Get(); }
    bool IsValid() const { return m_object; }
    explicit operator bool() const { return m_object; }
    // The same object, or both null.
    friend bool operator==(const TDRefPtr& a, const TDRefPtr& b) { return a.m_object == b.m_object; }

private:
    TDRefCountedObj* m_object = nullptr;
};

class TDImp;
class TDOMIdImp;
class TDAttributeImp;
class TDNameImp;
class TDTypedefImp;
class TDEnumImp;
class TDUnitsImp;
class TDEventRegDAZuInfoImp;
class TDIVISubTypeImp;

using TDImpPtr = TDRefPtr<TDImp>;
using TDOMIdImpPtr = TDRefPtr<TDOMIdImp>;
using TDAttributeImpPtr = TDRefPtr<TDAttributeImp>;
using TDNameImpPtr = TDRefPtr<TDNameImp>;
using TDTypedefImpPtr = TDRefPtr<TDTypedefImp>;
using TDEnumImpPtr = TDRefPtr<TDEnumImp>;
using TDUnitsImpPtr = TDRefPtr<TDUnitsImp>;
using TDEventRegDAZuInfoImpPtr = TDRefPtr<TDEventRegDAZuInfoImp>;
using TDIVISubTypeImpPtr = TDRefPtr<TDIVISubTypeImp>;
static_assert(sizeof(TDImpPtr) == sizeof(void*));

// The defaults of constructors that take attributes, and what failed operations hand out a copy of. Not inline: every file
// that includes this would check them when the program starts.
extern const TDImpPtr gNullImpPtr;
extern const TDOMIdImpPtr gNullDAZuImpPtr;
extern const TDNameImpPtr gNullNameImpPtr;
extern const TDTypedefImpPtr gNullTypedefImpPtr;
extern const TDEnumImpPtr gNullEnumImpPtr;
extern const TDUnitsImpPtr gNullUnitsImpPtr;
