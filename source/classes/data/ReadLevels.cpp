// Reads the levels of a value according to its read plan.
#include "classes/data/ClassDataProblems.h"
#include "classes/data/ClassLevels.h"
#include "classes/data/FlatClassData.h"
#include "core/JQExcept.h"

namespace {

using History = UDClassHistoryCache::History;

enum class ReadAction { kReadAsStored, kReadAndMutate, kKeepDefault };

// A template, so that each kind of reader gets fast code of its own: binary values are often read by the thousand.
template <class Reader> class LevelReader {
public:
    LevelReader(UDClassInstPtr* value, ReadPlan* plan, uint32_t* remainingBlocks, Reader* reader, bool loadedClassesOnly)
        : m_value(*value), m_plan(*plan), m_remaining(*remainingBlocks), m_reader(reader), m_problems{loadedClassesOnly}
    {
    }

    // Reads the levels in the stored order, which begins with the topmost ancestor.
    MgErr Read(OMUDClass* cls, uint32_t matched)
    {
        const bool isMatched = matched > 0;
        if (OMUDClass* const parent = cls->GetParentClass(); parent && !IsUltimateBase(parent))
            if (const MgErr err = Read(parent, isMatched ? matched - 1 : 0))
                return err;
        const MgErr err = isMatched ? ReadBlock(cls, nullptr) : ReadByPlan(cls);
        if (!err || err == kCancelledErr)
            return err;
        (void)ResetToDefaultAndReport();
        return kClassDataMismatchErr;
    }

private:
    MgErr ResetToDefaultAndReport()
    {
        OMUDClass* const cls = m_value.GetClass();
        const MgErr err = m_problems.Mismatch(cls->GetIdentity());
        m_value.PointToDefaultDefault(cls);
        (void)m_value.SeparateFromDefaultDefault();
        return err ? err : kCancelledErr;
    }

    // -- What to do with a level

    MgErr ReadByPlan(OMUDClass* cls)
    {
        ReadAction action = ReadAction::kReadAsStored;
        if (const MgErr err = Choose(cls, &action))
            return err;
        if (action != ReadAction::kReadAndMutate)
            return action == ReadAction::kKeepDefault ? RestoreDefault(cls) : ReadBlock(cls, nullptr);
        const ReadInstruction from = std::move(m_plan.back());
        m_plan.pop_back();
        return ReadBlock(cls, &from);
    }

    MgErr Choose(const OMUDClass* cls, ReadAction* action)
    {
        *action = ReadAction::kKeepDefault;
        for (; !m_plan.empty() && m_plan.back().kind != ReadInstruction::kMutate; m_plan.pop_back()) {
            ReadInstruction& next = m_plan.back();
            if (next.kind == ReadInstruction::kSkip) {
                if (const MgErr err = SkipBlocks(next.count))
                    return err;
            } else if (next.count) {
                next.count--;  // the remaining count is for the levels below
                return kNoErr;
            }
        }
        if (m_plan.empty() || !(m_plan.back().cls == cls->GetIdentity()))
            return ResetToDefaultAndReport();
        if (IsCurrent(m_plan.back(), cls->GetVersion())) {
            m_plan.pop_back();
            *action = ReadAction::kReadAsStored;
        } else {
            *action = ReadAction::kReadAndMutate;
        }
        return kNoErr;
    }

    MgErr SkipBlocks(uint16_t count)
    {
        for (uint32_t left = count == ReadInstruction::kAllThatRemain ? uint16_t(m_remaining) : count; left && m_remaining; left--) {
            const int32_t size = TakeSize();
            if (size < 0)
                return kCorruptErr;
            m_reader->ReadBytes(nullptr, size);
        }
        return m_reader->GetError();
    }

    // Returns true if the data can be read as they are now stored: only names and version numbers have changed since.
    static bool IsCurrent(const ReadInstruction& level, const LibVersion& version)
    {
        const MutationRecord* record = level.history->GetRecord(level.nameIndex, level.version);
        while (record && (record->oldNameIndex || record->version != version)) {
            record = level.history->GetNextRecord(record->oldNameIndex, record->version);
            if (record && !record->IsLayoutUnchanged())
                return false;
        }
        return record;
    }

    // -- Reading the data of a level

    int32_t TakeSize()
    {
        m_remaining--;
        return m_reader->ReadSize();
    }

    MgErr ReadBlock(const OMUDClass* cls, OrNull<const ReadInstruction*> from)  // from is null if the stored data have the current type
    {
        if (m_reader->SkipIfDefault()) {
            m_remaining--;
            return RestoreDefault(cls);
        }
        const int32_t size = TakeSize();
        if (size <= 0)  // the size is 0 after an error as well
            return size || m_reader->GetError() ? kCorruptErr : RestoreDefault(cls);
        int32_t consumed = 0;
        MgErr err = SharesDefault(m_value) ? m_value.SeparateFromDefaultDefault() : kNoErr;
        if (err)
            consumed = m_reader->ReadData(cls->GetOneLvlTDR(), nullptr);
        else if (from)
            err = ReadAndMutate(cls, *from, &consumed);
        else
            consumed = m_reader->ReadData(cls->GetOneLvlTDR(), ClassLevel{cls}.In(m_value.GetData()));
        if (!err)
            err = m_reader->GetError();
        if (err || consumed == size)
            return err;
        if (consumed > size)
            return kCorruptErr;
        m_reader->ReadBytes(nullptr, size - consumed);
        return m_reader->GetError() ? m_reader->GetError() : ResetToDefaultAndReport();
    }

    // Sets a level to its default, since the value may have had other data there. The input has no data for the level, but the value needs
    // memory for it.
    MgErr RestoreDefault(const OMUDClass* cls)
    {
        const ClassLevel level{cls};
        if (!level.HasData())
            return kNoErr;
        if (!m_reader->TakeRoom(cls->InstanceSize() - cls->GetParentClass()->InstanceSize()))
            return kCorruptErr;
        if (m_value.IsDefaultDefault())
            return kNoErr;
        return level.Type().CopyData(level.In(m_value.GetClass()->GetDefaultData()), level.In(m_value.GetData()), cls->GetIdentity().GetContext(), 0);
    }

    // Reads data of an old version and converts them from each version to the next, up to the current one.
    MgErr ReadAndMutate(const OMUDClass* cls, const ReadInstruction& from, int32_t* consumed)
    {
        const MutationHistory& history = *from.history;
        const MutationRecord* record = history.GetRecord(from.nameIndex, from.version);
        LevelDatum data;
        if (const MgErr err = data.Make(record->type))
            return err;
        *consumed = m_reader->ReadData(record->type, data.GetData());
        if (const MgErr err = m_reader->GetError())
            return err;
        for (;;) {
            record = history.GetNextRecord(record->oldNameIndex, record->version);
            if (!record)
                return kCorruptErr;  // the history doesn't lead to the current class
            if (!record->oldNameIndex && record->version == cls->GetVersion())
                return record->MutateData(data.GetTD(), data.GetData(), cls->GetOneLvlTDR(), ClassLevel{cls}.In(m_value.GetData()));
            LevelDatum next;
            MgErr err = next.Make(record->type);
            if (!err)
                err = record->MutateData(data.GetTD(), data.GetData(), record->type, next.GetData());
            if (err)
                return err;
            data = std::move(next);
        }
    }

    UDClassInstPtr& m_value;
    ReadPlan& m_plan;
    uint32_t& m_remaining;
    Reader* const m_reader;
    const ClassDataProblems m_problems;
};

}  // namespace

MgErr ApplyReadInstructions(UDClassInstPtr* value, ReadPlan& plan, uint32_t matchedCount, uint32_t* remainingBlocksInOut, OMUDClass* cls,
                            UDClassReader* reader, bool loadedClassesOnly)
{
    if (!*value)
        value->PointToDefaultDefault(cls);
    if (reader->IsBinary())
        return LevelReader(value, &plan, remainingBlocksInOut, static_cast<UDClassReader_Bin*>(reader), loadedClassesOnly).Read(cls, matchedCount);
    return LevelReader(value, &plan, remainingBlocksInOut, reader, loadedClassesOnly).Read(cls, matchedCount);
}
