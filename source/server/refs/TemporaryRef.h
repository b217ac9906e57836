// References that exist for the time of one call. Main thread.
#pragma once
#include "server/refs/KQRef.h"
#include <utility>

class TemporaryRef {
public:
    TemporaryRef(uint32_t appRef, ConstPath path)
        : m_error(KQRefGetByPath(appRef, path, {.options = kKQRefTrusted}, &m_ref))
    {
    }
    ~TemporaryRef()
    {
        if (m_ref)
            (void)KQRefRelease(m_ref);  // the reference is deleted even after an error
    }
    TemporaryRef(const TemporaryRef&) = delete;
    TemporaryRef& operator=(const TemporaryRef&) = delete;

    uint32_t Ref() const { return m_ref; }
    uint32_t Take() { return std::exchange(m_ref, 0); }  // the caller now owns the reference
    MgErr Error() const { return m_error; }

private:
    uint32_t m_ref = 0;
    MgErr m_error;
};

// Reserves a reference, and restores its former reservation at the end of the scope.
class ReservedForCall {
public:
    explicit ReservedForCall(uint32_t ref) : m_ref(ref), m_before(KQRefGetRefReservation(ref))
    {
        m_error = ResolveKQRef(ref) ? KQRefSetRefReservation(ref, kKQRefReserved) : kBadKQRefErr;
    }
    ~ReservedForCall()
    {
        if (!m_error && m_before != kKQRefReserved)
            // If other calls use the reference, this fails, and the reference remains reserved.
            (void)KQRefSetRefReservation(m_ref, m_before);
    }
    ReservedForCall(const ReservedForCall&) = delete;
    ReservedForCall& operator=(const ReservedForCall&) = delete;

    KQRefReservation Before() const { return m_before; }
    void Keep() { m_before = kKQRefReserved; }
    MgErr Error() const { return m_error; }

private:
    const uint32_t m_ref;
    KQRefReservation m_before;
    MgErr m_error;
};
