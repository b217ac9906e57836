// What other modules can ask the engine about shared variables.
#include "variables/VariableExports.h"
#include "core/memory/MemoryManager.h"
#include "support/DebugLines.h"
#include "support/TestApp.h"
#include "types/core/variants/JqVariantInterface.h"
#include "variables/StandIn.h"
#include "variables/UtilityInterface.h"

using namespace fq::variable;

namespace {

struct AddressCase {
    const char *from, *scheme, *to;  // without a scheme, the address is converted the other way
    uint32_t code;
};
class VariableAddresses : public testing::TestWithParam<AddressCase> {};

TEST_P(VariableAddresses, AreConverted)
{
    const AddressCase& c = GetParam();
    LStrHandle from = NewLStrFromStdString(c.from), scheme = NewLStrFromStdString(c.scheme ? c.scheme : ""), to = NewLStrFromStdString("as it was");
    EXPECT_EQ(c.scheme ? fq_variable_VarURLFromKavloURL(from, scheme, &to) : fq_variable_KavloURLFromVarURL(from, &to), int32_t(c.code));
    EXPECT_EQ(StdStringFromLStr(to), c.code ? "as it was" : c.to);
    for (const LStrHandle text : {from, scheme, to})
        DSDisposeHandle(text);
}

INSTANTIATE_TEST_SUITE_P(All, VariableAddresses, testing::Values(
    AddressCase{"\\\\plant\\line\\flow", "fq.var.net", "fq.var.net://plant/line/flow", 0},
    AddressCase{"\\\\.\\line\\flow", "fq.var.net", "fq.var.net:/line/flow", 0},
    AddressCase{"\\line\\flow", "fq.var.net", "", 0x8BBB000A},
    AddressCase{"\\\\plant\\'line", "fq.var.net", "", 0x8ABC7004},
    AddressCase{"\\\\plant", "", "", kArgErr},
    AddressCase{"", "fq.var.net", "", kArgErr},
    AddressCase{"fq.var.net://plant/line/flow", nullptr, "\\\\plant\\line\\flow", 0},
    AddressCase{"FQ.VAR.WSQ://plant/line/flow", nullptr, "\\\\plant\\line\\flow", 0},
    AddressCase{"fq.var.%77sq://plant/line/flow", nullptr, "\\\\plant\\line\\flow", 0},
    AddressCase{"//plant/line/flow", nullptr, "\\\\plant\\line\\flow", 0},
    AddressCase{"fq.var.wsq:/line/a%2Eb", nullptr, "\\\\localhost\\line\\'a.b'", 0},
    AddressCase{"fq.var.net://plant/line#1", nullptr, "", 0x8BBB0055}));

TEST(VariableExports, SayHowATypeTravels)
{
    JqVariant value;
    ASSERT_EQ(JqVariantSetDBL(&value, 1.5), kNoErr);
    JqVariant* slot = &value;
    uint16_t code = 0;
    uint32_t isArray = 7, size = 0, points = 7;
    fq_variable_GetDataTypeInfo(&slot, &code, &isArray, &size, &points);
    EXPECT_EQ(code, 10);
    EXPECT_EQ(isArray, 0u);
    EXPECT_EQ(size, 8u);
    EXPECT_EQ(points, 0u);
}

// -- Calls to the module that takes variables from other machines

std::string gDeployment;
int32_t gDeploymentAnswer = 0;

class WithSharedFolder : public TestApp {
public:
    PathRef* GetSharedDirectory() override { return &m_folder; }

private:
    PathRef m_folder{"/c/shared", PathRef::kStringUnix};
};

class DeploymentTarget : WithSettings, public testing::Test {
protected:
    DeploymentTarget()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        gDeployment.clear();
    }
    DebugLines m_lines;
    UtilityInterface& m_utilities = *fq_variable_GetUtilityInterface();
};

TEST_F(DeploymentTarget, StartsAndStops)
{
    const WithSharedFolder app;
    InstallModule("fqdp_target_end.out", "/c/shared/DeploymentFramework");
    std::filesystem::rename(RootFolder() + "/c/shared/DeploymentFramework/fqdp_target_end.out", RootFolder() + "/c/shared/DeploymentFramework/fqdp_target_end.dll");
    EXPECT_EQ(m_utilities.Start_fqdp_target_end("../target.ini"), 0);
    EXPECT_EQ(gDeployment, "");
    for (int i = 0; i < 2; i++) {
        EXPECT_EQ(m_utilities.Start_fqdp_target_end(i ? "target.ini" : nullptr), 1);
        EXPECT_EQ(m_utilities.Start_fqdp_target_end(nullptr), 2);
        EXPECT_TRUE(m_utilities.fqdp_target_end_started());
        m_utilities.Stop_fqdp_target_end();
    }
    EXPECT_EQ(gDeployment, "create /c/fq-rt/system/ScanEngineHandlers \nrelease\ncreate /c/fq-rt/system/ScanEngineHandlers /c/fq-rt/target.ini\nrelease\n");
    for (const auto& [code, answer] : {std::pair(0x80DF000Bu, 2), {0x80DF001Fu, 2}, {0x80DF0001u, 0}}) {
        gDeploymentAnswer = int32_t(code);
        EXPECT_EQ(m_utilities.Start_fqdp_target_end(nullptr), answer);
        EXPECT_FALSE(m_utilities.fqdp_target_end_started());
    }
    gDeploymentAnswer = 0;
}

TEST_F(DeploymentTarget, NeedsAFolder)
{
    const TestApp app;
    EXPECT_EQ(m_utilities.Start_fqdp_target_end(nullptr), 0);
    m_utilities.Stop_fqdp_target_end();
}

}  // namespace

extern "C" int32_t DeploymentCalled(const char* call)
{
    gDeployment += std::string(call) + "\n";
    return gDeploymentAnswer;
}
