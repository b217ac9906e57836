// Reference-counted objects, and a smart pointer to them.
#pragma once
#include "core/Types.h"
#include "hyx/Memory.h"
#include "hyx/osdep/AtomicInt32.h"
#include <utility>

namespace fq::hyx {

// Interface of every reference-counted object. Outside libraries rely on addRef and release being its first
// two virtual functions.
class IRefCounted {
public:
    virtual void addRef() = 0;
    virtual void release() = 0;

protected:
    ~IRefCounted() = default;
};
template <class T> class RefCountedInterface : public IRefCounted {};

// Thread-safe reference count for classes that implement addRef and release. Both operations return the new
// count; the caller that brings it to 0 must delete the object.
class RefCountedThreadSafePolicy : public DLLAlloced {
public:
    explicit RefCountedThreadSafePolicy(int32_t references = 0) : m_references(references) {}
    virtual ~RefCountedThreadSafePolicy() = default;
    int32_t increment() { return m_references.increment(); }
    int32_t decrement() { return m_references.decrement(); }

private:
    osdep::AtomicInt32 m_references;
};

// Reference count without thread safety, for objects used by one thread only. Both operations return the new
// count.
class RefCountedThreadUnsafePolicy : public DLLAlloced {
public:
    explicit RefCountedThreadUnsafePolicy(int32_t references = 0) : m_references(references) {}
    virtual ~RefCountedThreadUnsafePolicy() = default;
    int32_t increment() { return ++m_references; }
    int32_t decrement() { return --m_references; }

private:
    int32_t m_references;
};

// Holds one reference to an object with addRef and release, or null.
template <class T>
class SmartPtr {
public:
    SmartPtr(OrNull<T*> object = nullptr) : m_object(object)
    {
        if (m_object)
            m_object->addRef();
    }
    SmartPtr(const SmartPtr& other) : SmartPtr(other.m_object) {}
    SmartPtr(SmartPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    ~SmartPtr()
    {
        if (m_object)
            m_object->release();
    }
    // Takes its argument by value, so that the new reference exists before the old one is released: the old
    // object may hold the last reference to the new one.
    SmartPtr& operator=(SmartPtr other) noexcept
    {
        std::swap(m_object, other.m_object);
        return *this;
    }

    T* get() const { return m_object; }
    T* operator->() const { return m_object; }
    T& operator*() const { return *m_object; }
    explicit operator bool() const { return m_object; }
    friend bool operator==(const SmartPtr&, const SmartPtr&) = default;

private:
    T* m_object;
};

}  // namespace fq::hyx
