// For ends of which each step has to happen, whatever becomes of the others.
#pragma once
#include "core/DebugStream.h"
#include "core/JQExcept.h"

template <class Step> void Surely(Step step, std::source_location where = std::source_location::current())  // step: gives a MgErr, or nothing
{
    if (const MgErr err = CodeOf(step, where))
        DBG_REPORT(kDWarn, "A step fails at the end of something: err=" << err << ", " << where.file_name() << ":" << int32_t(where.line()));
}
