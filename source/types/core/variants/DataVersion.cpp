/*
 * Decides whether data were written before a format change, also when data and change belong to
 * different branches. Both public functions take the branch from the upper bits of a version. A
 * version from the older branch goes through MatchingVersion, which searches a table for its
 * counterpart in the newer branch, so that versions can then be compared as plain numbers.
 */
#include "types/core/variants/DataVersion.h"
#include "core/DebugStream.h"
#include "core/MGAppInterface.h"
#include <span>

namespace {

enum Branch : uint32_t { k86 = 0x086, k90 = 0x090, k100 = 0x100 };
// Keeps the upper 12 bits: 0x09006049 gives 0x090.
Branch BranchOf(uint32_t version) { return Branch(version >> 20); }
uint32_t RunningVersion() { return gMGApp ? gMGApp->GetJQAPIVersion() : gJQAPIVersion; }

struct Match {
    uint32_t atMost, version;
};
// Both tables must stay in ascending order, because MatchingVersion takes the first entry that is
// high enough. 0x08602025 is above the first limit but not the second, so it becomes 0x09002002.
constexpr Match k86To90[] = {
    {0x08602021, 0x09002000}, {0x08602027, 0x09002002}, {0x08602034, 0x09002003}, {0x08604001, 0x09002005},
    {0x08604013, 0x09002006}, {0x08604020, 0x09002008}, {0x08606000, 0x09002009}, {0x08606004, 0x09002010},
    {0x08606012, 0x09002012}, {0x08608000, 0x09002014}, {0x08608001, 0x09002016}, {0x08608002, 0x09002162},
};
constexpr Match k90To100[] = {
    {0x09006049, 0x10002000}, {0x09006068, 0x10002010}, {0x09006128, 0x10002044}, {0x09008002, 0x10002071},
    {0x09008011, 0x10002081}, {0x09008019, 0x10002094}, {0x09008023, 0x10002105},
};

// Returns the version of the newer branch that has the changes of `version`. Changes after the last match are in none, so the
// result is then higher than the running version.
uint32_t MatchingVersion(uint32_t version, std::span<const Match> matches)
{
    for (const Match& match : matches)
        if (version <= match.atMost)
            return match.version;
    return RunningVersion() + 1;
}

void ReportUnknownBranch(const char* function)
{
    DBG_REPORT(kDWarn, function << " needs to be rewritten for this branch: " << RunningVersion());
}

}  // namespace

bool VersionShouldMutate(uint32_t dataVersion, uint32_t changeVersion)
{
    const Branch running = BranchOf(RunningVersion()), data = BranchOf(dataVersion), change = BranchOf(changeVersion);
    if (running != k100 && running != k90)
        ReportUnknownBranch("VersionShouldMutate");
    else if (running == k100 && change == k90 && data == k100)
        changeVersion = MatchingVersion(changeVersion, k90To100);
    else if (change == k86 && data == k90)
        changeVersion = MatchingVersion(changeVersion, k86To90);
    return dataVersion < changeVersion;
}

uint32_t GetBranchCompatibleVersion(uint32_t version)
{
    const Branch running = BranchOf(RunningVersion());
    if (running == k100)
        return BranchOf(version) == k90 ? MatchingVersion(version, k90To100) : version;
    if (running == k90)
        return BranchOf(version) == k86 ? MatchingVersion(version, k86To90) : version;
    ReportUnknownBranch("GetBranchCompatibleVersion");
    return version;
}
