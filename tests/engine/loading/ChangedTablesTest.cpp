// Units with one word of their tables changed: refused, or loaded and run, and the engine goes on. FQ_SOAK tries one word after the other.
#include "engine/support/RunningEngine.h"
#include "loading/OpenInstrument.h"
#include "support/Sequences.h"
#include "support/UnitTables.h"
#include <fstream>

namespace {

struct WordPlace {
    const char* unit;
    const UnitTable* table;
    uint32_t offset;
};

class ChangedTables : public RunningEngine {
protected:
    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* unit : {"sum.kq", "echoes.kq", "sumtwice.kq", "levels.kq", "watched.kq", "times.kq", "tally.kq"})
            NotePlacesOf(unit);
        for (const char* callee : {"sum.kq", "doubles.kq", "triples.kq"})
            Place(callee);
    }

    void NotePlacesOf(const char* unit)
    {
        Place(unit);
        for (const UnitTable& table : kUnitTables)
            ChangeTable(std::string("/c/") + unit, table, [&](const std::string& bytes) {
                const std::string plain = table.isPacked ? Unpacked(bytes) : bytes;
                const uint32_t end = table.believedFrom ? table.believedFrom : uint32_t(plain.size());
                for (uint32_t at = 0; at + 2 <= end; at += 2)
                    m_places.push_back({unit, &table, at});
                return std::optional(bytes);
            });
    }

    std::vector<WordPlace> m_places;
};

// Another word there: near the old one, one of the others, or one at an edge.
std::string Changed(std::string plain, uint32_t at, Sequence& sequence)
{
    const bool isLong = at % 4 == 0 && at + 4 <= plain.size() && sequence.Below(4);
    const auto read = [&](uint32_t place) { return isLong ? ReadBE32(&plain[place]) : int32_t(ReadBE16(&plain[place])); };
    const int32_t old = read(at), size = isLong ? 4 : 2;
    int32_t edges[] = {0, 1, 2, 4, -1, -2, 0x7FFF, 0x8000, 0x10000, INT32_MAX, INT32_MIN, 516, 0x100};
    int32_t near[] = {old + 1, old - 1, old + 2, old + 4, old - 4, old + 8, old + 12, old * 2, old ^ 0x100};
    int32_t word = old;
    while (isLong ? word == old : int16_t(word) == int16_t(old))
        word = sequence.OneIn(3) ? sequence.OneOf(edges) : sequence.OneIn(2) ? sequence.OneOf(near) : read(sequence.Below(uint32_t(plain.size() - size) / size + 1) * size) + int32_t(sequence.Below(2));
    if (isLong)
        WriteBE32(&plain[at], word);
    else
        WriteBE16(&plain[at], int16_t(word));
    sequence.Note("at " + std::to_string(at) + " of " + std::to_string(plain.size()) + ": " + std::to_string(word) + " for " + std::to_string(old));
    return plain;
}

}  // namespace

TEST_F(ChangedTables, AreRefusedOrRun)
{
    int32_t refused = 0, ran = 0, bad = 0;
    RunSequences(300, [&](Sequence& sequence) {
        constexpr uint64_t kStride = 7919;
        const WordPlace& place = m_places[sequence.Seed() * kStride % m_places.size()];
        const std::string name = "/c/bad.kq";
        std::filesystem::copy_file(std::string(UNIT_FILES) + "/" + place.unit, RootFolder() + name, std::filesystem::copy_options::overwrite_existing);
        sequence.Note(place.unit);
        sequence.Note(std::string(reinterpret_cast<const char*>(&place.table->type), 4));
        ChangeTable(name, *place.table, [&](const std::string& bytes) {
            return std::optional(place.table->isPacked ? Packed(Changed(Unpacked(bytes), place.offset, sequence)) : Changed(bytes, place.offset, sequence));
        });
        MgErr err = kNoErr;
        Gexon* const unit = LoadUnitAt(name, GetMyComputerJQContext(), &err);
        EXPECT_NE(err == kNoErr, unit == nullptr);
        if (!unit) {
            refused++;
            m_lines.Take();
            return;
        }
        sequence.Note("loaded");
        if (ContextRunKQ(unit, 0, 0, 0))
            bad++;
        else {
            sequence.Note("runs");
            ran++;
            const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(300);
            RunUntil([=] { return !IsActive(unit) || std::chrono::steady_clock::now() > end; });
            if (IsActive(unit)) {
                sequence.Note("is stopped");
                (void)ContextResetKQ(unit->m_execution.dataBlock, 1);
            }
            RunForAWhileUntil([=] { return !IsActive(unit); });
            EXPECT_FALSE(IsActive(unit));
        }
        sequence.Note("goes");
        RemoveUnit(unit);
        m_lines.Take();
    });
    std::cout << refused << " refused, " << bad << " bad, " << ran << " ran\n";
}
