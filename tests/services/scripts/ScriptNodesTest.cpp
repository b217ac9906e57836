/*
 * Runs script nodes against a small script server from the module halves.out, and checks their
 * results, errors and variables. A node needs a server in its table and then an instance from
 * ScriptNodeInitServer before it can run, and ScriptNodeCleanup gives the instance back. The first
 * test walks through these states by hand. The second drives six nodes through them at random and
 * compares each run with a model, which works out the expected error and data from the node's own
 * fields.
 */
#include "services/scripts/ScriptNodes.h"
#include "core/Guarded.h"
#include "exec/dataspace/DSHeader.h"
#include "external/Installed.h"
#include "services/errors/ErrorClusters.h"
#include "services/scripts/ScriptServer.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "units/graph/UnitsWithData.h"

namespace {

class ScriptNodes : public UnitsWithData {
protected:
    // A data space with one node. The node's script computes y from x.
    struct Space {
        // Has to stay the first field: the node gets only the header's address, and finds script
        // and names by offsets that are counted from the start of Space. The variables likewise
        // lie directly behind their table.
        DSHeader header{};
        ScriptNodeTable table{MakeQuadChar("SRTB"), nullptr, nullptr, int32_t(offsetof(Space, script)), 2};
        ScriptVariable variables[2]{};
        char script[4] = "1", x[2] = "x", y[2] = "y";
    };

    ScriptNodes()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        InstallModule("halves.out", "/c/fq-rt/system/script");
        InstallModule("halves.out", "/c/fq-rt/system/resource/script");
        uint32_t type = 0;
        EXPECT_EQ(m_map.AddEntry(TypeMapEntry(GetfD(), 0), &type), kNoErr);
        m_space.header.typeMap = &m_map;
        // The last field marks an output. y comes first in the list although it is computed from
        // x, so the inputs have to be passed on before any output is fetched, whatever their
        // order.
        m_space.variables[0] = {int32_t(offsetof(Space, y)), int32_t(type), &m_y, 1};
        m_space.variables[1] = {int32_t(offsetof(Space, x)), int32_t(type), &m_x, 0};
    }
    ~ScriptNodes() override { DSDisposeHandle(m_error.source); }

    MgErr Run(const char* script = "1")
    {
        strcpy(m_space.script, script);
        return ScriptNodeExec(&m_space.header, &m_space.table, &m_error, 0);
    }

    DSTM m_map;
    Space m_space;
    double m_x = 12, m_y = 0;
    ErrorIOClust m_error{};
};

TEST_F(ScriptNodes, PassTheirVariablesThroughTheServer)
{
    EXPECT_EQ(Run(), kNoScriptServerErr);
    EXPECT_EQ(GetScriptServers()->LoadScriptDLLObj(Ident("nothing.out"), nullptr), kNotFoundErr);
    // Loading a server that is already there succeeds, and a single removal at the end of the test
    // is enough.
    for (int i = 0; i < 2; i++)
        ASSERT_EQ(GetScriptServers()->LoadScriptDLLObj(Ident("halves.out"), nullptr), kNoErr) << testing::PrintToString(m_lines.Take());
    m_space.table.server = static_cast<ScriptDLLObj*>(LinkObjFindByName(Ident("halves.out"), ScriptDLLObj::kType));
    ASSERT_TRUE(m_space.table.server);
    EXPECT_EQ(Run(), kNoScriptInstanceErr);
    ScriptNodeInitServer(&m_space.table);
    // The digit says how often x is halved: "2" makes 3 out of 12.
    EXPECT_EQ(Run("2"), kNoErr);
    EXPECT_EQ(m_y, 3);

    const struct { const char* script; MgErr err; const char* text; } cases[] = {
        {"a", kBadScriptErr, ""}, {"8", kScriptRunErr, "Server:\"too much\""}, {"9", kScriptRunSomewhereErr, "Server:\"too much\""}};
    for (const auto& c : cases) {
        EXPECT_EQ(Run(c.script), c.err) << c.script;
        EXPECT_EQ(m_error.code, c.err);
        EXPECT_NE(StdStringFromLStr(m_error.source).find(c.text), std::string::npos) << StdStringFromLStr(m_error.source);
        EXPECT_EQ(m_y, 3) << "outputs set before the error must be kept";
    }
    // The server knows no variable z. As an input it stops the node before the script runs, as an
    // output only afterwards.
    m_space.x[0] = 'z';
    EXPECT_EQ(Run(), kScriptInputErr);
    m_space.x[0] = 'x', m_space.y[0] = 'z';
    EXPECT_EQ(Run(), kScriptOutputErr);
    ScriptNodeCleanup(&m_space.table);
    // A second clean-up finds no instance, and has to do nothing.
    ScriptNodeCleanup(&m_space.table);
    EXPECT_EQ(Run(), kNoScriptInstanceErr);
    m_space.table.tag = 0;
    EXPECT_NE(Run(), kNoErr);
    EXPECT_EQ(m_space.table.server->RemoveNoRecurse(), kNoErr);
}

// -- Sequences of runs of several nodes

// A node of a program, and the state that its user expects.
struct Node {
    // Has the same layout as Space, with room for three variables that each have their own name.
    struct {
        DSHeader header{};
        ScriptNodeTable table{MakeQuadChar("SRTB"), nullptr, nullptr, int32_t(offsetof(decltype(space), script)), 0};
        ScriptVariable variables[3]{};
        char script[2] = "1", names[3][2]{};
    } space;
    // number mirrors what the server's instance remembers between runs. A run without an input
    // goes on from there.
    double data[3]{}, number = 0;
    ErrorIOClust error{};
    bool hasInstance = false;
};

class ScriptSequence : public ScriptNodes {
protected:
    ScriptSequence()
    {
        EXPECT_EQ(GetScriptServers()->LoadScriptDLLObj(Ident("halves.out"), nullptr), kNoErr);
        m_server = static_cast<ScriptDLLObj*>(LinkObjFindByName(Ident("halves.out"), ScriptDLLObj::kType));
        // The floating-point type was added first and has number 0, so this one gets 1. Run relies
        // on that when it uses !hasType as a type number.
        EXPECT_EQ(m_map.AddEntry(TypeMapEntry(GetiL(), 0)), kNoErr);
        PathRef file = ScriptServerFolder();
        file.Append("halves.out");
        // Opens the server's own module once more, so that Of can read the counters it keeps.
        EXPECT_EQ(LoadExternalLib(&file, &m_library), kNoErr);
    }
    ~ScriptSequence() override
    {
        UnloadExternalLib(m_library);
        EXPECT_EQ(m_server->RemoveNoRecurse(), kNoErr);
    }

    void Run(Sequence& sequence)
    {
        Node nodes[6];
        for (Node& node : nodes) {
            node.space.header.typeMap = &m_map;
            // Some nodes never get a server, so beginning and running without one are covered too.
            node.space.table.server = sequence.OneIn(10) ? nullptr : m_server;
        }
        for (int step = 0; step < 200 && !HasFailure(); step++) {
            Node& node = sequence.OneOf(nodes);
            sequence.Note("node " + std::to_string(&node - nodes));
            // Also picks nodes without an instance, for which the clean-up must change nothing.
            if (sequence.OneIn(8))
                End(node);
            else if (!node.hasInstance && sequence.OneIn(2))
                Begin(node, sequence);
            else
                Run(node, sequence);
        }
        for (Node& node : nodes) {
            End(node);
            DSDisposeHandle(node.error.source);
        }
        // Each instance that was handed out must have been given back.
        EXPECT_EQ(InUse(), 0);
    }

private:
    int32_t Of(const char* variable) { return *static_cast<int32_t*>(FindExternalFunc(variable, m_library)); }
    int32_t InUse() { return Of("gInUse"); }

    void Begin(Node& node, Sequence& sequence)
    {
        sequence.Note(" begins");
        const int32_t before = InUse();
        Guarded<&ScriptNodeInitServer>(&node.space.table);
        // The server gives out four instances at most. With six nodes, some begin while all are
        // taken and must be left without one.
        node.hasInstance = node.space.table.server && before < 4;
        node.number = 0;
        EXPECT_EQ(InUse(), before + node.hasInstance);
        EXPECT_EQ(node.space.table.instance != nullptr, node.hasInstance);
    }
    void End(Node& node)
    {
        const int32_t before = InUse();
        Guarded<&ScriptNodeCleanup>(&node.space.table);
        // The exchange yields 1 only for a node that had an instance, and clears the flag so that
        // a second end expects no change.
        EXPECT_EQ(InUse(), before - std::exchange(node.hasInstance, false));
    }

    // Returns the expected result of the run, and updates the expected state.
    static MgErr Expected(Node& node)
    {
        ScriptNodeTable& table = node.space.table;
        if (!node.hasInstance)
            return table.server ? kNoScriptInstanceErr : kNoScriptServerErr;
        // A variable is good if it has the name for its direction and type number 0. Only the
        // lowest bit of isOutput gives the direction.
        const auto isGood = [&](int32_t i) { return node.space.names[i][0] == (table.Variables()[i].isOutput & 1 ? 'y' : 'x') && table.Variables()[i].type == 0; };
        // Inputs come before the script, so a bad input hides a bad script. Each good one replaces
        // the number, so the last one counts, and those before a bad one have already taken
        // effect.
        for (int32_t i = 0; i < table.count; i++)
            if (!(table.Variables()[i].isOutput & 1)) {
                if (!isGood(i))
                    return kScriptInputErr;
                node.number = node.data[i];
            }
        const char script = node.space.script[0];
        // Has to be checked before the comparison below, since the letter is greater than '8' as
        // well.
        if (script == 'a')
            return kBadScriptErr;
        if (script >= '8')
            return script == '8' ? kScriptRunErr : kScriptRunSomewhereErr;
        // Script '3' multiplies by 2 to the power of -3, so 40 becomes 5. The result stays in the
        // instance.
        node.number = std::ldexp(node.number, '0' - script);
        for (int32_t i = 0; i < table.count; i++)
            if (table.Variables()[i].isOutput & 1) {
                // Outputs that come before a bad one have been written by now, while the later
                // ones keep their old data.
                if (!isGood(i))
                    return kScriptOutputErr;
                node.data[i] = node.number;
            }
        return kNoErr;
    }
    void Run(Node& node, Sequence& sequence)
    {
        ScriptNodeTable& table = node.space.table;
        node.space.script[0] = "01234567789a"[sequence.Below(12)];
        table.count = int32_t(sequence.Below(4));
        std::string text = std::string(" runs ") + node.space.script;
        for (int32_t i = 0; i < table.count; i++) {
            const bool isOutput = sequence.OneIn(2), isNamed = !sequence.OneIn(10), hasType = !sequence.OneIn(10);
            node.data[i] = int32_t(sequence.Below(1000));
            node.space.names[i][0] = !isNamed ? 'z' : isOutput ? 'y' : 'x';
            // The offset is counted from the start of the node's space. The type is 0 or 1, and a
            // random second bit in the last field must make no difference.
            table.Variables()[i] = {int32_t(reinterpret_cast<char*>(node.space.names[i]) - reinterpret_cast<char*>(&node.space)), !hasType, &node.data[i],
                                    isOutput | 2u * sequence.Below(2)};
            text += std::string(" ") + node.space.names[i] + "=" + std::to_string(node.data[i]) + (hasType ? "" : " (a whole number)");
        }
        sequence.Note(text);
        const double number = node.number, data[3] = {node.data[0], node.data[1], node.data[2]};
        const bool hasCluster = !sequence.OneIn(5);
        const auto run = [&] {
            // Known values, so the checks can tell an untouched cluster from a written one: after
            // a run without an error the code must still be 5.
            node.error.status = 0;
            node.error.code = 5;
            return Guarded<&ScriptNodeExec, kErrorCode>(&node.space.header, &table, hasCluster ? &node.error : nullptr, 0);
        };
        const ScriptVariable& first = table.Variables()[0];
        // Repeated runs can be compared only if each starts from the same number. With script '1'
        // and no input, each run would halve the number of the one before.
        const bool setsNumber = table.count && !(first.isOutput & 1) && !first.type && node.space.names[0][0] == 'x';  // or each run changes it
        if (setsNumber && sequence.OneIn(4)) {
            sequence.Note(" and each allocation fails once");
            // This may itself be an error, such as that of a bad script, so the rounds are
            // compared with it and not with kNoErr.
            const MgErr withMemory = run();
            ForEachFailingAllocation([&] {
                // An earlier round may have written outputs, so each one starts from the original
                // data.
                std::ranges::copy(data, node.data);
                const MgErr err = run();
                // What a run begins in the server it must also end, even when memory runs out in
                // the middle.
                EXPECT_EQ(Of("gBegun"), 0);
                EXPECT_EQ(node.error.status, hasCluster && err);
                return err == withMemory;
            });
            std::ranges::copy(data, node.data);
        }
        node.number = number;
        const MgErr err = run();
        double seen[3];
        // Expected reads its inputs from node.data and writes its outputs there. So the real
        // results are put aside and the original data restored before it is called.
        std::ranges::copy(node.data, seen);
        std::ranges::copy(data, node.data);
        EXPECT_EQ(err, Expected(node));
        EXPECT_TRUE(std::ranges::equal(seen, node.data)) << testing::PrintToString(seen) << " for " << testing::PrintToString(node.data);
        EXPECT_EQ(node.error.status, hasCluster && err);
        // Without a cluster, or without an error, the 5 from before the run must still be there.
        EXPECT_EQ(node.error.code, hasCluster && err ? err : 5);
        EXPECT_EQ(Of("gBegun"), 0);
    }

    ScriptDLLObj* m_server = nullptr;
    ExtLib_t* m_library = nullptr;
};

TEST_F(ScriptSequence, RunsWhatEachNodeSays)
{
    RunSequences(10, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace
