// Between the path layer, which throws, and everybody who wants an error code.
#pragma once
#include "core/JQExcept.h"
#include <source_location>

[[noreturn]] inline void ThrowPathError(MgErr err, const char* detail,
                                        std::source_location where = std::source_location::current())
{
    throw JQExcept(err, detail, where.file_name(), int32_t(where.line()));
}

// What the work returns, or the code of what it throws.
template <class Work> MgErr CodeOf(Work work, std::source_location where = std::source_location::current())
{
    try {
        return work();
    } catch (...) {
        return GetExceptionInCatch(where.file_name(), int32_t(where.line())).err();
    }
}
