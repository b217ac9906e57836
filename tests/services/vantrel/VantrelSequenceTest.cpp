// Programs write, read and close data files in random order, and the contents are compared with lists of values. Sometimes a call of
// the module fails, or memory is short.
#include "services/vantrel/VantrelFixture.h"
#include "support/FailingMemory.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include <algorithm>
#include <map>

namespace {

// What a file should contain, kept beside the real one. It outlives closing and reopening, and a
// refnum of 0 means that the file is closed.
struct DataFile {
    const char* name;
    uint32_t refnum = 0;
    // A channel that is missing here must also be missing in the file, where reading it gives
    // kVntNothingErr.
    std::map<std::string, std::vector<double>> channels = {};
    std::map<std::string, std::string> labels = {};  // a property of each channel
};

}  // namespace

// Each step picks one of two files and opens it or makes one random call on it. The calls go
// through Disturbed, which may make memory or the module fail, and then the lists in DataFile are
// brought up to date. Compare checks the file against them after each step, so a mistake shows at
// the step that made it.
class VantrelSequence : public VantrelFixture {
protected:
    void Run(Sequence& sequence);

private:
    void Step(Sequence& sequence, DataFile& file);
    void Write(Sequence& sequence, DataFile& file);
    void WriteTable(Sequence& sequence, DataFile& file);
    void Read(Sequence& sequence, DataFile& file);
    void Label(Sequence& sequence, DataFile& file);
    void Close(Sequence& sequence, DataFile& file);
    void Compare(DataFile& file);
    // The error is dropped on purpose: a channel that cannot be read gives an empty list, which
    // then differs from the values that were expected.
    std::vector<double> ValuesOf(const DataFile& file, const std::string& channel)
    {
        Values<double> values;
        (void)VantrelFixture::Read(file.refnum, &values.h, kDoubles, {channel});
        return values.List();
    }
    // After an error, either all values were written or none: the module may have failed after its work was done.
    void NoteWritten(DataFile& file, MgErr err, const std::map<std::string, std::vector<double>>& after)
    {
        // The channels are read after an error only. If one differs, the old lists stay, and the
        // next Compare fails should some of the values have been written after all.
        if (!err || std::ranges::all_of(after, [&](const auto& channel) { return ValuesOf(file, channel.first) == channel.second; }))
            file.channels = after;
    }
    static std::vector<double> SomeValues(Sequence& sequence, size_t count)
    {
        std::vector<double> values(count);
        // Whole numbers are exact as doubles, so lists can be compared with ==.
        std::ranges::generate(values, [&] { return double(sequence.Below(1000)); });
        return values;
    }
    // Returns the result of the call. Sometimes an allocation or a call of the module fails.
    template <class Call> static MgErr Disturbed(Sequence& sequence, Call call, MgErr expected = kNoErr)
    {
        // One call in eight runs short of memory. Of the others, one in eight gets a failing
        // module, so a call never has both planned at once.
        if (sequence.OneIn(8)) {
            const auto after = int32_t(sequence.Below(60));
            sequence.Note("  no memory after " + std::to_string(after) + " allocations");
            // The failure is planned until this object goes out of scope, so the check below must
            // come before that. An unexpected error is accepted only if an allocation really
            // failed.
            const FailingAllocation failing(after);
            const MgErr err = call();
            EXPECT_TRUE(err == expected || failing.HasFailed()) << err;
            return err;
        }
        if (sequence.OneIn(8)) {
            VantrelCalls::left = int(sequence.Below(25));
            sequence.Note("  the module fails after " + std::to_string(VantrelCalls::left) + " calls");
        }
        const MgErr err = call();
        const bool hasFailed = VantrelCalls::left < 0;
        // Set back before returning, as NoteWritten and Compare read the file next and must not be
        // disturbed by what is left of the count.
        VantrelCalls::left = -1;
        EXPECT_TRUE(err == expected || hasFailed) << err;
        return err;
    }

    // WriteTable relies on a and b being the first two.
    static constexpr const char* kChannels[] = {"a", "b", "c"};
};

void VantrelSequence::Write(Sequence& sequence, DataFile& file)
{
    const char* const channel = sequence.OneOf(kChannels);
    // There is at least one value, so a successful write always creates the channel.
    const std::vector<double> list = SomeValues(sequence, 1 + sequence.Below(300));
    sequence.Note("write " + std::to_string(list.size()) + " to " + channel);
    const Values<double> values({int32_t(list.size())}, list);
    const Names names{channel};
    const MgErr err = Disturbed(sequence, [&] { return WriteNamed(file.refnum, &values.h, kDoubles, names); });
    // The new values are added to a copy, as it is not yet known whether the write counts.
    auto after = file.channels;
    after[channel].insert(after[channel].end(), list.begin(), list.end());
    NoteWritten(file, err, after);
}

// Writes a table: each row has one value for each channel.
void VantrelSequence::WriteTable(Sequence& sequence, DataFile& file)
{
    const size_t rows = 1 + sequence.Below(20);
    const std::vector<double> list = SomeValues(sequence, 2 * rows);
    sequence.Note("write a table of " + std::to_string(rows) + " rows to a and b");
    // The table has one row for each moment and two columns. The layout of 1 passed below makes
    // each column a channel.
    const Values<double> table({int32_t(rows), 2}, list);
    const Names names{"a", "b"};
    const MgErr err = Disturbed(sequence, [&] { return WriteNamed(file.refnum, &table.h, kDoubleTable, names, 1); });
    auto after = file.channels;
    // The list runs along the rows, so even positions belong to a and odd ones to b: 5, 6, 7, 8
    // adds 5, 7 to a and 6, 8 to b.
    for (size_t i = 0; i < list.size(); i++)
        after[kChannels[i % 2]].push_back(list[i]);
    NoteWritten(file, err, after);
}

void VantrelSequence::Read(Sequence& sequence, DataFile& file)
{
    const char* const channel = sequence.OneOf(kChannels);
    const auto known = file.channels.find(channel);
    const uint64_t size = known == file.channels.end() ? 0 : known->second.size();
    // The offset may equal the size, which reads nothing from the very end, and the count may go
    // past it.
    const uint64_t offset = sequence.Below(uint32_t(size) + 1), count = sequence.Below(400);
    sequence.Note("read " + std::to_string(count) + " of " + channel + " from " + std::to_string(offset));
    // The array starts with other values, so a read that reports success but leaves it alone is
    // noticed unless the file holds just these.
    Values<double> values{7, 7};
    const Names names{channel};
    const MgErr expected = known == file.channels.end() ? kVntNothingErr : kNoErr;
    // A missing channel and a disturbed call both end here, since there are no values to compare.
    if (Disturbed(sequence, [&] { return VantrelFixture::Read(file.refnum, &values.h, kDoubles, names, offset, &count); }, expected))
        return;
    const auto first = known->second.begin() + ptrdiff_t(offset);
    // Reads stop at the end of the channel: with 10 values, offset 8 and count 300, two are
    // expected.
    EXPECT_EQ(values.List(), std::vector<double>(first, first + ptrdiff_t(std::min(count, size - offset))));
}

void VantrelSequence::Label(Sequence& sequence, DataFile& file)
{
    const char* const channel = sequence.OneOf(kChannels);
    // Labels go only to channels that have values, as Compare expects the others to be missing.
    if (!file.channels.contains(channel))
        return;
    // The label is one letter repeated up to 29 times, and it may be empty.
    const LText label(std::string(sequence.Below(30), char('a' + sequence.Below(26)))), itsChannel(channel), name("label");
    sequence.Note(std::string("label ") + channel + " " + label.Str());
    const MgErr err = Disturbed(sequence, [&] {
        return VNTFileSetProperties(file.refnum, m_group.h, itsChannel.h, nullptr, nullptr, &name.h, &label.h, &m_map, kString, kString);
    });
    LText read;
    // After an error, the label counts only if the file already returns it. Otherwise the former
    // one stays and is what Compare expects.
    if (!err || (!GetProperty(file.refnum, channel, "label", &read.h, kString) && read.Str() == label.Str()))
        file.labels[channel] = label.Str();
}

void VantrelSequence::Close(Sequence& sequence, DataFile& file)
{
    sequence.Note("close");
    // After an error, the file may be open or closed: if it is the last one, unloading the module may have failed.
    if (!Disturbed(sequence, [&] { return VNTFileClose(file.refnum); }) || !IsVantrelFileRefNum(nullptr, int32_t(file.refnum), 0))
        file.refnum = 0;
}

void VantrelSequence::Compare(DataFile& file)
{
    for (const char* const channel : kChannels) {
        Values<double> values;
        const auto known = file.channels.find(channel);
        // The whole channel is read, without an offset or a count.
        EXPECT_EQ(VantrelFixture::Read(file.refnum, &values.h, kDoubles, {channel}), known == file.channels.end() ? int32_t(kVntNothingErr) : 0);
        if (known != file.channels.end()) {
            EXPECT_EQ(values.List(), known->second);
        }
        if (!file.labels.contains(channel))
            continue;
        LText label;
        EXPECT_EQ(GetProperty(file.refnum, channel, "label", &label.h, kString), kNoErr);
        EXPECT_EQ(label.Str(), file.labels[channel]);
    }
}

void VantrelSequence::Step(Sequence& sequence, DataFile& file)
{
    // Opening takes up the whole step, and it is not disturbed. The file then goes straight to
    // Compare, which checks what earlier steps left on the disk.
    if (!file.refnum) {
        sequence.Note("open");
        file.refnum = Open(file.name);
        return;
    }
    switch (sequence.Below(10)) {
    case 0:
    case 1:
    case 2: return Write(sequence, file);
    case 3: return WriteTable(sequence, file);
    case 4:
    case 5: return Read(sequence, file);
    case 6: return Label(sequence, file);
    case 7: return Close(sequence, file);
    // Both calls must be refused and change nothing, so the lists stay as they are.
    case 8: {
        sequence.Note("write a type that no channel can hold, and write with an invalid refnum");
        const Values<double> cube({1, 1, 1}, {5});
        EXPECT_EQ(VantrelFixture::Write(file.refnum, &cube.h, kCube, "d"), kVntDimensionsErr);
        EXPECT_EQ(VantrelFixture::Write(12345, &cube.h, kCube, "d"), kVntBadRefnumErr);
        return;
    }
    case 9:
        // Flushing changes no contents, so there is nothing to note, and Compare checks that the
        // values are still there.
        sequence.Note("flush");
        (void)Disturbed(sequence, [&] { return VNTFileFlush(file.refnum); });
    }
}

void VantrelSequence::Run(Sequence& sequence)
{
    DataFile files[] = {{"a.vnt"}, {"b.vnt"}};
    // A run ends at the first failure, so the notes stop at the step that caused it.
    for (int step = 0; step < 40 && !HasFailure(); step++) {
        DataFile& file = sequence.OneOf(files);
        sequence.Note(std::string(file.name) + ":");
        Step(sequence, file);
        if (file.refnum)
            Compare(file);
    }
    // Both files are closed if need be and opened once more, so the last comparison also covers
    // what was written just before the end.
    for (DataFile& file : files) {
        if (file.refnum) {
            EXPECT_EQ(VNTFileClose(file.refnum), kNoErr);
        }
        file.refnum = Open(file.name);
        Compare(file);
        EXPECT_EQ(VNTFileClose(file.refnum), kNoErr);
        // The next run starts with empty lists, so it must not find the files of this one.
        std::filesystem::remove(HostPath(file.name));
    }
}

TEST_F(VantrelSequence, LeavesAllThatWasWritten)
{
    Sequence first(1);
    Run(first);  // makes what is kept for all later runs
    const uint32_t handles = HandlesInUse();  // handles only, as the C library keeps some freed blocks and counts them as used
    RunSequences(12, [this](Sequence& sequence) { Run(sequence); });
    // The allowance is for all the later runs together. Over 12 runs, a loss of two handles in
    // each would make 24 and fail.
    EXPECT_LE(HandlesInUse(), handles + 20);
}
