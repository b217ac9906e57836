// The saved calls of a unit, read and made references, beside the same fields in protobuf's wire format, read and entered in a
// table of callees, which know who calls them.
#include "links/items/LinkBlock.h"
#include <benchmark/benchmark.h>
#include <deque>
#include <unordered_map>
#include <utility>

namespace {

constexpr int32_t kRecords = 1000;

std::string NameOfCallee(int32_t i) { return "Callee " + std::to_string(i) + ".kq"; }

// The surroundings of the linker's tests.
class Surroundings final : public LinkBlocks {
public:
    // In a context, as all real units are.
    LinkObj* NewUnit()
    {
        const LinkIdentity identity = Ident("Unit", "/c/Unit", m_context);
        MgErr err = kNoErr;
        return CreateKQLinkObj(&err, nullptr, CreateKQOfKind(kStandardKQ, identity, nullptr), kKQLinkObjType, identity, false);
    }

private:
    void TestBody() override {}

    TestContext m_context;
};

void Ours(benchmark::State& state)
{
    Surroundings around;
    LinkBlock writer;
    // Record 7 names "Callee 7.kq" at "/c/units/Callee 7.kq"; the peer writes the same two texts.
    for (int32_t i = 0; i < kRecords; i++)
        writer.Begin(kCallRef).TypedName(NameOfCallee(i), "/c/units/" + NameOfCallee(i)).Zeros(1);
    const AutoDSHandle<UHandle> block(writer.Finish());
    for (auto _ : state) {
        state.PauseTiming();
        // Reading adds references to the unit, so each round needs a new one for the count to be
        // exactly 1,000. Making and removing it is not timed.
        LinkObj* const unit = around.NewUnit();
        state.ResumeTiming();
        if (LinkBlock::Read(block, kNewestFile, unit) || unit->GetRefs().Count() != kRecords)
            return state.SkipWithError("the block could not be read");
        state.PauseTiming();
        (void)unit->RemoveNoRecurse();
        state.ResumeTiming();
    }
}
BENCHMARK(Ours)->Name("read 1,000 calls/ours");

// -- The peer

struct Call {
    std::string name, path;
    uint64_t numbers[8] = {};
    Call* next = nullptr;  // of the same callee
};

// Each text is there once.
struct Program {
    std::deque<Call> calls;
    std::unordered_map<std::string_view, Call*> callees;  // by their paths: the last one who calls
};

void WriteVarint(std::string& to, uint64_t value)
{
    // Seven bits go out at a time, the lowest first, with the top bit set while more follow. 300
    // becomes the bytes 172 and 2.
    for (; value > 127; value >>= 7)
        to += char(value | 128);
    to += char(value);
}

void WriteText(std::string& to, int32_t field, const std::string& text)
{
    // The low three bits give the kind, 2 for bytes with a length before them. Field 1 gets the
    // tag 10 and field 2 the tag 18.
    WriteVarint(to, field << 3 | 2);
    WriteVarint(to, text.size());
    to += text;
}

uint64_t ReadVarint(const char*& at)
{
    uint64_t value = 0;
    // Ends at the first byte below 128 and leaves at just behind it. It knows no end of the
    // buffer, so it needs complete numbers such as WriteVarint makes.
    for (int shift = 0;; shift += 7) {
        const uint8_t byte = *at++;
        value |= uint64_t(byte & 127) << shift;
        if (byte < 128)
            return value;
    }
}

void ReadCall(const char* at, const char* end, Call& call)
{
    while (at < end) {
        // The tag is read before the value, as declarators are evaluated in order. For a text the
        // value is its length, and the bytes follow.
        const uint64_t tag = ReadVarint(at), value = ReadVarint(at);
        if ((tag & 7) == 2) {
            (tag >> 3 == 1 ? call.name : call.path).assign(at, value);
            at += value;
        } else {
            // The mask keeps the index below 8: fields 3 to 7 go to their own places, 8 and 9 to 0
            // and 1.
            call.numbers[tag >> 3 & 7] = value;
        }
    }
}

void Peer(benchmark::State& state)
{
    std::string block;
    for (int32_t i = 0; i < kRecords; i++) {
        std::string call;
        WriteText(call, 1, NameOfCallee(i));
        WriteText(call, 2, "/c/units/" + NameOfCallee(i));
        for (int32_t field = 3; field < 10; field++) {
            WriteVarint(call, field << 3);
            WriteVarint(call, field);
        }
        // The whole call becomes a text of field 1, so the reader can skip the tag and take the
        // size.
        WriteText(block, 1, call);
    }
    for (auto _ : state) {
        Program program;
        for (const char *at = block.data(), *const end = at + block.size(); at < end;) {
            ReadVarint(at);
            const uint64_t size = ReadVarint(at);
            Call& call = program.calls.emplace_back();
            ReadCall(at, at + size, call);
            // The new call becomes the head of its callee's list and the former head its next. A
            // path seen for the first time starts from null, which ends the list.
            call.next = std::exchange(program.callees[call.path], &call);
            at += size;
        }
        benchmark::DoNotOptimize(program.callees.size());
        state.PauseTiming();
        // Freeing the program is left out of the time, like the removal of the unit in Ours.
        program = {};
        state.ResumeTiming();
    }
}
BENCHMARK(Peer)->Name("read 1,000 calls/peer");

}  // namespace
