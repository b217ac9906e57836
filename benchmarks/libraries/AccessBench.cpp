// Whether a unit may use one that lies three libraries deep, beside a compare of the two names part by part.
#include "libraries/LibraryTesting.h"
#include "support/Kept.h"
#include <benchmark/benchmark.h>

namespace {

// The surroundings of the libraries' tests.
class Surroundings final : public LibraryTest {
public:
    // Each of the three libraries also lists other units.
    explicit Surroundings(int64_t others)
    {
        // With others = 100 this holds entries for other0.kq to other99.kq, and the same text goes
        // into all three files.
        std::string more;
        for (int64_t i = 0; i < others; i++)
            more += LibraryTest::Unit("other" + std::to_string(i) + ".kq");
        // The owner is given by its full name from the outermost library inwards, but the path
        // leads only to the file of the nearest one.
        const auto inside = [](const std::string& owner, const std::string& file) {
            return Property("FQ.Lib.ContainingLib", owner) + Property("FQ.Lib.ContainingLibPath", "../" + file);
        };
        // Every nesting is stated on both sides: A lists B and B names A as its container, and
        // likewise for B and C. Only C lists the callee.
        Put("/c/A.jqlib", File(more + Item("B.jqlib", "Library", "", "../B.jqlib")));
        Put("/c/B.jqlib", File(inside("A.jqlib", "A.jqlib") + more + Item("C.jqlib", "Library", "", "../C.jqlib")));
        Put("/c/C.jqlib", File(inside("A.jqlib:B.jqlib", "B.jqlib") + more + LibraryTest::Unit("callee.kq")));
        (void)Load("A.jqlib:B.jqlib:C.jqlib", "/c/C.jqlib");
        callee = LinkedUnits::Unit("A.jqlib:B.jqlib:C.jqlib:callee.kq");
        (void)LinkBlock().Begin(KQToLibRef::kType).Name("A.jqlib:B.jqlib:C.jqlib").Read(callee->m_linkObj, m_load.Get());
        // The caller's name has no library part, so it asks from outside all three libraries.
        caller = LinkedUnits::Unit("caller.kq");
    }
    Gexon *callee = nullptr, *caller = nullptr;

private:
    // Google Test leaves this method pure virtual. An empty body lets the fixture be created
    // outside a test.
    void TestBody() override {}
};

// The root is declared first, so it is there before the surroundings write their files and goes
// only after them.
struct Disk {
    explicit Disk(int64_t others) : around(others) {}
    const TempRoot root;
    const Surroundings around;
};

void Ours(benchmark::State& state)
{
    const Surroundings& around = Kept<Disk>(state.range(0)).around;
    IJQLibrary& libraries = Component<IJQLibrary>::Get();
    // Checked before timing: a callee without its library, or a nonzero answer, would mean that
    // the loop measures something other than a permitted access.
    if (!around.callee->m_library || libraries.CheckKQAccessScope(around.caller, around.callee) != 0)
        return state.SkipWithError("the unit may not be used");
    for (auto _ : state)
        benchmark::DoNotOptimize(libraries.CheckKQAccessScope(around.caller, around.callee));
}
BENCHMARK(Ours)->Name("access three libraries deep/ours")->Arg(0)->Arg(100)->Arg(1000);

void Peer(benchmark::State& state)
{
    // The names agree in their three library parts and differ only in the last, so the compare has
    // to reach the fourth part.
    const QualifiedName one = NameOf("A.jqlib:B.jqlib:C.jqlib:callee.kq"), other = NameOf("A.jqlib:B.jqlib:C.jqlib:caller.kq");
    for (auto _ : state)
        benchmark::DoNotOptimize(one.Compare(other));
}
// The peer does not read its argument; the three runs only give each run of ours a partner.
BENCHMARK(Peer)->Name("access three libraries deep/peer")->Arg(0)->Arg(100)->Arg(1000);

}  // namespace
