/*
 * Builds a chain of three calling units by hand and checks what the engine reports about it. Each
 * data space links through its entry to the clump that called it, and the walk goes up these links
 * from the running unit. Names and probe answers come from two small components that the fixture
 * provides and withdraws again. The running element decides which data space may ask.
 */
#include "exec/calls/Callers.h"
#include "components/IProbeRuntime.h"
#include "core/memory/MemoryManager.h"
#include "exec/interfaces/IExecKQ.h"
#include "support/ClumpSpace.h"
#include "support/RunningExec.h"
#include "support/Texts.h"
#include <vector>

namespace {

// In these tests, the pointer to a unit is its name.
struct Units : IExecKQ {
    std::string QualifiedName(const Gexon* unit) override { return reinterpret_cast<const char*>(unit); }
};

struct Probes : IProbeRuntime {
    // A name that begins with a question mark makes its unit a probe, so a test chooses this by
    // the name alone.
    int32_t IsSmartProbe(const Gexon* unit) override { return *reinterpret_cast<const char*>(unit) == '?'; }
    int32_t GetProbedSignal(const Gexon*) override { return 7; }
};

struct Space : ClumpSpace<int, 1> {
    // The call table hangs on the clump, because the callee finds the place of the call through
    // its caller's clump.
    explicit Space(const char* name)
    {
        header.unit = reinterpret_cast<Gexon*>(const_cast<char*>(name));
        clumps[0].paramTable = &call;
        header.goElement.dataSpace = &header;
    }
    KQParamTable call{};
};

class Callers : public testing::Test {
protected:
    Callers()
    {
        Component<IExecKQ>::Provide(&m_units);
        Component<IProbeRuntime>::Provide(&m_probes);
        m_callee.header.entry.caller = &m_middle.clumps[0];
        m_middle.header.entry.caller = &m_top.clumps[0];
        // The top unit was started by its own go element. That link ends the walk, so the top is
        // not listed twice.
        m_top.header.entry.caller = &m_top.header.goElement;
        GetCurrentECTX()->running = &m_callee.clumps[0];
    }
    ~Callers() override
    {
        // The context outlives the data spaces, which are destroyed before m_exec, so it must not
        // keep a pointer to a clump of theirs.
        GetCurrentECTX()->running = nullptr;
        Component<IExecKQ>::Provide(nullptr);
        Component<IProbeRuntime>::Provide(nullptr);
        if (m_names) {
            // The array holds handles of its own, so the names are disposed of before the array
            // that leads to them.
            for (int32_t i = 0; i < (*m_names)->count; i++)
                DSDisposeHandle((*m_names)->elements[i]);
            DSDisposeHandle(m_names);
        }
    }

    std::vector<std::string> Chain()
    {
        int32_t count, size;
        // The same handle is passed again on later calls, so a shorter chain must also shrink the
        // count in the array.
        EXPECT_EQ(GetCallChain(&m_callee.header, reinterpret_cast<UHandle*>(&m_names), &count, &size), kNoErr);
        EXPECT_EQ((*m_names)->count, count);
        std::vector<std::string> names;
        for (int32_t i = 0; i < count; i++) {
            const LStrHandle name = (*m_names)->elements[i];
            // The strings carry a length and are copied by it. The reported size is the sum of
            // these lengths: 8 + 13 + 7 = 28 for the full chain, which the loop counts down to 0.
            names.emplace_back(reinterpret_cast<char*>((*name)->str), (*name)->cnt);
            size -= (*name)->cnt;
        }
        EXPECT_EQ(size, 0);
        return names;
    }

    RunningExec m_exec;
    Units m_units;
    Probes m_probes;
    Space m_callee{"Scale.kq"}, m_middle{"Plant:Loop.kq"}, m_top{"Main.kq"};
    LStrArrayHandle m_names = nullptr;
};

}  // namespace

TEST_F(Callers, AreNamedFromTheRunningUnitUp)
{
    EXPECT_EQ(Chain(), (std::vector<std::string>{"Scale.kq", "Plant:Loop.kq", "Main.kq"}));
    m_callee.header.entry.caller = nullptr;
    EXPECT_EQ(Chain(), (std::vector<std::string>{"Scale.kq"}));
}

TEST_F(Callers, OfAProbeAreThoseOfTheWireItShows)
{
    Space probe("?Show.kq");
    m_callee.header.entry.caller = &probe.clumps[0];
    EXPECT_EQ(Chain(), (std::vector<std::string>{"Scale.kq", "?Show.kq"}));
    // Without a probed element the walk stops at the probe. With one, a line for the signal
    // follows and the walk goes on in the unit that holds the wire, which makes four names.
    probe.header.probedElement = &m_top.clumps[0];
    EXPECT_EQ(Chain(), (std::vector<std::string>{"Scale.kq", "?Show.kq", "*** PROBE of signal #7", "Main.kq"}));
}

TEST_F(Callers, AreAnsweredToTheRunningDataSpaceOnly)
{
    // Starting from 5 shows that a refused question still clears the count, while no array is
    // made.
    int32_t count = 5;
    EXPECT_EQ(GetCallChain(&m_middle.header, reinterpret_cast<UHandle*>(&m_names), &count, nullptr), kArgErr);
    EXPECT_EQ(count, 0);
    EXPECT_EQ(m_names, nullptr);
}

TEST_F(Callers, SayWhereTheCallWasMade)
{
    m_middle.call.callerNode = 12;
    Gexon* unit;
    int32_t node;
    EXPECT_TRUE(GetCallerNIdx(&m_callee.header, &unit, &node));
    EXPECT_EQ(unit, m_middle.header.unit);
    EXPECT_EQ(node, 12);
    // The top unit's caller is its own go element, which is no call from a diagram, so the answer
    // is false and the unit is cleared.
    EXPECT_FALSE(GetCallerNIdx(&m_top.header, &unit, &node));
    EXPECT_EQ(unit, nullptr);

    EXPECT_FALSE(IsTopCallerProxyKQ(&m_callee.header));
    // The question is put to the callee but answered from the top of its chain, two links up.
    m_top.header.unitType = 8;
    EXPECT_TRUE(IsTopCallerProxyKQ(&m_callee.header));
}
