// The engine's exception: carries an error code across layers that throw, and is turned back
// into a code at their edge.
#pragma once
#include "core/Types.h"
#include "core/threads/StackChain.h"
#include <exception>
#include <new>
#include <source_location>

class JQExcept : public std::exception {
public:
    // Keeps the first 127 characters of the detail and the last 31 of the file; both may be null.
    JQExcept(MgErr err, OrNull<const char*> detail, OrNull<const char*> file, int32_t lineOrNone);

    const char* what() const noexcept override { return m_what; }
    virtual MgErr err() const { return m_err; }
    virtual const char* file() const { return m_file; }
    virtual int32_t line() const { return m_line; }
    virtual const char* diag() const { return m_diag; }
    virtual StackChain& stack() { return m_stack; }
    virtual const StackChain& stack() const { return m_stack; }

private:
    MgErr m_err;
    char m_diag[128];
    char m_file[32];
    int32_t m_line;
    char m_what[256];
    StackChainFS<16> m_stack;
};

// Only inside a catch handler: what is in flight as a JQExcept (std::bad_alloc gives 2, other standard
// exceptions 42). Anything else is reported and thrown again.
JQExcept GetExceptionInCatch(OrNull<const char*> file, int32_t line);

// What the work returns (nothing: kNoErr), or the code of what it throws.
template <class Work> MgErr CodeOf(Work work, std::source_location where = std::source_location::current())  // work: gives a MgErr, or nothing
{
    try {
        if constexpr (std::is_void_v<decltype(work())>)
            return work(), kNoErr;
        else
            return work();
    } catch (...) {
        return GetExceptionInCatch(where.file_name(), int32_t(where.line())).err();
    }
}

// For calls that answer a code or null, inside code that throws: OrThrow(DSSetHandleSize(h, size)),
// auto h = OrThrow(DSNewHandle(size)). Null counts as memory that is short.
inline void OrThrow(MgErr err, std::source_location where = std::source_location::current())
{
    if (err)
        throw JQExcept(err, nullptr, where.file_name(), int32_t(where.line()));
}
template <class T> T* OrThrow(OrNull<T*> made)
{
    return made ? made : throw std::bad_alloc();
}

// The code of a failed call of the operating system: a negative result means the calling task's last error.
MgErr ErrnoToMgErr(int32_t resultOrErrno);
