/*
 * Checks register access through refnums: single values, blocks, memory allocated on the
 * instrument, and mapped windows. Values go out through one function and come back through
 * another, often in another width, which reveals byte order and offsets. The log of the simulated
 * library shows which calls were really made. Some tests replace entries of gVisaLib to cause
 * failures or to hold a block transfer long enough to be stopped. Windows must be mapped before
 * they are peeked or poked, and their accesses are checked against the size of the window.
 */
#include "instruments/visa/VisaRegisters.h"
#include "exec/systems/QElement.h"
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaArrays.h"
#include "instruments/visa/VisaOpening.h"
#include "instruments/visa/VisaSession.h"
#include "instruments/visa/VisaWindow.h"
#include "support/EngineThread.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <atomic>
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::HasSubstr;
using testing::IsEmpty;
using testing::Not;

namespace {

constexpr uint16_t kSpace = 1;
constexpr const char* kPlain = "VXI0::1::INSTR";
constexpr const char* kSwapped = "VXI0::2::INSTR";  // has the other byte order
constexpr const char* kFar = "visa://far/VXI0::1::INSTR";

class RegistersTest : public VisaTest {
protected:
    // Maps with 32-bit offsets; windows beyond that range need VisaMapAddressEx.
    int32_t Map(RefObject* refnum, uint32_t offset, uint32_t size) { return VisaMapAddress(refnum, kSpace, offset, size, 0, 0, &m_types, 0); }
    // Copies the elements out. Value must have the width the array was made with, because CountOf
    // gives the number of elements, not of bytes.
    template <class Value> std::vector<Value> Values(UHandle array) { return {FirstOf<Value>(array), FirstOf<Value>(array) + CountOf(array)}; }
};

}  // namespace

TEST_F(RegistersTest, ReadsAndWritesInEachWidth)
{
    RefObject* const refnum = Refnum(kPlain);
    // The bytes 01 to 08 land at offsets 8 to 15, the high byte first. So offset 9 holds 2, the
    // word at 10 is 0x0304 and the long word at 12 is 0x05060708.
    const uint64_t written = 0x0102030405060708, offset = 8;
    EXPECT_EQ(VisaOutXXEx(refnum, kSpace, &offset, &written, &m_types, 0, kTCUInt64), 0);
    uint8_t byte = 0;
    uint16_t word = 0;
    uint32_t longWord = 0;
    uint64_t all = 0;
    EXPECT_EQ(VisaInXX(refnum, kSpace, 9, &byte, &m_types, 0, kTCUInt8), 0);
    EXPECT_EQ(VisaInXX(refnum, kSpace, 10, &word, &m_types, 0, kTCUInt16), 0);
    EXPECT_EQ(VisaInXX(refnum, kSpace, 12, &longWord, &m_types, 0, kTCUInt32), 0);
    EXPECT_EQ(VisaInXXEx(refnum, kSpace, &offset, &all, &m_types, 0, kTCUInt64), 0);
    EXPECT_EQ(byte, 2);
    EXPECT_EQ(word, 0x0304);
    EXPECT_EQ(longWord, 0x05060708u);
    EXPECT_EQ(all, written);
    // A word at 255 would need the byte at 256 as well. The last word that fits is at 254, which
    // the block test uses.
    EXPECT_EQ(VisaInXX(refnum, kSpace, 255, &word, &m_types, 0, kTCUInt16), kVisaInvalidOffset);
    EXPECT_EQ(word, 0x0304) << "a failed read must leave the value unchanged";
    // Without a value, 0 is written; the 2 from above must be gone.
    EXPECT_EQ(VisaOutXX(refnum, kSpace, 9, nullptr, &m_types, 0, kTCUInt8), 0);
    EXPECT_EQ(VisaInXX(refnum, kSpace, 9, &byte, &m_types, 0, kTCUInt8), 0);
    EXPECT_EQ(byte, 0);
    (void)m_standIn.TakeLog();
    // Registers have no floating-point access: the call returns 0 without reaching the library.
    EXPECT_EQ(VisaInXX(refnum, kSpace, 9, &byte, &m_types, 0, kTCFloat32), 0);
    EXPECT_THAT(m_standIn.TakeLog(), IsEmpty());
}

TEST_F(RegistersTest, MovesBlocks)
{
    RefObject* const refnum = Refnum(kPlain);
    AutoDSHandle<UHandle> values, read;
    // The handle is still null here, which counts as an empty array.
    EXPECT_EQ(VisaMOutXX(refnum, kSpace, 0, values.Slot(), kTCUInt64, &m_types, 0), 0);
    EXPECT_THAT(m_standIn.TakeLog(), Not(HasSubstr("viMoveOut"))) << "the library was called although there is nothing to write";
    ASSERT_EQ(SetVisaArraySize(kTCUInt64, values.Slot(), 2), kNoErr);
    FirstOf<uint64_t>(values)[0] = 1;
    FirstOf<uint64_t>(values)[1] = 2;
    // Both forms of passing the array must write the same 16 bytes, at 16 to 31 and at 64 to 79.
    const uint64_t place = 16, handle = 64;
    EXPECT_EQ(VisaMOutXXEx(refnum, kSpace, &place, values.Slot(), kTCUInt64, &m_types, 0), 0) << "writing failed with the array's address";
    EXPECT_EQ(VisaMOutXXEx(refnum, kSpace, &handle, values.Get(), kTCUInt64, &m_types, 0), 0) << "writing failed with the array's handle";
    for (const uint32_t offset : {16, 64}) {
        EXPECT_EQ(VisaMInXX(refnum, kSpace, offset, 2, read.Slot(), kTCUInt64, &m_types, 0), 0);
        EXPECT_THAT(Values<uint64_t>(read), ElementsAre(1, 2));
    }
    const uint16_t last = 0x0304;
    EXPECT_EQ(VisaOutXX(refnum, kSpace, 254, &last, &m_types, 0, kTCUInt16), 0);
    // Fills the array with the bytes 60 to 79, among them a 1 and a 2 from the block at 64. The
    // next, failing read must not leave any of them behind.
    EXPECT_EQ(VisaMInXX(refnum, kSpace, 60, 20, read.Slot(), kTCUInt8, &m_types, 0), 0);
    // Only the bytes at 254 and 255 exist, so two of the twelve values are read. The array keeps
    // its requested length, with zeros after the 3 and the 4.
    EXPECT_EQ(VisaMInXX(refnum, kSpace, 254, 12, read.Slot(), kTCUInt8, &m_types, 0), kVisaBusError);
    EXPECT_THAT(Values<uint8_t>(read), ElementsAre(3, 4, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0)) << "only values read before the error must be kept";
    // An unknown space fails before any value is read, and then the array is emptied instead of
    // being filled with zeros.
    EXPECT_EQ(VisaMInXX(refnum, 9, 0, 4, read.Slot(), kTCUInt8, &m_types, 0), int32_t(0xBFFF004E));
    EXPECT_EQ(CountOf(read), 0u);
    // The size in bytes, 4 times 0xFFFFFFFF, doesn't fit into 32 bits. It must be refused and not
    // wrap to a small allocation.
    EXPECT_EQ(VisaMInXX(refnum, kSpace, 0, 0xFFFFFFFF, read.Slot(), kTCUInt32, &m_types, 0), kMemErr);
    EXPECT_EQ(VisaMInXX(refnum, kSpace, 0, 4, nullptr, kTCUInt8, &m_types, 0), 0);
}

TEST_F(RegistersTest, FailedBlocksAreEmpty)
{
    const OtherCalls calls;
    // Simulates a library without this function. The third case reaches it; the first fails on
    // opening, the second on sizing the array.
    gVisaLib.viMoveIn16 = nullptr;
    struct { const char* resource; uint32_t count; int32_t status; } const cases[] = {
        {"NOSUCH::1", 2, int32_t(0xBFFF0011)}, {kPlain, 0xFFFFFFFF, kMemErr}, {kPlain, 2, kResourceNotFoundErr}};
    for (const auto& [resource, count, status] : cases) {
        AutoDSHandle<UHandle> read;
        // The array starts with three values, so a count of 0 must come from the failed call.
        ASSERT_EQ(SetVisaArraySize(kTCUInt16, read.Slot(), 3), kNoErr);
        EXPECT_EQ(VisaMInXX(Refnum(resource), kSpace, 0, count, read.Slot(), kTCUInt16, &m_types, 0), status);
        EXPECT_EQ(CountOf(read), 0u) << resource << ' ' << status;
    }
}

// To stop one program, the library ends all calls of the session. By then, part of another program's block has been written to the FIFO.
TEST_F(RegistersTest, ABlockIsWrittenOnceThoughAnotherProgramIsStopped)
{
    // The replacements below are plain function pointers, which can't capture, so they share
    // static variables. These are atomic as the write runs on a thread of its own.
    static std::atomic<int32_t> written, endsAfter;
    static std::atomic<bool> isEnded;
    const OtherCalls calls;
    // Acts as a slow FIFO: it counts one value about each millisecond, and gives up as soon as it
    // sees that the session's calls were ended.
    gVisaLib.viMoveOut16 = [](uint32_t, uint16_t, uint32_t, uint32_t, const uint16_t*) -> int32_t {
        for (int32_t i = 0; i < endsAfter; i++, ThSleep(1)) {
            written++;
            if (isEnded)
                return kVisaAborted;
        }
        return 0;
    };
    gVisaLib.viTerminate = [](uint32_t, uint16_t, uint32_t) -> int32_t { return isEnded = true, 0; };
    RefObject* const refnum = Opened(kPlain);
    AutoDSHandle<UHandle> values;
    ASSERT_EQ(SetVisaArraySize(kTCUInt16, values.Slot(), 2), kNoErr);
    // Represents the other program: a clump that is being stopped while it waits for the same
    // session.
    QElement stopped{};
    stopped.isBeingStopped = 1;
    std::vector<VisaWaitingClump>& waiting = refnum->visaRecord->waiting;
    // The block of 200 values must be finished and succeed despite the stop. The other would
    // practically never end by itself, so it must be aborted and return kVisaAborted.
    for (const auto& [values16, status] : {std::pair(200, 0), {INT32_MAX, int32_t(kVisaAborted)}}) {
        written = 0;
        isEnded = false;
        endsAfter = values16;
        EngineThread writing([&, expected = status] { EXPECT_EQ(VisaMOutXX(refnum, kSpace, 0, values.Slot(), kTCUInt16, &m_types, 0), expected); });
        // The stop must come in the middle of a block, so wait until its first value is out.
        while (!written)
            ThSleep(1);
        {
            // The list of waiting clumps belongs to the shared record, so it is changed under the
            // mutex. The inner block releases it before the calls are ended.
            const ThMutexHolder hold(gRefObjMutex);
            waiting.push_back({&stopped});
        }
        VisaEndCallsForResets();
        writing.Join();
        const int32_t count = written;
        EXPECT_TRUE(status || count == 200) << count;
        // viTerminate may come only after the write has returned. Comparing earlier could miss a
        // block that is written a second time because of it.
        while (!isEnded)
            ThSleep(1);
        EXPECT_EQ(written, count) << "a value was written again after the stop";
        const ThMutexHolder hold(gRefObjMutex);
        waiting.clear();
    }
    EXPECT_TRUE(AwaitVisaElsewhere());
}

TEST_F(RegistersTest, ReachesMemoryOfTheInstrument)
{
    RefObject* const refnum = Refnum(kPlain);
    uint32_t offset = 0;
    uint64_t longOffset = 0;
    EXPECT_EQ(VisaMemAlloc(refnum, 1000, &offset, &m_types, 0), kVisaInvalidLength);
    // A failed allocation yields offset 0.
    EXPECT_EQ(offset, 0u);
    EXPECT_EQ(VisaMemAlloc(refnum, 10, &offset, &m_types, 0), 0);
    EXPECT_EQ(VisaMemFree(refnum, offset, &m_types, 0), 0);
    EXPECT_EQ(VisaMemAllocEx(refnum, 10, &longOffset, &m_types, 0), 0);
    // This offset needs more than 32 bits, so it would be cut off without the Ex functions.
    EXPECT_GT(longOffset, 0xFFFFFFFFu);
    EXPECT_EQ(VisaMemFreeEx(refnum, &longOffset, &m_types, 0), 0);
    EXPECT_EQ(VisaMemFreeEx(refnum, nullptr, &m_types, 0), kVisaInvalidOffset);
}

// The field call is text expected in the log; if it is empty, peeks and pokes must not call the
// library.
struct WindowCase { const char* name; const char* resource; uint8_t low; const char* call; };  // low: the second byte of 0x1234
// GoogleTest finds this function by its parameter type and prints the name instead of the raw
// bytes of the case.
void PrintTo(const WindowCase& c, std::ostream* out) { *out << c.name; }
class WindowTest : public RegistersTest, public testing::WithParamInterface<WindowCase> {};

TEST_P(WindowTest, IsReadAndWritten)
{
    RefObject* const refnum = Refnum(GetParam().resource);
    ASSERT_EQ(Map(refnum, 32, 16), 0);
    // A refnum has one window at a time, and the first must survive the refused second mapping, as
    // the accesses below use it.
    EXPECT_EQ(Map(refnum, 32, 16), kVisaWindowMapped);
    (void)m_standIn.TakeLog();
    const uint64_t written = 0x0102030405060708;
    uint64_t read = 0;
    EXPECT_EQ(VisaPokeXX(refnum, 8, &written, kTCUInt64), 0);
    EXPECT_EQ(VisaPeekXX(refnum, 8, &read, kTCUInt64), 0);
    EXPECT_EQ(read, written);
    const std::string log = m_standIn.TakeLog();
    EXPECT_THAT(log, HasSubstr(GetParam().call));
    EXPECT_EQ(log.empty(), !*GetParam().call) << log;

    const uint16_t word = 0x1234;
    uint8_t low = 0;
    // Offset 14 is the last place for a word in 16 bytes. Its second byte, at 15, is 0x34 if the
    // high byte goes first and 0x12 if the order is swapped.
    EXPECT_EQ(VisaPokeXX(refnum, 14, &word, kTCUInt16), 0);
    EXPECT_EQ(VisaPeekXX(refnum, 15, &low, kTCUInt8), 0);
    EXPECT_EQ(low, GetParam().low);
    uint16_t outside = 9;
    // A word at 15 would end one byte behind the window. Unlike VisaInXX, a failed peek sets the
    // value to 0.
    EXPECT_EQ(VisaPeekXX(refnum, 15, &outside, kTCUInt16), kVisaInvalidOffset);
    EXPECT_EQ(outside, 0);
    // In 32 bits, 0xFFFFFFFF plus 2 wraps to 1, which would look like a place inside the window.
    EXPECT_EQ(VisaPokeXX(refnum, 0xFFFFFFFF, &word, kTCUInt16), kVisaInvalidOffset);

    EXPECT_EQ(VisaUnmapAddress(refnum), 0);
    EXPECT_EQ(VisaUnmapAddress(refnum), kVisaWindowNotMapped);
    EXPECT_EQ(VisaPeekXX(refnum, 0, &outside, kTCUInt16), kVisaWindowNotMapped);
    EXPECT_EQ(refnum->windowAddress, nullptr);
}
INSTANTIATE_TEST_SUITE_P(Instruments, WindowTest,
                         testing::Values(WindowCase{"Direct", kPlain, 0x34, ""}, WindowCase{"Swapped", kSwapped, 0x12, ""},
                                         WindowCase{"ByCalls", "VXI1::1::INSTR", 0x34, "viPeek64("}, WindowCase{"Remote", kFar, 0x34, "viIn64("}),
                         [](const auto& info) { return info.param.name; });

TEST_F(RegistersTest, RemoteWindowsMayLieBeyondFourGigabytes)
{
    RefObject* const refnum = Refnum(kFar);
    // Accesses to a remote window become calls with the full offset: 0x1000000F0 plus 8 is
    // 0x1000000F8, which the log must show without losing the upper half.
    const uint64_t offset = 0x1000000F0;
    ASSERT_EQ(VisaMapAddressEx(refnum, kSpace, &offset, 16, 0, 0, &m_types, 0), 0);
    uint16_t value = 0x1234;
    EXPECT_EQ(VisaPokeXX(refnum, 8, &value, kTCUInt16), 0);
    EXPECT_EQ(VisaPeekXX(refnum, 8, &value, kTCUInt16), 0);
    const std::string log = m_standIn.TakeLog();
    EXPECT_THAT(log, HasSubstr(", 1, 0x1000000f8, 0x1234)\n"));
    EXPECT_THAT(log, HasSubstr(", 1, 0x1000000f8)\n"));
}

// Compiled code reads the window from these words of the refnum's object.
TEST_F(RegistersTest, WindowsAreKnownToCompiledCode)
{
    RefObject* const refnum = Refnum(kSwapped);
    ASSERT_EQ(Map(refnum, 0, 16), 0);
    const auto* const words = reinterpret_cast<const uint32_t*>(refnum);
    // Words 12 to 14 hold the address, the size and a 1 for this instrument with swapped bytes.
    // Moving these fields would break compiled code.
    EXPECT_NE(words[12], 0u);
    EXPECT_EQ(words[13], 16u);
    EXPECT_EQ(words[14], 1u);
    EXPECT_EQ(VisaClose(refnum), 0);
    EXPECT_EQ(words[12], 0u);
    RefObject* const small = Refnum(kPlain);
    // The window is smaller than the value. In unsigned arithmetic, 1 minus 4 wraps to a huge
    // number, so a careless check of the limit would let the read pass.
    ASSERT_EQ(Map(small, 0, 1), 0);
    uint32_t value = 0;
    EXPECT_EQ(VisaPeekXX(small, 0, &value, kTCUInt32), kVisaInvalidOffset) << "the value doesn't fit into the window, but was read";
}
