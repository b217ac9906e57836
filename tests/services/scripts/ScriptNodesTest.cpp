#include "services/scripts/ScriptNodes.h"
#include "exec/dataspace/DSHeader.h"
#include "external/Installed.h"
#include "linker/dataspace/UnitsWithData.h"
#include "services/errors/ErrorClusters.h"
#include "services/scripts/ScriptServer.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"

namespace {

class ScriptNodes : public UnitsWithData {
protected:
    // A data space with one node, whose script computes y from x.
    struct Space {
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
    for (int i = 0; i < 2; i++)
        ASSERT_EQ(GetScriptServers()->LoadScriptDLLObj(Ident("halves.out"), nullptr), kNoErr) << testing::PrintToString(m_lines.Take());
    m_space.table.server = static_cast<ScriptDLLObj*>(LinkObjFindByName(Ident("halves.out"), ScriptDLLObj::kType));
    ASSERT_TRUE(m_space.table.server);
    EXPECT_EQ(Run(), kNoScriptInstanceErr);
    ScriptNodeInitServer(&m_space.table);
    EXPECT_EQ(Run("2"), kNoErr);
    EXPECT_EQ(m_y, 3);

    const struct { const char* script; MgErr err; const char* text; } cases[] = {
        {"a", kBadScriptErr, ""}, {"8", kScriptRunErr, "Server:\"too much\""}, {"9", kScriptRunSomewhereErr, "Server:\"too much\""}};
    for (const auto& c : cases) {
        EXPECT_EQ(Run(c.script), c.err) << c.script;
        EXPECT_EQ(m_error.code, c.err);
        EXPECT_NE(StdStringFromLStr(m_error.source).find(c.text), std::string::npos) << StdStringFromLStr(m_error.source);
        EXPECT_EQ(m_y, 3) << "no output is taken back";
    }
    m_space.x[0] = 'z';
    EXPECT_EQ(Run(), kScriptInputErr);
    m_space.x[0] = 'x', m_space.y[0] = 'z';
    EXPECT_EQ(Run(), kScriptOutputErr);
    ScriptNodeCleanup(&m_space.table);
    ScriptNodeCleanup(&m_space.table);
    EXPECT_EQ(Run(), kNoScriptInstanceErr);
    m_space.table.tag = 0;
    EXPECT_NE(Run(), kNoErr);
    EXPECT_EQ(m_space.table.server->RemoveNoRecurse(), kNoErr);
}

}  // namespace
