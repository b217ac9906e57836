// Opens, writes, reads and closes a file, while one thing after the other fails.
#include "services/vantrel/AdvancedFiles.h"
#include "services/vantrel/Listing.h"
#include "services/vantrel/VantrelFixture.h"
#include "services/vantrel/WaveformFields.h"
#include "support/FailingMemory.h"
#include "types/core/variants/JqVariantInterface.h"
#include <algorithm>

namespace {

// Keeps the arguments and results of all calls as members, so that they exist before anything
// fails. The tests choose what fails by the `tryOut` they pass: it receives a call that returns
// true on success and can be repeated after a failure.
class VantrelFailures : public VantrelFixture {
protected:
    VantrelFailures()
    {
        const WaveformFields fields(TypeOf(kLines), m_waveform.Data());
        Values<uint8_t> states({3, 2}, {1, 0, 1, 1, 0, 1});
        // Swapping the handles gives the states to the waveform and its former handle to `states`,
        // which then frees it. So no handle has two owners.
        std::swap(*static_cast<UHandle*>(DigitalFields(fields.Samples().GetTD(), fields.Samples().GetData()).States().GetData()), states.h);
        // With an attribute, writing the waveform has to store a property too.
        EXPECT_EQ(JqVariantCStrSetDoubleAttr(&fields.Attributes(), "gain", 2.5), kNoErr);
    }
    const TDR& TypeOf(Types type) const { return m_map.GetTME(type).GetTD(); }

    // Passes each call in the life of a file to `tryOut`. The arguments are made before, so that only the calls themselves lack memory.
    template <class Try> void ForEachCall(Try tryOut)
    {
        uint32_t refnum = 0;
        tryOut([&] {
            // An earlier attempt may have left its number here, and the check below needs 0 to
            // mean that no file was opened.
            refnum = 0;
            const MgErr err = VNTFileOpen(&m_path, &refnum, 0, 0, 0, 1);
            EXPECT_EQ(refnum != 0, !err);
            // An attempt counts as successful only if both the opening and the closing worked. If
            // just the closing failed, it is repeated, so that the next attempt doesn't meet an
            // open file.
            if (err || !VNTFileClose(refnum))
                return !err;
            (void)VNTFileClose(refnum);  // the module may have closed it already
            return false;
        });
        // This opening isn't tried out, since the calls below share its number. ASSERT leaves only
        // this function, not the test that called it.
        ASSERT_EQ(VNTFileOpen(&m_path, &refnum, 0, 0, 0, 1), kNoErr);
        tryOut([&] { return !VNTFileWrite(refnum, &m_texts.h, &m_map, kNames, &m_channel.h, nullptr, kString, &m_group.h, 0); });
        // The texts serve as channel names here. The values are interleaved, so 1 goes to channel
        // "one" and 2 to channel "two".
        tryOut([&] { return !VNTFileWrite(refnum, &m_numbers.h, &m_map, kI16s, &m_texts.h, &m_namesOut.h, kNames, &m_group.h, kVntInterleaved); });
        tryOut([&] { return !VNTFileWrite(refnum, m_waveform.Data(), &m_map, kLines, &m_lineNames.h, nullptr, kNames, &m_other.h, 0); });
        tryOut([&] {
            return !VNTFileSetProperties(refnum, m_group.h, m_channel.h, nullptr, nullptr, &m_property.h, &m_property.h, &m_map, kString, kString);
        });
        // From here on, the calls read what the writes above have stored, so their order can't be
        // changed.
        tryOut([&] { return !Read(refnum, &m_textsRead.h, kNames, &m_channel.h, kString, &m_group.h); });
        tryOut([&] { return !Read(refnum, &m_table.h, kDoubleTable, &m_texts.h, kNames, &m_group.h); });
        tryOut([&] { return !Read(refnum, m_waveformRead.Data(), kLines, nullptr, kNames, &m_other.h); });
        tryOut([&] {
            return !VNTFileGetProperties(refnum, &m_group.h, &m_channel.h, &m_namesOut.h, m_variants.Data(), nullptr, &m_map, kVariants);
        });
        tryOut([&] { return !VNTFileGetProperties(refnum, &m_group.h, &m_channel.h, nullptr, &m_value.h, m_property.h, &m_map, kString); });
        tryOut([&] { return !VNTFileListContents(refnum, kVntAllGroups, &m_namesOut.h, nullptr); });
        tryOut([&] { return !VNTFileListContents(refnum, m_group.h, nullptr, &m_namesOut.h); });
        tryOut([&] { return !VNTFileFlush(refnum); });
        uint64_t file, object;
        tryOut([&] { return !VNTFileRefnumToFileID(refnum, m_group.h, m_channel.h, &file, &object); });
        // This close runs without a fault: the failed calls before it must not have spoilt the
        // reference.
        EXPECT_EQ(VNTFileClose(refnum), kNoErr);
        // Defragmenting takes a path instead of a number and comes after the close. The module has
        // to be gone again afterwards.
        tryOut([&] { return !VNTFileDefragment(&m_path); });
        EXPECT_FALSE(IsLoaded());
    }
    template <class Try> void ForEachAdvancedCall(Try tryOut)
    {
        const PathRef path("/c/raw.vnt", PathRef::kStringUnix);
        uint32_t refnum = 0;
        ASSERT_EQ(VNTAdvFileOpen(&path, &refnum, 0, nullptr), kNoErr);
        // Both calls have names because they run once more together below, after their failures.
        const auto declare = [&] { return !VNTSetChannelInfo(refnum, m_group.h, &m_texts.h, kNames, &m_map, kWord, 2, 0); };
        const auto write = [&] { return !VNTAdvFileSyncWrite(refnum, &m_numbers.h, &m_map, kI16s); };
        tryOut(declare);
        tryOut([&] { return !VNTReserveFileSpace(refnum, 2, 0, &m_map, kWord); });
        tryOut(write);
        EXPECT_TRUE(declare() && write()) << "a failed write must not undo what was declared before it";
        tryOut([&] { return !VNTSetNextReadPos(refnum, nullptr, 0, m_one.h, m_group.h); });
        tryOut([&] { return !VNTAdvFileSyncRead(refnum, &m_raw.h, &m_map, kI16s, nullptr, nullptr); });
        // Each attempt closes the file, if needed a second time, and opens it again, so that the
        // next attempt has a file to close. The result is that of the opening.
        tryOut([&] {
            if (VNTAdvFileClose(refnum, nullptr, 0))
                (void)VNTAdvFileClose(refnum, nullptr, 0);
            return !VNTAdvFileOpen(&path, &refnum, 0, nullptr);
        });
    }
    // Each successful call has written all its values, and each failed one none.
    void ExpectAllIsThere()
    {
        const uint32_t refnum = Open("a.vnt");
        EXPECT_EQ(Read(refnum, &m_textsRead.h, kNames, &m_channel.h, kString, &m_group.h), kNoErr);
        const std::vector<std::string> texts = m_textsRead.List();
        EXPECT_GE(texts.size(), 2u);
        // The number of pairs depends on how many writes succeeded. But if one had stored only
        // "one", all later texts would be at the wrong parity.
        for (size_t i = 0; i < texts.size(); i++)
            EXPECT_EQ(texts[i], i % 2 ? "two" : "one") << i;
        EXPECT_EQ(Read(refnum, &m_table.h, kDoubleTable, &m_texts.h, kNames, &m_group.h), kNoErr);
        const std::vector<double> numbers = m_table.List(2);
        // Each successful write adds one 1 and one 2, so the counts differ if a write reached only
        // one channel.
        EXPECT_EQ(std::ranges::count(numbers, 1), std::ranges::count(numbers, 2));
        // No 0 was ever written, so one in the table would be a gap.
        EXPECT_EQ(std::ranges::count(numbers, 0), 0);
        EXPECT_EQ(VNTFileClose(refnum), kNoErr);
    }

private:
    // Takes finished handles instead of a list of names, so that an attempt makes nothing of its
    // own that could fail. It hides the `Read` of the base class.
    MgErr Read(uint32_t refnum, void* to, Types type, const void* names, Types namesType, LStrHandle* group)
    {
        return VNTFileRead(refnum, to, &m_map, type, group, names, nullptr, namesType, 0, nullptr, nullptr, nullptr);
    }

    const PathRef m_path{"/c/a.vnt", PathRef::kStringUnix};
    const Names m_texts{"one", "two"}, m_lineNames{"x", "y"};
    const Values<int16_t> m_numbers{1, 2};
    const LText m_property{"property"}, m_one{"one"};
    LText m_channel{"texts"}, m_other{"lines"}, m_value;
    Names m_namesOut, m_textsRead;
    Values<double> m_table;
    Values<int16_t> m_raw;
    // `TypeOf` uses `m_map` of the base class, which is complete before these members are made.
    TestDatum m_waveform{TypeOf(kLines)}, m_waveformRead{TypeOf(kLines)}, m_variants{TypeOf(kVariants)};
};

TEST_F(VantrelFailures, OfTheModuleLeaveNothing)
{
    const auto tryOut = [](auto call) { ForEachFailingVantrelCall(call); };
    ForEachCall(tryOut);
    ExpectAllIsThere();
    ForEachAdvancedCall(tryOut);
}

TEST_F(VantrelFailures, OfMemoryLeaveNothing)
{
    ForEachCall([](auto call) { call(); });  // makes the types that are made on first use
    // The first run has written its own values. Without them, the file shows only what was written
    // while memory was failing.
    std::filesystem::remove(HostPath("a.vnt"));
    const auto tryOut = [](auto call) { ForEachFailingAllocation(call); };
    ForEachCall(tryOut);
    ExpectAllIsThere();
    ForEachAdvancedCall(tryOut);
}

// When a program has ended, it can't try again. So people are told which file couldn't be closed, and why.
TEST_F(VantrelFailures, OfTheLastCloseAreTold)
{
    // Names the module's routine that fails and says for each of the two files whether a message
    // is expected.
    struct Case { const char* routine; bool simpleFails, advancedFails; };
    // A routine can matter for one way of closing only: VntFileBufClear stops just the simple
    // file, VntAdvFileClose just the advanced one. VntFileBufRead stops neither, so nothing may be
    // told.
    for (const Case& c : {Case{"VntIsFileAdv", true, true}, {"VntFileBufErrorGet", false, true}, {"VntFileBufClear", true, false},
                          {"VntAdvFileClose", false, true}, {"VntFileBufRead", false, false}}) {
        const PathRef path("/c/raw.vnt", PathRef::kStringUnix);
        // The numbers of both files are dropped on purpose: they must still be open when the
        // support ends.
        Open("a.vnt");
        EXPECT_EQ(VNTAdvFileOpen(&path, nullptr, 0, nullptr), kNoErr);
        // The fault is set only while the support ends, so that opening the files and starting
        // again work normally.
        VantrelCalls::failing = c.routine;
        UninitVantrelSupport();
        VantrelCalls::failing = nullptr;
        // The module must be unloaded even if a file couldn't be closed.
        EXPECT_FALSE(IsLoaded()) << c.routine;
        // The next case, and what follows the test, need the support again.
        EXPECT_EQ(InitVantrelSupport(), kNoErr);
        const std::string told = testing::PrintToString(m_lines.Take());
        const auto names = [&](const char* file) { return told.find(file + std::string(" was left open by its program and can't be closed, error -2503")) != told.npos; };
        EXPECT_EQ(names("/c/a.vnt"), c.simpleFails) << c.routine << told;
        EXPECT_EQ(names("/c/raw.vnt"), c.advancedFails) << c.routine << told;
    }
}

}  // namespace
