// Objects that are shared by counting who refers to them, and the pointer that does the counting.
#pragma once
#include "core/Types.h"
#include "hyx/Memory.h"
#include "hyx/osdep/AtomicInt32.h"
#include <utility>

namespace fq::hyx {

// The first two operations of every shared object, also of those that outside libraries hand out.
class IRefCounted {
public:
    virtual void addRef() = 0;
    virtual void release() = 0;

protected:
    ~IRefCounted() = default;
};
template <class T> class RefCountedInterface : public IRefCounted {};

// The count of a shared object, for classes that implement addRef and release with it: whoever brings
// it down to 0 deletes the object. Both operations return the new count.
class RefCountedThreadSafePolicy : public DLLAlloced {
public:
    explicit RefCountedThreadSafePolicy(int32_t references = 0) : m_references(references) {}
    virtual ~RefCountedThreadSafePolicy() = default;
    int32_t increment() { return m_references.increment(); }
    int32_t decrement() { return m_references.decrement(); }

private:
    osdep::AtomicInt32 m_references;
};

// The same for objects that stay on one thread.
class RefCountedThreadUnsafePolicy : public DLLAlloced {
public:
    explicit RefCountedThreadUnsafePolicy(int32_t references = 0) : m_references(references) {}
    virtual ~RefCountedThreadUnsafePolicy() = default;
    int32_t increment() { return ++m_references; }
    int32_t decrement() { return --m_references; }

private:
    int32_t m_references;
};

// One reference to an object with addRef and release, or null.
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
    // By value: the new reference is taken before the old one goes, which may hold the last one to it.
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
