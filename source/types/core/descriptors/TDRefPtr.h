// Reference-counted objects of the type descriptor layer, and the pointers that count the references. Create an
// object with new and pass it to a pointer at once; the last pointer to release it deletes it. Threads may share an
// object, but not a pointer variable.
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

// Adds a hash of the object's content. The hash is cached until the content changes.
class TDRefCountedHashedObj : public TDRefCountedObj {
public:
    virtual uint32_t GetHashValue() const;
    virtual uint32_t ComputeHashValue() const = 0;

    // Call before every change of content that the hash depends on.
    void ClearHash() { m_hashValid.store(0, std::memory_order_relaxed); }
    bool HasHash() const { return LoadFirst(m_hashValid); }

protected:
    uint32_t KeptHash() const { return m_hash.load(std::memory_order_relaxed); }
    uint32_t ComputeAndKeepHash() const;

private:
    // Several threads may set these at the same time; they all store the same values.
    mutable std::atomic<uint32_t> m_hash{0};
    mutable std::atomic<uint32_t> m_hashValid{0};
};

// Assigns an object to a pointer; shared by all TDRefPtr types. Assigning the same object has no effect. The new
// reference is added before the old one is released, because the old object may own the new one.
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

// A counted pointer that takes one word. T may be an incomplete type where the pointer is copied, assigned, destroyed
// or tested. Only creating a pointer from a T* and accessing the object need the complete class.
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
    // True if both point to the same object or both are null.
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

// Default arguments for attributes, and the null results of failed operations. They are not inline, because then
// every file that includes this header would check at program start whether they are initialised.
extern const TDImpPtr gNullImpPtr;
extern const TDOMIdImpPtr gNullDAZuImpPtr;
extern const TDNameImpPtr gNullNameImpPtr;
extern const TDTypedefImpPtr gNullTypedefImpPtr;
extern const TDEnumImpPtr gNullEnumImpPtr;
extern const TDUnitsImpPtr gNullUnitsImpPtr;
