// Holders that dispose of a pointer, handle or array at the end of the scope.
#pragma once
#include "core/memory/MemoryManager.h"
#include <utility>

// T is the type of the held value. At the end of the scope D is called with the value, unless it is the null value.
template <class T, class D, class Null = int, Null kNull = 0> class AutoDeletor {
public:
    explicit AutoDeletor(T value = T(kNull), D deletor = D()) : m_value(value), m_deletor(deletor) {}
    AutoDeletor(AutoDeletor&& other) noexcept : m_value(other.Detach()), m_deletor(other.m_deletor) {}
    ~AutoDeletor() { Reset(); }
    AutoDeletor& operator=(AutoDeletor&& other) noexcept { Reset(other.Detach()); return *this; }

    T Get() const { return m_value; }
    operator T() const { return m_value; }
    T operator->() const { return m_value; }
    T* Slot() { return &m_value; }                               // for functions that fill or resize a variable
    T Detach() { return std::exchange(m_value, T(kNull)); }      // the caller now has to dispose of the value
    void Reset(T value = T(kNull))
    {
        T old = std::exchange(m_value, value);
        if (old != T(kNull))
            m_deletor(old);
    }

private:
    T m_value;
    D m_deletor;
};

template <class T> struct Deletor { void operator()(T object) const { delete object; } };
template <class T> struct ArrayDeletor { void operator()(T array) const { delete[] array; } };
template <class T> struct ReleaseDeletor { void operator()(T object) const { object->Release(); } };
struct DSPtrDeletor { void operator()(void* pointer) const { DSDisposePtr(pointer); } };
struct DSHandleDeletor { void operator()(OrNull<void*> handle) const { DSDisposeHandle(handle); } };

// AutoDSHandle<LStrHandle> text(NewHandleOf<LStr>());
template <class T> using AutoDSPtr = AutoDeletor<T, DSPtrDeletor>;
template <class T> using AutoDSHandle = AutoDeletor<T, DSHandleDeletor>;
template <class T, class D = Deletor<T*>> using AutoPtr = AutoDeletor<T*, D>;
template <class T, class D = ArrayDeletor<T*>> using AutoArray = AutoDeletor<T*, D>;
template <class T, class D = ReleaseDeletor<T*>> using AutoRelease = AutoDeletor<T*, D>;
