/*
 * Lets clients read and change a unit's profiling settings, and fetch or clear the figures
 * gathered for its nodes. The settings and the node descriptions belong to the unit, while the
 * counts and times lie in a table that the data space's header points to. Fetching joins the two:
 * each table entry holds a node index, which is looked up in the unit's data.
 */
#include "units/CodeProfile.h"
#include "core/DebugStream.h"
#include "exec/dataspace/DataSpace.h"
#include "gencode/GeneratedCodeProfiler.h"
#include "text/strings/LString.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/ArrayData.h"
#include "units/Gexon.h"
#include <span>

using GeneratedCodeProfiler::DataSpaceResultTableEntry;

namespace {

// An element of the results, laid out as its type describes.
struct Result {
    uint64_t count, accumulated;
    uint32_t id, parentId, uid, clumpId;
    LStrHandle name;
};

MgErr MissingParameter()
{
    DBG_REPORT(kDWarn, "missing parameter");
    return kArgErr;
}

// The span views the table in place, so writing through it changes the data space itself.
std::span<DataSpaceResultTableEntry> EntriesOf(DataSpace* dataSpace)
{
    DSHeader* const header = dataSpace->Header();
    return {static_cast<DataSpaceResultTableEntry*>(header->profilerResults), size_t(header->profilerResultCount)};
}

// Packs a time into 64 bits. For 2 seconds and 5 nanoseconds the nanosecond modes give 2000000005;
// the others shift the seconds up by 32 bits and give 8589934597.
uint64_t InClientsUnit(const _HRTime& time, GencodeProfileMode mode)
{
    const bool inNanoseconds = mode == kHRTimeNs || mode == kHiResClockNs;
    return inNanoseconds ? time.seconds * uint64_t(1'000'000'000) + time.nanoseconds : uint64_t(time.seconds) << 32 | time.nanoseconds;
}

const GencodeProfileNode& NodeOf(const GexonData& data, uint32_t index)
{
    // Static, because the caller gets a reference that must outlive this call.
    static const GencodeProfileNode kUnknown = {};
    if (index < data.nodes.size())
        return data.nodes[index];
    DBG_REPORT(kDWarn, "node data index out of range!");
    return kUnknown;
}

}  // namespace

MgErr GetGencodeProfileSettings(const Gexon* profiledUnit, GencodeProfileSettings* settings)
{
    if (!profiledUnit || !settings || !profiledUnit->m_profile)
        return MissingParameter();
    *settings = profiledUnit->m_profile->settings;
    return kNoErr;
}

MgErr SetGencodeProfileSettings(Gexon* profiledUnit, const GencodeProfileSettings* settings)
{
    if (!profiledUnit || !settings || !profiledUnit->m_profile)
        return MissingParameter();
    // Clients may send any nonzero value for a switch; the comparisons store it as plain true.
    const GencodeProfileSettings& wanted = *settings;
    profiledUnit->m_profile->settings = {wanted.mode, wanted.profilesKQ != 0, wanted.profilesClumps != 0, wanted.profilesDiagrams != 0,
                                 wanted.profilesStructures != 0, wanted.profilesNodes != 0};
    return kNoErr;
}

MgErr ResetGencodeProfileResults(DataSpace* dataSpace)
{
    if (!dataSpace)
        return MissingParameter();
    // The entry keeps its node and tag, since without the node index later results couldn't be
    // matched to a node.
    for (DataSpaceResultTableEntry& entry : EntriesOf(dataSpace))
        entry = {{}, {}, 0, entry.node, entry.tag};
    return kNoErr;
}

MgErr GetGencodeProfileResults(DataSpace* dataSpace, UHandle* results)
{
    // A null data space gives a null unit, so the check below covers both.
    const Gexon* const unit = dataSpace ? dataSpace->Header()->unit : nullptr;
    if (!results || !unit || !unit->m_profile)
        return MissingParameter();
    const GexonData& data = *unit->m_profile;
    const auto entries = EntriesOf(dataSpace);
    const TDRArray type(GetGeneratedCodeProfileKQServerResultTD());
    if (const MgErr err = Set1DArraySizeFromTDR(type.GetEltTD(), results, uint32_t(entries.size())))
        return err;
    // The array has already been sized to zero here, so the caller doesn't see old elements.
    if (entries.empty())
        return kNoErr;
    auto* result = static_cast<Result*>(type.GetFirstEltPtr(*results));
    for (const DataSpaceResultTableEntry& entry : entries) {
        // The element's own name handle is put back into it, so that the assignment doesn't lose
        // the handle before LStrFromPtr fills it.
        const GencodeProfileNode& node = NodeOf(data, entry.node);
        *result = {entry.count, InClientsUnit(entry.accumulated, data.settings.mode), node.id, node.parentId, node.uid, node.clumpId, result->name};
        if (const MgErr err = LStrFromPtr(&result->name, int32_t(node.name.size()), node.name.data()))
            return err;
        result++;
    }
    return kNoErr;
}
