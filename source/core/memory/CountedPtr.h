// Pointer to an object that counts its references with AddRef and Release.
#pragma once
#include "core/Types.h"
#include <cstddef>
#include <utility>

template <class T> class CountedPtr {
public:
    CountedPtr(OrNull<T*> object = nullptr) : m_object(object) { if (m_object) m_object->AddRef(); }
    CountedPtr(const CountedPtr& other) : CountedPtr(other.m_object) {}
    CountedPtr(CountedPtr&& other) noexcept : m_object(std::exchange(other.m_object, nullptr)) {}
    ~CountedPtr() { if (m_object) m_object->Release(); }

    CountedPtr& operator=(const CountedPtr& other) { return *this = other.m_object; }
    CountedPtr& operator=(CountedPtr&& other) noexcept { std::swap(m_object, other.m_object); return *this; }
    // Takes the new reference first, because the old object may hold the last reference to the new one.
    CountedPtr& operator=(OrNull<T*> object)
    {
        CountedPtr taken(object);
        std::swap(m_object, taken.m_object);
        return *this;
    }

    // Clears the pointer and returns its address, for functions that return a reference:
    // document->GetRoot(root.Out()).
    T** Out()
    {
        *this = nullptr;
        return &m_object;
    }

    T* Get() const { return m_object; }
    operator T*() const { return m_object; }
    T& operator*() const { return *m_object; }
    T* operator->() const { return m_object; }

private:
    T* m_object;
};

template <class T> using CFQComPtr = CountedPtr<T>;
