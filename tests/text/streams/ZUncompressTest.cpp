/*
 * Checks the decompression of blocks that consist of a 4-byte size, high byte first, and zlib
 * data. The same block goes through functions for handles, for strings and for an output buffer,
 * and their results are compared with each other. The checked functions insist that the declared
 * size is right, while the unchecked ones only need enough room. Fixed cases pin down the error
 * codes; after them come failing allocations, two threads at once and random blocks with random
 * damage.
 */
#include "text/streams/ZUncompress.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include "support/ZBlock.h"
#include "text/streams/OutputBuf.h"
#include <thread>

namespace {
// Owns a handle and disposes of it at the end, so two of these objects must not hold the same one.
// The member is open because the tested functions store their result through its address. Bytes()
// gives "none" for a missing handle, to tell it from an empty one.
struct Handle {
    UHandle h = nullptr;
    Handle() = default;
    explicit Handle(const std::string& bytes) { EXPECT_EQ(DSCopyBlockToHandle(&h, bytes.data(), bytes.size()), kNoErr); }
    ~Handle() { DSDisposeHandle(h); }
    std::string Bytes() const { return h ? std::string(reinterpret_cast<char*>(*h), DSGetHandleSize(h)) : "none"; }
};

// Puts another size in front of the data without touching the data itself. The block is passed by
// value, so the caller's stays as it was; it needs at least 4 bytes.
std::string Declaring(uint32_t size, std::string block = ZBlock("plain data"))
{
    WriteBE32(&block[0], size);
    return block;
}
}  // namespace

// Holds the expected result for each family of functions: those that check the size, those that
// don't, and the one that writes to a buffer.
struct BlockCase {
    const char* name;
    std::string block;
    MgErr checked, unchecked, toBuffer;
    std::string plain = {};  // the text if there is no error
};

TEST(ZUncompress, GivesPlainDataOrTheBlocksFault)
{
    DebugLines lines;
    std::string damaged = ZBlock("plain data");
    // The last byte belongs to the checksum at the end of the zlib data, so the text itself is
    // intact and only the final comparison fails.
    damaged.back() ^= 1;
    const std::string whole = ZBlock("plain data");
    // The text has 10 bytes. A declared 12 leaves two zero bytes at the end when unchecked, and 9
    // is too little room. The huge size makes the unchecked call run out of memory, while the
    // checked one calls the block corrupt. The buffer function refuses blocks without any text as
    // a bad argument.
    const BlockCase cases[] = {
        {"sound", whole, kNoErr, kNoErr, kNoErr, "plain data"},
        {"nothing in it", ZBlock(""), kNoErr, kNoErr, kArgErr, ""},
        {"declares too large a size", Declaring(12), kCorruptErr, kNoErr, kCorruptErr, std::string("plain data\0\0", 12)},
        {"declares too small a size", Declaring(9), kCorruptErr, kArgErr, kCorruptErr},
        {"declares size 0, holds one byte", Declaring(0, ZBlock("x")), kCorruptErr, kArgErr, kArgErr},
        {"declares an impossible size", Declaring(0x7FFFFFF0), kCorruptErr, kMemErr, kCorruptErr},
        {"bad sum", damaged, kCorruptErr, kCorruptErr, kCorruptErr},
        {"cut off", whole.substr(0, whole.size() - 6), kCorruptErr, kCorruptErr, kCorruptErr},
        {"size alone", whole.substr(0, 4), kCorruptErr, kCorruptErr, kArgErr},
        {"too short for its size", "abc", kCorruptErr, kCorruptErr, kArgErr},
    };
    for (const BlockCase& c : cases) {
        SCOPED_TRACE(c.name);
        const Handle block(c.block);
        Handle checked, unchecked;
        EXPECT_EQ(ZUncompressDataChecked(block.h, &checked.h), c.checked);
        EXPECT_EQ(checked.Bytes(), c.checked ? "none" : c.plain);
        EXPECT_EQ(ZUncompressData(block.h, &unchecked.h, false), c.unchecked);
        EXPECT_EQ(unchecked.Bytes(), c.unchecked ? "none" : c.plain);

        const LText text(c.block);
        // The second text isn't empty at first, to show that a failed call leaves the earlier
        // contents alone.
        LText checkedText, uncheckedText("before");
        EXPECT_EQ(ZUncompressLStr(&text.h, &checkedText.h), c.checked);
        EXPECT_EQ(checkedText.Str(), c.checked ? "" : c.plain);
        EXPECT_EQ(ZUncompressLStrNoSizeCheck(&text.h, &uncheckedText.h), c.unchecked);
        EXPECT_EQ(uncheckedText.Str(), c.unchecked ? "before" : c.plain);

        HandleOutputBuf buffer(0);
        EXPECT_EQ(ZDecompressToOutputBuf(block.h, &buffer), c.toBuffer);
        if (!c.toBuffer) {
            // With false the buffer still owns the handle, so it must not be disposed of here.
            const UHandle written = buffer.GetHandle(false);
            EXPECT_EQ(std::string(reinterpret_cast<char*>(*written), DSGetHandleSize(written)), c.plain);
        }
    }
}

TEST(ZUncompress, WantsABlockAndAPlace)
{
    const Handle block(ZBlock("x"));
    Handle out;
    EXPECT_EQ(ZUncompressDataChecked(nullptr, &out.h), kArgErr);
    EXPECT_EQ(ZUncompressDataChecked(block.h, nullptr), kArgErr);
    const LText text;
    LText plain;
    EXPECT_EQ(ZUncompressLStr(&text.h, &plain.h), kArgErr);
}

TEST(ZUncompress, SurvivesWithoutMemory)
{
    const Handle block(ZBlock("plain data"));
    ForEachFailingAllocation([&] {
        Handle plain;
        const MgErr err = ZUncompressDataChecked(block.h, &plain.h);
        // A lack of memory must not be reported as a damaged block, so no other error is accepted.
        EXPECT_TRUE(!err || err == kMemErr) << err;
        return !err;
    });
}

TEST(ZUncompress, ServesSeveralThreadsAtOnce)
{
    // Each thread has its own letter and its own handles, so state shared inside the decompression
    // would show up as wrong letters or errors.
    const auto read = [](char letter) {
        const std::string plain(5000, letter);
        const Handle block(ZBlock(plain));
        for (int i = 0; i < 200; i++) {
            Handle out;
            EXPECT_EQ(ZUncompressDataChecked(block.h, &out.h), kNoErr);
            EXPECT_EQ(out.Bytes(), plain);
        }
    };
    std::thread other(read, 'a');
    read('b');
    other.join();
}

// Gives the same Adler-32 sum, starting at 1, that zlib stores behind its data.
static uLong Checksum(const std::string& text) { return adler32(1, reinterpret_cast<const Bytef*>(text.data()), uInt(text.size())); }

// Sound and damaged blocks of all sizes are decompressed into texts and buffers that already contain other data.
TEST(ZUncompress, GivesWhatWasCompressedOrNothing)
{
    RunSequences(5, [](Sequence& sequence) {
        // The text lives through all steps of a sequence, so each result replaces the one before
        // it.
        LText text("before");
        for (int32_t step = 0; step < 100 && !testing::Test::HasFailure(); step++) {
            const uint32_t most[] = {50, 1000, 10000, 100000};
            std::string plain(sequence.Below(most[sequence.Below(4)]), 'a');
            // With one letter the text compresses to almost nothing, with many letters hardly at
            // all, so both kinds of data get tested.
            const uint32_t letters = 1 + sequence.Below(255);
            for (char& letter : plain)
                letter = char(sequence.Below(letters));
            std::string block = ZBlock(plain);
            const bool isDamaged = sequence.OneIn(3);
            const size_t place = sequence.Below(uint32_t(block.size()));
            sequence.Note(std::to_string(plain.size()) + " bytes of " + std::to_string(letters) + " letters" + (isDamaged ? ", damaged at " + std::to_string(place) : ""));
            // Half of the damaged blocks are cut off, possibly down to nothing; the others get a
            // single bit flipped.
            if (isDamaged && sequence.OneIn(2))
                block.resize(place);
            else if (isDamaged)
                block[place] ^= char(1 << sequence.Below(8));

            // A damaged stream may still be sound, as some of its bits mean nothing: then the whole text is there. Or the checksum of another text
            // is the same, which isn't rare with few letters.
            const LText in(block);
            const std::string before = text.Str();
            const MgErr err = ZUncompressLStr(&in.h, &text.h);
            EXPECT_TRUE(!err || isDamaged) << err;
            const bool isOther = !err && isDamaged && text.Str().size() == plain.size() && Checksum(text.Str()) == Checksum(plain);
            // The other text becomes the expected one, because the buffer function below has to
            // arrive at it too.
            if (isOther)
                plain = text.Str();
            EXPECT_EQ(text.Str(), err ? before : plain);
            const Handle handle(block);
            HandleOutputBuf buffer(0);
            const MgErr toBuffer = ZDecompressToOutputBuf(handle.h, &buffer);
            // Both ways must agree on every block, except that an empty text is an error for the
            // buffer only.
            EXPECT_EQ(!toBuffer, !err && !plain.empty());
            const UHandle written = buffer.GetHandle(false);
            // The handle is only looked into after success, as the left side decides the result
            // otherwise.
            EXPECT_TRUE(toBuffer || std::string(reinterpret_cast<char*>(*written), DSGetHandleSize(written)) == plain);
        }
    });
}
