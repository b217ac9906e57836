// Throws the errors of the path layer.
#pragma once
#include "core/JQExcept.h"
#include "core/Types.h"
#include <source_location>

[[noreturn]] inline void ThrowPathError(MgErr err, OrNull<const char*> detail,
                                        std::source_location where = std::source_location::current())
{
    throw JQExcept(err, detail, where.file_name(), int32_t(where.line()));
}
