// Runs one step of a shutdown or clean-up and catches its exceptions, so that the steps after it always run. The step
// returns a MgErr or nothing.
#pragma once
#include "core/DebugStream.h"
#include "core/JQExcept.h"

template <class Step> void Surely(Step step, std::source_location where = std::source_location::current())
{
    if (const MgErr err = CodeOf(step, where))
        DBG_REPORT(kDWarn, "A step fails at the end of something: err=" << err << ", " << where.file_name() << ":" << int32_t(where.line()));
}
