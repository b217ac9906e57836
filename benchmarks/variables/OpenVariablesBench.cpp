// Variables that programs open by their address, and what travels in network streams.
#define PCRE2_CODE_UNIT_WIDTH 8
#include "variables/StartedVariables.h"
#include "exec/dataspace/DSHeader.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/containers/TDArray.h"
#include "variables/objects/FilePack.h"
#include "variables/objects/OpenRefnums.h"
#include "variables/objects/Search.h"
#include "variables/objects/VariableCallbacks.h"
#include "variables/streams/DataConverters.h"
#include <benchmark/benchmark.h>
#include <cstring>
#include <pcre2.h>
#include <shared_mutex>
#include <unordered_map>

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

// The data space of a program, with an integer and a refnum.
struct Program {
    // Starts the variables first, then enters the void type, the integer and the refnum type in
    // this order and points the data space at the map. Both are members, so the pointer holds as
    // long as the object.
    Program()
    {
        StartVariables();
        for (const TDR& type : {GetVoidTD(), GetiL(), GetVariableRefTD()})
            (void)typeMap.AddEntry(TypeMapEntry(type, 0));
        dataSpace.typeMap = &typeMap;
    }
    static Program& Get()
    {
        // Made at the first call and never deleted, so pointers into it stay valid for the
        // benchmarks. Several threads may come here at once: C++ lets one of them make it while
        // the others wait.
        static auto* const program = new Program;
        return *program;
    }
    DSTM typeMap;
    DSHeader dataSpace{};
};

// The status is dropped and the callers dereference the result at once, so the text has to be an
// address that createURL accepts.
std::unique_ptr<URL> Address(const std::string& text)
{
    JQStatus status;
    return createURL(text, status);
}

}  // namespace

// -- A read by refnum, with its check whether the object is open

static void ReadByRefnum(benchmark::State& state)
{
    static DSHeader* const dataSpace = &Program::Get().dataSpace;
    // Registered once for all threads, so with 4 threads they all look up the same refnum. The
    // line above has to come first, because Program::Get() starts the variables.
    static const uint32_t refnum = gRefnumMap.Add(SmartPtr<IObject>(new TestVariable(*Address("fq.var.file:/level"), fileVariableClassName)));
    int32_t value = 0, timeout = 0, isError = 0;
    uint32_t occurrence = 0;
    for (auto _ : state) {
        (void)SharedVariableDynamicReadCallback(0, kReadVariable, &refnum, dataSpace, 1, 0, 0, &value, nullptr, &occurrence, &timeout, &isError);
        benchmark::DoNotOptimize(value);
    }
}
// Real time is what counts here: with 4 threads it includes the time a thread sleeps while it
// waits for a lock, which CPU time would leave out.
BENCHMARK(ReadByRefnum)->Name("read a variable by its refnum/ours")->Threads(1)->Threads(4)->UseRealTime();

// The yardstick for ReadByRefnum: a shared lock and a lookup among two entries, with no check of
// an object or a type.
static void ReadByRefnum_SharedMutexUnorderedMap(benchmark::State& state)
{
    static std::shared_mutex lock;
    static const std::unordered_map<uint32_t, int32_t> values = {{1, 5}, {2, 6}};
    int32_t value = 0;
    for (auto _ : state) {
        // Taken anew in each round, so that locking and unlocking are part of the time. Readers
        // don't shut each other out, but they all write to the same lock.
        const std::shared_lock hold(lock);
        // Key 2 is in the map, so the result of find can be used without a comparison with end();
        // the value is 6.
        value = values.find(2)->second;
        benchmark::DoNotOptimize(value);
    }
}
BENCHMARK(ReadByRefnum_SharedMutexUnorderedMap)->Name("read a variable by its refnum/peer")->Threads(1)->Threads(4)->UseRealTime();

// -- Addresses

static const std::string kAddress = "fq.var.net://plant/line/flow";

// The object lives until the end of the statement, so making it, writing its text and deleting it
// are all timed.
static void ParseAddress(benchmark::State& state)
{
    for (auto _ : state)
        benchmark::DoNotOptimize(Address(kAddress)->normalizedURLStr(true));
}
BENCHMARK(ParseAddress)->Name("address to object and back/ours");

namespace {
// A compiled pattern with one block for match results. Matches fills the block and Group reads it,
// so Group tells about the latest match, and an object can serve only one thread at a time.
struct Pattern {
    explicit Pattern(const char* text)
    {
        int error;
        PCRE2_SIZE at;
        // The text has to be a valid pattern: error and at are not looked at, and the next line
        // already uses the code.
        code = pcre2_compile(reinterpret_cast<PCRE2_SPTR>(text), PCRE2_ZERO_TERMINATED, 0, &error, &at, nullptr);
        // Sized after the pattern, with a pair of offsets for the whole match and one for each
        // group: 5 pairs for 4 groups.
        match = pcre2_match_data_create_from_pattern(code, nullptr);
    }
    // pcre2_match returns the number of the highest group that took part plus one, so 1 for a
    // match without groups and 5 if group 4 was found. No match gives a negative number.
    bool Matches(const std::string& subject) const { return pcre2_match(code, reinterpret_cast<PCRE2_SPTR>(subject.data()), subject.size(), 0, 0, match, nullptr) > 0; }
    // Needs a successful Matches with the same subject before it, and a group that took part in
    // the match: an unset one has no valid offsets for substr.
    std::string Group(const std::string& subject, int i) const
    {
        const PCRE2_SIZE* const places = pcre2_get_ovector_pointer(match);
        // Group i has its start at 2 * i and its end behind it. For group 1 of kAddress these are
        // 0 and 10, which gives "fq.var.net".
        return subject.substr(places[2 * i], places[2 * i + 1] - places[2 * i]);
    }
    pcre2_code* code;
    pcre2_match_data* match;
};
}  // namespace

static void ParseAddress_Pcre2(benchmark::State& state)
{
    // Compiled before the loop, so only matching and copying are timed. The part with // is
    // optional; kAddress has it and gives "fq.var.net", "plant", "line" and "flow".
    const Pattern pattern("^([^:/]+):(?://([^/:]*))?/([^/]+)/([^/]+)$");
    for (auto _ : state) {
        (void)pattern.Matches(kAddress);
        const std::string parts[] = {pattern.Group(kAddress, 1), pattern.Group(kAddress, 2), pattern.Group(kAddress, 3), pattern.Group(kAddress, 4)};
        benchmark::DoNotOptimize(parts[0] + "://" + parts[1] + "/" + parts[2] + "/" + parts[3]);
    }
}
BENCHMARK(ParseAddress_Pcre2)->Name("address to object and back/peer");

// -- 1,000 doubles to the network

namespace {
class Bytes final : public fq::nwstreams::IElement {
public:
    uint32_t size() const override { return uint32_t(m_bytes.size()); }
    // The comma runs resize first and then returns kNoErr. Growing may move the bytes, so a
    // pointer from bytes() is good only until the next call. Asking for the same size again
    // allocates nothing.
    MgErr setSize(uint32_t size, bool) override { return m_bytes.resize(size), kNoErr; }
    uint8_t* bytes() override { return m_bytes.data(); }
    const uint8_t* bytes() const override { return m_bytes.data(); }

private:
    std::vector<uint8_t> m_bytes;
};
constexpr int32_t kDoubles = 1000;
}  // namespace

static void ConvertDoubles(benchmark::State& state)
{
    (void)Program::Get();
    const TDRArray type(1, GetfD());
    // Starts as null; SetArraySize gives it room for 1,000 elements, and the count at the front of
    // the block is then set by hand.
    UHandle array = nullptr;
    (void)type.SetArraySize(&array, kDoubles);
    *reinterpret_cast<int32_t*>(*array) = kDoubles;
    // Made outside the loop, so only the conversion is timed. The benchmark runs once with 0 and
    // once with 1 for the order of the bytes.
    const auto converter = MakeRawConverter(type, state.range(0));
    Bytes element;
    for (auto _ : state) {
        (void)converter->convertToNetwork(&array, element);
        benchmark::DoNotOptimize(element.bytes());
    }
}
BENCHMARK(ConvertDoubles)->Name("1,000 doubles to the network/ours")->ArgName("reversed")->Arg(0)->Arg(1);

static void ConvertDoubles_MemcpyOrBswap(benchmark::State& state)
{
    std::vector<uint64_t> from(kDoubles), to(kDoubles);
    for (auto _ : state) {
        // Makes the compiler assume that the source may have changed, so it can't do the copy once
        // and leave it out of later rounds.
        benchmark::DoNotOptimize(from.data());
        // 1 turns each double around, so the bytes 01 02 03 04 05 06 07 08 become 08 07 06 05 04
        // 03 02 01; 0 copies 8,000 bytes as they are.
        if (state.range(0))
            for (int32_t i = 0; i < kDoubles; i++)
                to[i] = __builtin_bswap64(from[i]);
        else
            std::memcpy(to.data(), from.data(), kDoubles * 8);
        benchmark::DoNotOptimize(to.data());
        // Forces the writes to memory to take place; otherwise they could be dropped, as nobody
        // reads the target.
        benchmark::ClobberMemory();
    }
}
BENCHMARK(ConvertDoubles_MemcpyOrBswap)->Name("1,000 doubles to the network/peer")->ArgName("reversed")->Arg(0)->Arg(1);

// -- A search in 10,000 descendants

static constexpr int32_t kDescendants = 10000;
static std::string DescendantAddress(int32_t i) { return "fq.var.file://localhost/plant/line" + std::to_string(i); }

static void SearchByPattern(benchmark::State& state)
{
    // The folder and its 10,000 variables are built once, before the timed loop. Program::Get()
    // comes first because it starts the variables.
    static const uint32_t refnum = [] {
        (void)Program::Get();
        auto* const folder = new TestFolder(*Address("fq.var.file://localhost/plant"));
        for (int32_t i = 0; i < kDescendants; i++)
            folder->items.push_back(SmartPtr<IObject>(new TestVariable(*Address(DescendantAddress(i)), fileVariableClassName)));
        return gRefnumMap.Add(SmartPtr<IObject>(folder));
    }();
    // The names end with line9999, so line99999 can't be found and no search can stop early at a
    // hit.
    const LStrHandle pattern = NewLStrFromStdString("^/line99999$");  // none: only the search counts
    UHandle refnums = nullptr;
    for (auto _ : state)
        (void)SharedVariableDynamicSearchCallback(&refnum, nullptr, &Program::Get().typeMap, 0, pattern, 0, nullptr, &refnums);
}
BENCHMARK(SearchByPattern)->Name("search in 10,000 descendants/ours")->Unit(benchmark::kMillisecond);

static void SearchByPattern_Pcre2(benchmark::State& state)
{
    std::vector<std::string> addresses;
    // Cuts off the 29 characters up to "/line", which all addresses share, so that "/line7" is
    // left and the ^ of the pattern can fit.
    for (int32_t i = 0; i < kDescendants; i++)
        addresses.push_back(DescendantAddress(i).substr(DescendantAddress(0).find("/line")));
    const Pattern pattern("^/line99999$");
    for (auto _ : state)
        for (const std::string& address : addresses)
            benchmark::DoNotOptimize(pattern.Matches(address));
}
BENCHMARK(SearchByPattern_Pcre2)->Name("search in 10,000 descendants/peer")->Unit(benchmark::kMillisecond);
