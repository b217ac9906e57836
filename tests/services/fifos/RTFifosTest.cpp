/*
 * Creates FIFOs, passes numbers, arrays and waveforms through them and deletes them, on top of the
 * library nbfifo.dll. The fixture's constructor makes that library available, and New leaves the
 * latest refnum and whether a FIFO was created in members that the next call overwrites. Put and
 * Take pass single numbers without waiting, and m_status then tells whether the time ran out. Some
 * tests also reach into the library's own variables: they read its counters and its last timeout,
 * and through Meanwhile they run a second thread at the point where the library would wait.
 */
#include "services/fifos/RTFifos.h"
#include "core/memory/MemoryManager.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "services/fifos/FifoLibrary.h"
#include "core/threads/ThEvent.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/FailingMemory.h"
#include "support/SettingsServices.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/TestDatum.h"
#include <optional>
#include <utility>

namespace {

class RTFifos : public testing::Test {
protected:
    RTFifos()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        static bool isLoaded = false;  // the library stays loaded for the next tests in this process
        // The exchange returns the former value, so the calls without the library are tested once
        // per process, before InstallFifos() makes it available for good.
        if (!std::exchange(isLoaded, true)) {
            EXPECT_EQ(RTFIFOCreateFromTD(GetiL(), kNumbers, nullptr, {.mayCreate = true}, &m_created, &m_refnum), kNoFifoLibraryErr);
            EXPECT_EQ(RTFIFOSysInit(), kNotFoundErr) << "initialising must fail while the library is missing";
            EXPECT_EQ(RTFIFOCreateFromTD(GetiL(), kNumbers, nullptr, {.mayCreate = true}, &m_created, &m_refnum), kNoFifoLibraryErr);
        }
        InstallFifos();
        EXPECT_EQ(RTFIFOSysInit(), kNoErr);
        EXPECT_EQ(RTFIFOSysInit(), kNoErr);
    }
    ~RTFifos() override { DSDisposeHandle(m_name); }

    // Copy m_refnum before calling this again if the earlier refnum is still needed. With
    // mayCreate = false it can only open a FIFO that exists.
    MgErr New(const TDR& type, const FifoShape& shape, const char* name = "", bool mayCreate = true)
    {
        EXPECT_EQ(CToLHStr(name, &m_name), kNoErr);
        return RTFIFOCreateFromTD(type, shape, m_name, {.mayCreate = mayCreate}, &m_created, &m_refnum);
    }
    MgErr Put(uint32_t refnum, int32_t value) { return RTFIFOWrite(&refnum, &value, nullptr, &m_status, 0, nullptr, nullptr); }
    // Returns -1 when nothing was read. Running out of time is no error here, so only m_status
    // tells an empty FIFO from one that held a -1.
    int32_t Take(uint32_t refnum)
    {
        int32_t value = -1;
        EXPECT_EQ(RTFIFORead(&refnum, &value, nullptr, &m_status, 0, nullptr, nullptr), kNoErr);
        return value;
    }
    // Closes one refnum, or with all = true every refnum of the same FIFO.
    static MgErr Delete(uint32_t refnum, bool all = false) { return RTFIFODelete(&refnum, all, false); }

    // A variable of the library.
    template <class T> static T& OfLibrary(const char* name)
    {
        // The cast below isn't checked, so T must be the exact type of the variable in the
        // library.
        ExtLib_t* library = nullptr;
        void* place = nullptr;
        EXPECT_EQ(LoadExternalLib("nbfifo.dll", &library), kNoErr);
        EXPECT_EQ(LoadExternalFunc(name, &library, &place), kNoErr);
        return *static_cast<T*>(place);
    }
    // Has the library call this once, where it would wait.
    static void Meanwhile(std::function<void()> act)
    {
        // The library takes a plain function pointer, which cannot capture anything, so the action
        // is kept in a static variable. It stays there after this returns: whatever it captures by
        // reference must live until the library has called it.
        static std::function<void()> next;
        next = std::move(act);
        OfLibrary<void (*)()>("gMeanwhile") = [] { next(); };
    }

    // In kWaveforms the 24 bytes are the start (16) and the step (8), and a slot takes 3 samples
    // of 8 bytes.
    static constexpr FifoShape kNumbers{1, 2, 1, 4, 0, 0, 0, {0, 0}}, kWaveforms{1, 2, 1, 24, 0, 3, 8, {0, 0}};
    SettingsServices m_services;
    AlignedTypes m_types;
    DebugLines m_lines;
    LStrHandle m_name = nullptr;
    uint8_t m_created = 0, m_status = 0;
    uint32_t m_refnum = 0;
};

TEST_F(RTFifos, OfOneNameAreOne)
{
    ASSERT_EQ(New(GetiL(), kNumbers, "speed"), kNoErr);
    EXPECT_TRUE(m_created);
    const uint32_t first = m_refnum;
    ASSERT_EQ(New(GetiL(), kNumbers, "speed", false), kNoErr);
    EXPECT_FALSE(m_created);
    const uint32_t second = m_refnum;
    EXPECT_EQ(Put(first, 5), kNoErr);
    EXPECT_EQ(Take(second), 5);
    EXPECT_EQ(m_status, 0);
    EXPECT_EQ(Take(second), -1);
    EXPECT_EQ(m_status, 1) << "reading an empty FIFO must time out";

    // Each case starts from kNumbers again and changes one property of the shape, so the error
    // belongs to just that difference.
    FifoShape other = kNumbers;
    other.eltSize = 8;
    EXPECT_EQ(New(GetiQ(), other, "speed"), kOtherFifoShapeErr);
    other = kNumbers, other.options[1] = 1;
    EXPECT_EQ(New(GetiL(), other, "speed"), kOtherFifoOptionsErr);
    other = kNumbers, other.dataKind = 2;
    EXPECT_EQ(New(GetiL(), other, "speed", false), kOtherFifoKindErr);
    EXPECT_EQ(New(GetiL(), kNumbers, "other", false), kNoSuchFifoErr);
    other = kNumbers, other.depth = 0;
    EXPECT_EQ(New(GetiL(), other, "other"), kArgErr);

    EXPECT_EQ(Delete(first), kNoErr);
    EXPECT_EQ(Delete(first), kBadFifoRefErr);
    EXPECT_EQ(Put(first, 1), kBadFifoRefErr);
    EXPECT_EQ(Put(second, 6), kNoErr);
    ASSERT_EQ(New(GetiL(), kNumbers, "speed"), kNoErr);
    EXPECT_FALSE(m_created) << "a new FIFO was made although one of that name is still open";
    // Both second and m_refnum are open here, and one call must close the two.
    EXPECT_EQ(Delete(second, true), kNoErr);
    EXPECT_FALSE(IsFIFORefNum(nullptr, int32_t(m_refnum), 0));
    ASSERT_EQ(New(GetiL(), kNumbers, "speed"), kNoErr);
    EXPECT_TRUE(m_created);
    EXPECT_EQ(Delete(m_refnum), kNoErr);
}

// A FIFO's refnum can be deleted only once. While another thread uses the FIFO, the FIFO itself stays.
TEST_F(RTFifos, StayUnderTheirReaderWhoeverDeletesThem)
{
    ASSERT_EQ(New(GetiL(), kNumbers), kNoErr);
    const MgErr err = WithFifoInstance(m_refnum, [this](CNBFIFOInstance*) {
        // The same call has three results: success, then kFifoDeletedErr while the FIFO is still
        // in use, and kBadFifoRefErr once WithFifoInstance has returned.
        EXPECT_EQ(Delete(m_refnum), kNoErr);
        EXPECT_EQ(Delete(m_refnum), kFifoDeletedErr);
        EXPECT_EQ(Put(m_refnum, 1), kBadFifoRefErr);
        return kNoErr;
    });
    EXPECT_EQ(err, kNoErr);
    EXPECT_EQ(Delete(m_refnum), kBadFifoRefErr);
}

// The library may refuse a name whose FIFO still exists, and takes some time to delete one.
TEST_F(RTFifos, AreGoneWhenTheirNameIsUsedAgain)
{
    // Deletes the FIFO directly at first, and then from within its own use, where it has to stay
    // until that use ends.
    for (const bool isInUse : {false, true}) {
        ASSERT_EQ(New(GetiL(), kNumbers, "level"), kNoErr);
        int32_t& most = OfLibrary<int32_t>("gMostLiveFifos");
        // Sets the peak to the present count, which includes this FIFO. If the other thread's FIFO
        // were made before this one is gone, the peak would rise to before + 1.
        most = OfLibrary<int32_t>("gLiveFifos");
        const int32_t before = most;
        std::optional<EngineThread> other;
        Meanwhile([&] {
            other.emplace([this] { EXPECT_EQ(New(GetiL(), kNumbers, "level"), kNoErr); });
            // Gives the other thread time to ask for the name while the deletion is still under
            // way.
            ThSleep(20);
        });
        // Copies the refnum, as New in the other thread overwrites m_refnum.
        const auto remove = [refnum = m_refnum](CNBFIFOInstance*) { return Delete(refnum); };
        EXPECT_EQ(isInUse ? WithFifoInstance(m_refnum, remove) : remove(nullptr), kNoErr);
        // The other thread writes m_created and m_refnum, so they are read only after its object
        // is gone.
        other.reset();
        EXPECT_TRUE(m_created);
        EXPECT_EQ(most, before) << isInUse;
        EXPECT_EQ(Delete(m_refnum), kNoErr);
    }
}

TEST_F(RTFifos, PassTimesAndTimeOutsOn)
{
    ASSERT_EQ(New(GetiL(), kNumbers), kNoErr);
    // Refers to the library's own variable, so each check sees what the call just before it passed
    // on.
    const int32_t& timeout = OfLibrary<int32_t>("gTimeout");
    const ATime128 written(1, 2, 3, 4);
    ATime128 sent = written, read;
    int32_t value = 7;
    EXPECT_EQ(RTFIFOWrite(&m_refnum, &value, &sent, &m_status, 100, nullptr, nullptr), kNoErr);
    EXPECT_EQ(timeout, 100);
    EXPECT_EQ(RTFIFORead(&m_refnum, &value, &read, &m_status, -1, nullptr, nullptr), kNoErr);
    EXPECT_EQ(timeout, -1);
    EXPECT_EQ(std::memcmp(&read, &written, sizeof read), 0);
    EXPECT_EQ(Delete(m_refnum), kNoErr);
}

TEST_F(RTFifos, CarryArrays)
{
    ASSERT_EQ(New(GetiL(), {1, 3, 4, 4, 4, 0, 0, {0, 0}}), kNoErr);
    struct Numbers { int32_t count, values[6]; };
    const auto array = reinterpret_cast<Numbers**>(DSNewHClr(sizeof(Numbers)));
    // Starts as null and is then used again, so reading must also shrink an array, at last from 4
    // elements to none.
    UHandle back = nullptr;
    for (const int32_t count : {2, 6, 0}) {
        **array = {count, {1, 2, 3, 4, 5, 6}};
        EXPECT_EQ(RTFIFOWriteArray(&m_refnum, reinterpret_cast<UHandle>(array), nullptr, &m_status, 0, nullptr, nullptr), kNoErr);
        EXPECT_EQ(RTFIFOReadArray(&m_refnum, &back, nullptr, &m_status, 0, nullptr, nullptr), kNoErr);
        EXPECT_EQ(reinterpret_cast<Numbers*>(*back)->count, std::min(count, 4)) << "an array must be cut to the size of a slot";
        if (count) {
            EXPECT_EQ(reinterpret_cast<Numbers*>(*back)->values[1], 2);
        }
    }
    EXPECT_EQ(Delete(m_refnum), kNoErr);
    DSDisposeHandle(array), DSDisposeHandle(back);
}

TEST_F(RTFifos, CarryWaveforms)
{
    struct Samples { int32_t count, padding; double values[5]; };
    struct Waveform { uint32_t start[4]; double step; Samples** samples; void* attributes; };
    const auto samples = reinterpret_cast<Samples**>(DSNewHClr(sizeof(Samples)));
    **samples = {5, 0, {1, 2, 3, 4, 5}};
    const Waveform waveform{{1, 2, 3, 4}, 0.5, samples, nullptr};
    Waveform back{};
    ASSERT_EQ(New(GetAnalogWaveformTD(), kWaveforms), kNoErr) << testing::PrintToString(m_lines.Take());
    EXPECT_EQ(RTFIFOWriteWaveform(&m_refnum, &waveform, nullptr, &m_status, 0, nullptr, nullptr), kNoErr);
    // The read is tried again after a failed allocation. Had the failed one already taken the
    // element out, the next would find the FIFO empty and set m_status to 1.
    ForEachFailingAllocation([&] { return RTFIFOReadWaveform(&m_refnum, &back, nullptr, &m_status, 0, nullptr, nullptr) == kNoErr; });
    EXPECT_EQ(m_status, 0) << "an element must stay in the FIFO until there is memory for it";
    EXPECT_EQ(std::memcmp(&waveform, &back, 24), 0) << "the waveform's start or step has changed";
    ASSERT_TRUE(back.samples);
    EXPECT_EQ((*back.samples)->count, 3) << "a waveform must be cut to the size of a slot";
    EXPECT_EQ((*back.samples)->values[2], 3);
    EXPECT_EQ(RTFIFOReadWaveform(&m_refnum, &back, nullptr, &m_status, 0, nullptr, nullptr), kNoErr);
    EXPECT_EQ(m_status, 1);
    EXPECT_EQ(Delete(m_refnum), kNoErr);
    EXPECT_EQ(New(GetiL(), kWaveforms), kMemErr) << "a FIFO for waveforms was made with a type that is none";
    DSDisposeHandle(samples), DSDisposeHandle(back.samples);
}

// Each program sets how long it waits for a FIFO, whoever else waits there.
TEST_F(RTFifos, LetOthersPassWaveformsWhileOneWaits)
{
    ASSERT_EQ(New(GetAnalogWaveformTD(), kWaveforms, "waves"), kNoErr);
    const uint32_t first = m_refnum;
    ASSERT_EQ(New(GetAnalogWaveformTD(), kWaveforms, "waves"), kNoErr);
    const auto pass = [](uint32_t refnum, bool writes) {
        // Zeroed, so a written waveform has no samples, and the handle disposed of below is null
        // unless reading has made one.
        struct { uint32_t start[4]; double step; UHandle samples; void* attributes; } waveform{};
        uint8_t status = 0;
        EXPECT_EQ((writes ? RTFIFOWriteWaveform(&refnum, &waveform, nullptr, &status, 0, nullptr, nullptr)
                          : RTFIFOReadWaveform(&refnum, &waveform, nullptr, &status, 0, nullptr, nullptr)), kNoErr);
        DSDisposeHandle(waveform.samples);
    };
    for (const bool writes : {false, true}) {
        // Declared before the thread's object, so it is destroyed after it: the thread still
        // writes to it.
        std::atomic<bool> hasPassed = false;
        std::optional<EngineThread> other;
        Meanwhile([&] {
            other.emplace([&] { pass(m_refnum, writes), hasPassed = true; });
            // Gives up after 20,000 sleeps, so a waiting caller that blocks the others makes the
            // test fail and not hang.
            for (int32_t waited = 0; !hasPassed && waited < 20'000; waited++)
                ThSleep(1);
            EXPECT_TRUE(hasPassed) << (writes ? "writing" : "reading");
        });
        pass(first, writes);
    }
    EXPECT_EQ(Delete(first, true), kNoErr);
}

}  // namespace
