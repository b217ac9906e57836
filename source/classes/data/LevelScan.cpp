/*
 * Reads the versions of a value's levels, from the class upwards, and compares them with the
 * class's present ancestry. Leading levels with equal versions are only counted. From the first
 * difference on, each level that isn't skipped is looked up in a class history and enters the
 * plan, along with steps for ancestors removed or added since. Read passes each version to Take in
 * stored order; Finish then checks that value and ancestry ended together.
 */
#include "classes/data/LevelScan.h"
#include "classes/data/ClassDataProblems.h"
#include "classes/data/ClassLevels.h"
#include "classes/objects/OMUDClassMgr.h"

// One position in the class's ancestry. The scan moves up from there as it reads the versions of a value's levels.
class LevelScan::Step {
public:
    Step(LevelScan* scan, OMUDClass* cls, bool loadedClassesOnly) : m_scan(*scan), m_problems{loadedClassesOnly}, m_stored(cls), m_current(cls) {}

    MgErr Take(const LibVersion& version)
    {
        if (m_skips) {  // skips levels that the class no longer has
            m_skips--;
            return kNoErr;
        }
        // Once the plan has an entry, even a level with an equal version goes through TakeOther,
        // because `matched` counts only the unbroken run at the start.
        if (m_scan.plan.empty() && !IsUltimateBase(m_current) && version == m_current->GetVersion()) {
            m_scan.matched++;
            m_current = m_current->GetParentClass();
            return kNoErr;
        }
        // The value still has a level, but the class has no ancestor left to take it.
        if (IsUltimateBase(m_current))
            return m_problems.Mismatch(m_stored->GetIdentity());
        return TakeOther(version);
    }

    // Returns kNoErr if the levels of the value ended together with those of the class.
    MgErr Finish(uint32_t levels) const
    {
        const ReadPlan& plan = m_scan.plan;
        // If the last step converts a level, its record must name the ultimate base class as
        // parent. Otherwise the value was stored with further ancestors that are missing here.
        const bool isTopKnown = plan.empty() || plan.back().kind != ReadInstruction::kMutate || IsTop(plan.back());
        // If D gained a parent N above it, a value with levels D and P gives the steps mutate D,
        // pass 1 and mutate P. That is 3 steps + 0 matched - 1 = 2 levels, as stored.
        const bool fits = int64_t(plan.size()) + m_scan.matched + m_correction == levels && isTopKnown && IsUltimateBase(m_current);
        return fits ? kNoErr : m_problems.Mismatch(m_stored->GetIdentity());
    }

private:
    static bool IsTop(const ReadInstruction& level)
    {
        const LinkIdentity parent = level.history->GetParentIdentity(level.nameIndex, level.version);
        return parent.GetName().EqualsExact(UltimateBaseClass()->GetIdentity().GetName());
    }

    MgErr TakeOther(const LibVersion& version)
    {
        UDClassHistoryCache::History history;
        const MgErr err = GetCurrentMutationHistory(m_current, &history);
        const LinkIdentity& identity = m_current->GetIdentity();
        if (err || !history)
            return m_problems.NoHistory(identity, version);
        const MutationRecord* const record = history->GetRecord(m_nameIndex, version);
        if (!record)
            return m_problems.UnknownVersion(identity, m_current->GetVersion(), *history, m_nameIndex, version);
        m_scan.plan.push_back({ReadInstruction::kMutate, identity, history, version, m_nameIndex});
        // Must come before the return below: removed levels are still in the value even if the
        // class now derives directly from the ultimate base class.
        Skip(record->parentLevelsRemoved);
        m_current = m_current->GetParentClass();
        if (IsUltimateBase(m_current))
            return kNoErr;
        Pass(record->parentLevelsAdded);
        // The parent's history is searched under the name that the parent had when this version
        // was current.
        if (!IsUltimateBase(m_current))
            m_nameIndex = record->parentOldNameIndex;
        return kNoErr;
    }
    void Skip(uint16_t removed)
    {
        if (!removed)
            return;
        // versionsLeft no longer includes the level being taken. With 4 levels and the first just
        // read, 3 are skipped; the correction of 2 and the two steps add up to 4.
        m_skips = removed == ReadInstruction::kAllThatRemain ? uint16_t(m_scan.versionsLeft) : removed;
        m_correction += int32_t(m_skips) - 1;
        m_scan.plan.push_back({ReadInstruction::kSkip, m_current->GetIdentity(), nullptr, kZeroVersion, 0, m_skips});
    }
    void Pass(uint16_t added)
    {
        if (!added)
            return;
        // Stops at the ultimate base class, so a count from a file can't lead beyond the top of
        // the ancestry.
        for (uint16_t i = 0; i < added && !IsUltimateBase(m_current); i++)
            m_current = m_current->GetParentClass();
        m_correction--;
        m_scan.plan.push_back({ReadInstruction::kPass, m_current->GetIdentity(), nullptr, kZeroVersion, 0, added});
    }

    LevelScan& m_scan;
    const ClassDataProblems m_problems;
    OMUDClass* const m_stored;
    OMUDClass* m_current;
    uint8_t m_nameIndex = 0;
    uint16_t m_skips = 0;
    // Levels in the value minus steps in the plan: a skip of n levels adds n - 1, and a pass,
    // which has no stored level, takes off 1.
    int64_t m_correction = 0;
};

MgErr LevelScan::Read(OMUDClass* cls, UDClassReader* reader, uint32_t levelCount, bool loadedClassesOnly)
{
    Step step(this, cls, loadedClassesOnly);
    for (versionsLeft = levelCount; versionsLeft;) {
        LibVersion version;
        if (reader->ReadLibVersion(version))
            return kCorruptErr;
        // Counted down before Take, which relies on it for the number of levels that follow.
        versionsLeft--;
        // A single zero version marks a default value, whatever the number of ancestors, so
        // neither Take nor Finish may judge it.
        isDefaultValue = levelCount == 1 && version == kZeroVersion;
        if (isDefaultValue)
            return kNoErr;
        if (const MgErr err = step.Take(version))
            return err;
    }
    return step.Finish(levelCount);
}
