#include "app/start/CrashReport.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "platform/Console.h"
#include "units/Gexon.h"
#include <charconv>

static int32_t ClumpNumber(const QElement* element)  // from 1, as its description lists them; 0: it is none
{
    const DSHeader* const header = element->dataSpace;
    const uint32_t place = uint32_t(element - header->clumps);
    return element >= header->clumps && place < header->clumpCount ? int32_t(place) + 1 : 0;
}

void DescribeCrash()
{
    const QElement* const element = GetCurrentQElement();
    const Gexon* const unit = element ? element->dataSpace->unit : nullptr;
    if (!unit)
        return WriteToConsole("The engine crashed outside of program units.\n");
    WriteToConsole("The engine crashed in ");
    WriteToConsole(unit->m_identity.FileName());
    if (const int32_t number = ClumpNumber(element)) {
        char digits[12];
        WriteToConsole(", clump ");
        WriteToConsole({digits, std::to_chars(digits, std::end(digits), number).ptr});
    }
    WriteToConsole("\n");
}
