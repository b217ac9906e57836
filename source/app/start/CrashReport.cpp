#include "app/start/CrashReport.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "platform/Console.h"
#include "units/Gexon.h"
#include <cstdio>

static int32_t ClumpNumber(const QElement* clump)  // from 1, as its description lists them; 0: it is none
{
    const DSHeader* const header = clump->dataSpace;
    const uint32_t place = uint32_t(clump - header->clumps);
    return clump >= header->clumps && place < header->clumpCount ? int32_t(place) + 1 : 0;
}

static void Write(std::string_view line)
{
    constexpr int32_t kForSlowReaders = 10'000;
    WriteToCrashFile(line);  // first: a controller has no console
    WriteToConsoleFromHandler(line, kForSlowReaders);
}

void DescribeCrash()
{
    const QElement* const clump = GetCurrentQElement();
    const Gexon* const unit = clump ? clump->dataSpace->unit : nullptr;
    if (!unit)
        return Write("The engine crashed outside of program units.\n");
    // One line at once: other threads write, too.
    char line[320];
    const int32_t number = ClumpNumber(clump);
    const int length = number ? std::snprintf(line, sizeof line, "The engine crashed in %.255s, clump %d\n", unit->m_identity.FileName().c_str(), int(number))
                             : std::snprintf(line, sizeof line, "The engine crashed in %.255s\n", unit->m_identity.FileName().c_str());
    Write({line, size_t(length)});
}
