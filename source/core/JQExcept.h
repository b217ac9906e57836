// The engine's exception. It carries an error code through layers that throw; where they end, it is turned back into
// the code.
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

// Returns the exception being handled as a JQExcept: std::bad_alloc has code 2, other standard exceptions 42. Call it
// only in a catch handler. An exception of any other type is reported and thrown again.
JQExcept GetExceptionInCatch(OrNull<const char*> file, int32_t line);

// Runs work, which returns a MgErr or nothing. Returns its result (kNoErr for nothing), or the code of the exception
// that it throws.
template <class Work> MgErr CodeOf(Work work, std::source_location where = std::source_location::current())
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

// Throws if a call returns an error code or null. Null is thrown as kMemErr.
//     OrThrow(DSSetHandleSize(h, size));
//     auto h = OrThrow(DSNewHandle(size));
inline void OrThrow(MgErr err, std::source_location where = std::source_location::current())
{
    if (err)
        throw JQExcept(err, nullptr, where.file_name(), int32_t(where.line()));
}
template <class T> T* OrThrow(OrNull<T*> made)
{
    return made ? made : throw std::bad_alloc();
}

// Returns the error code for a failed call of the operating system. A negative argument stands for the calling task's
// last error.
MgErr ErrnoToMgErr(int32_t resultOrErrno);
