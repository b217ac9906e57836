// Gives a variable another value until the end of the scope, also if an exception leaves it.
#pragma once
#include <type_traits>
#include <utility>

template <class T> class [[nodiscard]] Temporarily {
public:
    Temporarily(T* place, std::type_identity_t<T> value) : m_place(place), m_before(std::exchange(*place, std::move(value))) {}
    ~Temporarily() { *m_place = std::move(m_before); }
    Temporarily(const Temporarily&) = delete;
    Temporarily& operator=(const Temporarily&) = delete;

private:
    T* const m_place;
    T m_before;
};
