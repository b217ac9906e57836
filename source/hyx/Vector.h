// The library's growable array. A failed call leaves the array unchanged, provided that swapping its elements
// can't fail.
#pragma once
#include "hyx/Exception.h"
#include "hyx/SafeInteger.h"
#include <algorithm>
#include <new>
#include <utility>

namespace fq::hyx {

template <class T>
class Vector {
public:
    using value_type = T;
    using iterator = T*;
    using const_iterator = const T*;

    Vector() = default;
    Vector(const Vector& other) { CopyInto(other.size(), other); }
    Vector& operator=(Vector other) noexcept
    {
        swap(other);
        return *this;
    }
    ~Vector()
    {
        clear();
        Free(m_begin);
    }
    void swap(Vector& other) noexcept
    {
        std::swap(m_begin, other.m_begin);
        std::swap(m_end, other.m_end);
        std::swap(m_capacityEnd, other.m_capacityEnd);
    }

    size_t size() const { return m_end - m_begin; }
    size_t capacity() const { return m_capacityEnd - m_begin; }
    bool empty() const { return m_end == m_begin; }
    T* begin() { return m_begin; }
    T* end() { return m_end; }
    const T* begin() const { return m_begin; }
    const T* end() const { return m_end; }
    T& back() { return m_end[-1]; }
    const T& back() const { return m_end[-1]; }

    // Throws exception::OutOfRange if there is no such element.
    T& at(size_t index) { return m_begin[Checked(index)]; }
    const T& at(size_t index) const { return m_begin[Checked(index)]; }

    // The value may be an element of this vector.
    void push_back(const T& value)
    {
        if (m_end == m_capacityEnd)
            return Grow(value);
        new (m_end) T(value);
        ++m_end;
    }
    // Inserts the value before the position and returns the position of the new element.
    T* insert(const T* position, const T& value)
    {
        size_t index = position - m_begin;
        push_back(value);
        std::rotate(m_begin + index, m_end - 1, m_end);
        return m_begin + index;
    }
    // Returns the new position of the first element after the erased ones.
    T* erase(const T* first, const T* last)
    {
        T* gap = m_begin + (first - m_begin);
        Truncate(std::move(gap + (last - first), m_end, gap));
        return gap;
    }
    T* erase(const T* position) { return erase(position, position + 1); }
    void clear() { Truncate(m_begin); }
    void reserve(size_t count)
    {
        if (count <= capacity())
            return;
        Vector larger;
        larger.CopyInto(count, *this);
        swap(larger);
    }

private:
    size_t Checked(size_t index) const
    {
        if (index >= size())
            throw exception::OutOfRange("fq/hyx/Vector", 773);
        return index;
    }
    void Truncate(T* end)
    {
        while (m_end != end)
            (--m_end)->~T();
    }
    void CopyInto(size_t capacity, const Vector& other)  // call only for a vector without storage
    {
        m_begin = m_end = static_cast<T*>(Allocate((SafeInteger(capacity) * sizeof(T)).value()));
        m_capacityEnd = m_begin + capacity;
        for (const T& element : other)
            push_back(element);
    }
    void Grow(const T& added)
    {
        Vector larger;
        larger.CopyInto((SafeInteger(capacity()).Twice() + 1).value(), *this);
        larger.push_back(added);
        swap(larger);
    }

    T* m_begin = nullptr;
    T* m_end = nullptr;
    T* m_capacityEnd = nullptr;
};

}  // namespace fq::hyx
