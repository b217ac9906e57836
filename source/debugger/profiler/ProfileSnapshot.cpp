/*
 * Builds a snapshot in three passes over a list of units chosen at the start. The first makes a
 * row for each unit and registers the variables of global units; the second adds the runs, calls
 * and accesses of the other units, and credits each access to the variable as well; the third sums
 * the variables into their global unit. The profile lock is taken for one data space at a time, so
 * units can finish runs in between and the rows needn't show exactly the same moment.
 */
#include "debugger/profiler/ProfileSnapshot.h"
#include "context/ContextIterators.h"
#include "core/DebugStream.h"
#include "core/times/Clock.h"
#include "debugger/profiler/ProfileRecords.h"
#include "exec/dataspace/DataSpace.h"
#include "linker/graph/LinkObj.h"
#include "units/Gexon.h"
#include <algorithm>
#include <map>

static std::string NameOf(const Gexon* unit) { return unit->m_identity.GetDelimitedName(); }

// Returns the name to show. If a unit is stored in another one, this is "Add[Pump]".
static std::string GetProfDisplayName(Gexon* unit, bool withOwner)
{
    if (!unit->IsEmbedded())
        return NameOf(unit);
    const std::string& name = unit->m_identity.GetName().GetLastPart();
    const LinkObj* const owner = unit->GetOwnerLink();
    // Without an owner link, or if the owner isn't wanted, only the last part of the name is left:
    // "Add".
    return withOwner && owner ? name + "[" + owner->Identity().GetName().GetLastPart() + "]" : name;
}

namespace {

class Gathering {
public:
    explicit Gathering(const JQContext* context)
    {
        m_snapshot.time = TimeInSecs();
        m_snapshot.withMemory = gKQProfile.withMemory;
        // The list stays fixed from here on; m_units[i] belongs to rows[i] in all passes.
        for (TestSetIterator units(context); units; ++units)
            if (IsShown(*units))
                m_units.push_back(*units);
    }

    ProfileSnapshot Run()
    {
        // Needed for more than speed: m_variables and AddVariables keep pointers to rows, which
        // would dangle if the vector had to grow.
        m_snapshot.rows.reserve(m_units.size());
        for (Gexon* unit : m_units) {
            ProfSnapshotRow& row = m_snapshot.rows.emplace_back();
            row.kind = unit->Kind();
            row.name = NameOf(unit);
            row.displayName = GetProfDisplayName(unit, true);
            if (row.kind == kGlobalKQ)
                AddVariables(unit, &row);
        }
        // Starts when all variables are registered, as a unit may use a global unit that comes
        // later in the list.
        for (size_t i = 0; i < m_units.size(); i++)
            if (m_units[i]->Kind() != kGlobalKQ)
                AddRuns(m_units[i], &m_snapshot.rows[i]);
        // Must come last: only now has each variable received the accesses of all units.
        for (ProfSnapshotRow& row : m_snapshot.rows)
            if (row.kind == kGlobalKQ)
                for (const ProfSnapshotSubRow& variable : row.parts)
                    MergeProfileBlock(variable.figures, &row.figures, m_snapshot.withMemory, true);
        // Leaves the object empty, so Run works once.
        return std::move(m_snapshot);
    }

private:
    using Variable = std::pair<const Gexon*, int32_t>;

    static bool IsShown(const Gexon* unit)
    {
        const DataSpace* const dataSpace = unit->m_execution.dataBlock;
        // Clones get no row of their own; AddRuns adds their figures to the row of the original.
        // Global units are shown without a record, since their figures come from the units that
        // access them.
        return !unit->IsClone() && dataSpace && unit->m_persistFlags2 & kKQVisible && (unit->Kind() == kGlobalKQ || dataSpace->Header()->profile);
    }

    void Merge(const ProfRec& source, ProfRec* sum) const { MergeProfileBlock(source, sum, m_snapshot.withMemory, false); }

    void AddVariables(const Gexon* unit, ProfSnapshotRow* row)
    {
        // IsShown has made sure that there is a data block. A negative count gives no parts, where
        // a plain cast to size_t would give a huge number.
        row->parts.resize(size_t(std::max(unit->m_execution.dataBlock->Header()->fpElementCount, 0)));
        for (size_t i = 0; i < row->parts.size(); i++) {
            row->parts[i].kind = kRowOfGlobal;
            row->parts[i].id = int32_t(i);
            m_variables[{unit, int32_t(i)}] = {row, i};
        }
    }

    // Adds the rows for calls first, then those for variables, then those for calls by reference.
    void AddRuns(Gexon* unit, ProfSnapshotRow* row)
    {
        std::vector<ProfSnapshotSubRow> callees, sites, accesses;
        // Holds positions in "accesses", not pointers, because that vector grows.
        std::map<Variable, size_t> places;
        for (DataSpace* each = unit->m_execution.dataBlock; each; each = each->Header()->nextClone) {
            // Taken anew in each round, so it is released before the next clone is locked.
            const AutoProfProtect lock;
            const ProfStats* const stats = each->Header()->profile;
            if (!stats)
                continue;
            // The first data space sets the rows of the callees; the clones only add to them.
            if (each == unit->m_execution.dataBlock)
                NameCallees(*stats, &callees);
            Merge(stats->runs, &row->figures);
            AddCalls(*stats, &callees);
            AddCallsByReference(*stats, &sites);
            AddAccesses(each->Header(), &accesses, &places);
        }
        row->parts = std::move(callees);
        std::ranges::move(accesses, std::back_inserter(row->parts));
        std::ranges::move(sites, std::back_inserter(row->parts));
    }

    static void NameCallees(const ProfStats& stats, std::vector<ProfSnapshotSubRow>* callees)
    {
        for (const ProfStats::Callee& callee : stats.callees)
            callees->push_back({.kind = kRowOfCallee, .figures = {}, .name = NameOf(callee.unit), .displayName = GetProfDisplayName(callee.unit, false), .id = 0, .globalUnit = {}});
    }

    void AddCalls(const ProfStats& stats, std::vector<ProfSnapshotSubRow>* callees) const
    {
        // Figures are matched by position, so lists of different length could credit the wrong
        // unit. The calls of this data space are then left out, while its runs still count.
        if (stats.callees.size() != callees->size()) {
            DBG_REPORT(kDWarn, "nSubTimes doesn't match on re-entrant KQ");
            return;
        }
        for (size_t i = 0; i < callees->size(); i++)
            Merge(stats.callees[i].calls, &(*callees)[i].figures);
    }

    // Calls by reference are numbered in the order in which they were first made.
    void AddCallsByReference(const ProfStats& stats, std::vector<ProfSnapshotSubRow>* sites) const
    {
        for (const ProfStats::Site& site : stats.sites) {
            if (!site.key)
                continue;
            // Keys are shared by all clones. If the original has the keys 40 and 7, they become #1
            // and #2, and a clone's calls with key 7 are added to #2.
            auto row = std::ranges::find(*sites, site.key, &ProfSnapshotSubRow::id);
            if (row == sites->end()) {
                const std::string name = "Call By Ref.#" + std::to_string(sites->size() + 1);
                row = sites->insert(row, {.kind = kRowOfCallByReference, .figures = {}, .name = name, .displayName = name, .id = site.key, .globalUnit = {}});
            }
            Merge(site.calls, &row->figures);
        }
    }

    // Only adds variables of units that are in the snapshot: other units may be deleted already.
    void AddAccesses(const DSHeader* header, std::vector<ProfSnapshotSubRow>* accesses, std::map<Variable, size_t>* places) const
    {
        for (const GlobProfRec* access = header->globalAccesses; access; access = access->next) {
            // The unit's pointer serves only as a key and isn't followed, as the unit may be gone.
            const auto variable = m_variables.find({access->global, access->index});
            if (variable == m_variables.end())
                continue;
            // If the variable is new, its place is the current size, which is where the push_back
            // below puts it. Otherwise the place found earlier is kept.
            const auto [place, isNew] = places->try_emplace(variable->first, accesses->size());
            const auto& [globals, number] = variable->second;
            if (isNew)
                accesses->push_back({.kind = kRowOfGlobal, .figures = {}, .name = {}, .displayName = {}, .id = access->index, .globalUnit = globals->name});
            ProfRec figures;
            // An access has a single duration, so it stands for all three times. This is the
            // total, not the sum of a run that is still going on.
            figures.times[ProfRec::kElements] = figures.times[ProfRec::kOwn] = figures.times[ProfRec::kTotal] = access->total;
            figures.bytes = access->bytes;
            figures.blocks = access->blocks;
            figures.runs = access->accesses;
            Merge(figures, &(*accesses)[place->second].figures);
            // Counted a second time on purpose, now for the variable: with 3 accesses from one
            // unit and 2 from another, their rows show 3 and 2, and the variable shows 5.
            Merge(figures, &globals->parts[number].figures);
        }
    }

    ProfileSnapshot m_snapshot;
    std::vector<Gexon*> m_units;
    std::map<Variable, std::pair<ProfSnapshotRow*, size_t>> m_variables;  // the row and part of each variable
};

}  // namespace

ProfileSnapshot GatherSnapshot(const JQContext* context) { return Gathering(context).Run(); }
