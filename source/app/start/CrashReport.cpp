/*
 * Turns the state at the moment of a crash into a short report. DescribeCrash first writes the
 * place of the crash, then looks at the current queue element to find the unit, and names a
 * library, the unit or neither. For a unit it adds the clump number and, if known, the cause. The
 * texts are formed in fixed buffers on the stack, and each line goes to the crash file and then to
 * the console.
 */
#include "app/start/CrashReport.h"
#include "exec/DivisionByZero.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/systems/EContext.h"
#include "platform/Console.h"
#include "units/Gexon.h"
#include <cstdio>
#include <cstring>

static int32_t ClumpNumber(const QElement* clump)  // numbered from 1, as in the unit's description; 0 if it is no clump
{
    // The number comes from the element's place in the unit's clump array. With three clumps, the
    // element at index 2 gives 3, while one at index 3 or before the array gives 0.
    const DSHeader* const header = clump->dataSpace;
    const uint32_t place = uint32_t(clump - header->clumps);
    return clump >= header->clumps && place < header->clumpCount ? int32_t(place) + 1 : 0;
}

static void Write(std::string_view line)
{
    constexpr int32_t kForSlowReaders = 10'000;
    WriteToCrashFile(line);  // written to the file first: a controller has no console
    WriteToConsoleFromHandler(line, kForSlowReaders);
}

// Holds the end of the report line, starting with a colon. It stays empty if no cause is
// recognised, so it can be added to the line without a test.
struct Cause {
    explicit Cause(const QElement& clump)
    {
        if (HasUsedNullAddress())
            std::snprintf(text, sizeof text, ": it used a null address, such as that of an empty text or array");
        // The resume point may be read as a DivisionPlace only if codeWord is kDividesByZero, so
        // the test below has to come before any use of its members.
        const auto* const place = static_cast<const DivisionPlace*>(clump.savedResumePoint);
        if (clump.codeWord != kDividesByZero || !place)
            return;
        // Keeps the part after the last slash: "/a/b/c.cpp" becomes "c.cpp". A name without a
        // slash is used whole.
        const char* const folderEnd = std::strrchr(place->file, '/');
        std::snprintf(text, sizeof text, ": division by zero in %.200s, line %d", folderEnd ? folderEnd + 1 : place->file, int(place->line));
    }
    char text[256] = {};
};

void DescribeCrash()
{
    // This is written before the unit is looked up, so it's already reported if reading the unit's
    // data fails too.
    Write(WhereItCrashed());
    // Null if no element is running. unit is then null as well, so the code after the check for a
    // unit may use clump.
    const QElement* const clump = GetCurrentQElement();
    const Gexon* const unit = clump ? clump->dataSpace->unit : nullptr;
    // Write the line in one call, since other threads write too.
    char line[576], library[256];
    if (NameLibraryThatCrashed(library, sizeof library)) {
        // snprintf returns the length that the full text would have, so the precision limits
        // matter: they keep the line shorter than the buffer, and length is the number of
        // characters really in it.
        const int length = unit ? std::snprintf(line, sizeof line, "The engine crashed in the library %.250s, called by %.250s\n", library, unit->FileName().c_str())
                                : std::snprintf(line, sizeof line, "The engine crashed in the library %.250s\n", library);
        return Write({line, size_t(length)});
    }
    if (!unit)
        return Write("The engine crashed outside of program units.\n");
    const Cause cause(*clump);
    const int32_t number = ClumpNumber(clump);
    // The longest line has 22 + 255 + 8 + 10 + 255 + 1 = 551 characters, which fits into 576 with
    // the final zero. Raising a limit or adding text needs a larger buffer.
    const int length = number ? std::snprintf(line, sizeof line, "The engine crashed in %.255s, clump %d%s\n", unit->FileName().c_str(), int(number), cause.text)
                             : std::snprintf(line, sizeof line, "The engine crashed in %.255s%s\n", unit->FileName().c_str(), cause.text);
    Write({line, size_t(length)});
}
