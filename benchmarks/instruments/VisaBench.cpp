// Reading from an instrument that answers at once, beside the same calls of the library made directly; and its registers.
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaWindow.h"
#include "support/TempRoot.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <benchmark/benchmark.h>
#include <mutex>

namespace {

struct Instrument {
    explicit Instrument(std::string_view name = "ASRL1::INSTR")
    {
        // The calls build on each other and stop at the first failure: the refnum needs the type
        // entry, and the session needs the refnum.
        if (VisaMgrInit() || types.AddEntry(TypeMapEntry(TDRVisaRefnum("Instr"), 0)) ||
            RefObjFindOrCreate(*LText(name).h, &refnum, types.GetTME(0).GetTD(), kTakesLock, nullptr, nullptr) || VisaNeedRM() ||
            VGetSession(refnum, types.GetTME(0).GetTD(), &session))
            abort();
    }
    ~Instrument() { VisaMgrUninit(); }

    // What the next reads get.
    void Keep(uint32_t length) { Send("KEEP " + std::string(length, 'x')); }
    void Ask() { Send("KEEP?"); }
    // Writes straight through the library's table on the raw session, so preparing an answer does
    // not pass through the functions being timed.
    void Send(const std::string& message)
    {
        uint32_t count = 0;
        if (gVisaLib.viWrite(session, reinterpret_cast<const uint8_t*>(message.data()), uint32_t(message.size()), &count))
            abort();
    }

    const TempRoot root;
    const StartedClasses classes;
    const StandIn standIn;
    DSTM types;
    RefObject* refnum = nullptr;
    uint32_t session = 0;
};

// 0x10000 is 65,536 bytes, the 64 KB in the names of the benchmarks.
constexpr uint32_t kLong = 0x10000, kShort = 100;

void ReadLong(benchmark::State& state)
{
    Instrument instrument;
    instrument.Keep(kLong);
    LText answer;
    // No mode is set here, unlike in ReadBesides: one call has to return with the whole answer.
    VisaIOState io{};
    for (auto _ : state) {
        state.PauseTiming();
        instrument.Ask();
        state.ResumeTiming();
        uint32_t count = 0;
        // A short answer ends the program, since it would make the time per 64 KB meaningless.
        if (VisaRead(instrument.refnum, &answer.h, kLong, &count, &io, &instrument.types, 0) || count != kLong)
            abort();
    }
}
BENCHMARK(ReadLong)->Name("read 64 KB, waiting/ours");

void PeerReadsLong(benchmark::State& state)
{
    Instrument instrument;
    instrument.Keep(kLong);
    std::vector<uint8_t> answer(kLong);
    for (auto _ : state) {
        state.PauseTiming();
        instrument.Ask();
        state.ResumeTiming();
        uint32_t count = 0;
        if (gVisaLib.viRead(instrument.session, answer.data(), kLong, &count) || count != kLong)
            abort();
    }
}
BENCHMARK(PeerReadsLong)->Name("read 64 KB, waiting/peer");

void ReadBesides(benchmark::State& state)
{
    Instrument instrument;
    instrument.Keep(kShort);
    LText answer;
    VisaIOState io{};
    for (auto _ : state)
        for (int i = 0; i < 1000; i++) {
            // The question is part of the measured time here and in the peer, so both carry the
            // same extra cost.
            instrument.Ask();
            uint32_t count = 0;
            // The first call starts the read and all later ones poll it. Setting pending to 1 by
            // hand lets the loop begin; it ends when VisaRead leaves 0 there.
            for (io.mode = kVisaIOStarts, io.pending = 1; io.pending; io.mode = kVisaIOPolls)
                if (VisaRead(instrument.refnum, &answer.h, kShort, &count, &io, &instrument.types, 0))
                    abort();
            if (count != kShort)
                abort();
        }
}
BENCHMARK(ReadBesides)->Name("read 1,000 times 100 bytes, without waiting/ours")->Unit(benchmark::kMillisecond);

void PeerReadsBesides(benchmark::State& state)
{
    Instrument instrument;
    instrument.Keep(kShort);
    const VisaCalls& visa = gVisaLib;
    // Queueing of completion events has to be on before the first viReadAsync, or the wait below
    // would find no event.
    if (visa.viEnableEvent(instrument.session, kVisaIOCompletion, kVisaQueue, 0))
        abort();
    // The library writes here after viReadAsync has returned, so the buffer has to outlive the
    // read.
    uint8_t answer[kShort];
    for (auto _ : state)
        for (int i = 0; i < 1000; i++) {
            instrument.Ask();
            // viReadAsync returns before the transfer is over, so the count comes from the event's
            // attributes. Each event is then closed, which gives its resources back.
            uint32_t job = 0, type = 0, event = 0, status = 0, count = 0;
            if (visa.viReadAsync(instrument.session, answer, kShort, &job))
                abort();
            // With a timeout of 0 the call returns at once, and its nonzero status keeps the loop
            // spinning until the completion is queued. This matches the polling in ReadBesides.
            while (visa.viWaitOnEvent(instrument.session, kVisaIOCompletion, 0, &type, &event)) {
            }
            (void)visa.viGetAttribute(event, kVisaJob, &job);
            (void)visa.viGetAttribute(event, kVisaJobStatus, &status);
            (void)visa.viGetAttribute(event, kVisaJobCount, &count);
            (void)visa.viClose(event);
            if (count != kShort)
                abort();
        }
}
BENCHMARK(PeerReadsBesides)->Name("read 1,000 times 100 bytes, without waiting/peer")->Unit(benchmark::kMillisecond);

void PeeksDirectly(benchmark::State& state)
{
    const Instrument instrument("VXI0::1::INSTR");
    // The window is mapped once, before the loop, so only the peeks are timed.
    if (VisaMapAddress(instrument.refnum, 1, 0, 256, 0, 0, &instrument.types, 0))
        abort();
    uint32_t value = 0;
    for (auto _ : state)
        benchmark::DoNotOptimize(VisaPeekXX(instrument.refnum, 8, &value, kTCUInt32));
}
BENCHMARK(PeeksDirectly)->Name("peek in a direct window/ours");

void PeerPeeks(benchmark::State& state)
{
    // Volatile forces a real load in each round; the compiler could otherwise put in the constant
    // zero.
    const volatile uint32_t registers[4] = {};
    std::recursive_mutex mutex;
    for (auto _ : state) {
        const std::lock_guard hold(mutex);
        // Element 2 of 32-bit registers lies at byte 8, the offset that PeeksDirectly passes.
        benchmark::DoNotOptimize(uint32_t(registers[2]));
    }
}
BENCHMARK(PeerPeeks)->Name("peek in a direct window/peer");

}  // namespace
