// Programs open network variables by their addresses.
#include "types/core/variants/JqVariant.h"
#include "variables/network/WithNetwork.h"
#include <fstream>

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

using NetworkObjects = WithNetwork;

// The same variable in two spellings: the address that programs open, and the path under which the
// transport knows it, with "." for the local machine.
constexpr char kFlow[] = "fq.var.net:/plant/line/flow", kKavloFlow[] = "\\\\.\\plant\\line\\flow";

TEST_F(NetworkObjects, PassValuesOn)
{
    Tell("TaggerPut", kKavloFlow, 1.5);
    const uint32_t writer = Open(kFlow), other = Open(kFlow, "NetworkVariable");
    EXPECT_EQ(lastClass, "NetworkVariable");
    double value = 0;
    ATime128 time;
    EXPECT_EQ(Read(other, &value, kDouble, &time), kNoErr);
    EXPECT_EQ(value, 1.5);
    EXPECT_GT(time, k1970Time);
    value = 2.5;
    EXPECT_EQ(Write(writer, &value), kNoErr);
    value = 0;
    EXPECT_EQ(Read(other, &value), kNoErr);
    EXPECT_EQ(value, 2.5);
    EXPECT_EQ(Read(writer, &value), kNoErr);  // the variable was open for writing only, so this adds a right
    EXPECT_EQ(value, 2.5);
    EXPECT_EQ(occurrence, 0u);
    EXPECT_EQ(isError, 0);

    // The log is in the order of the accesses, not of the opening: the read by "other" connects
    // with mode 1, then the write by "writer" with mode 2. Reading through the writer raises its
    // mode to 3, which is 1 and 2 together, on the connection it has.
    EXPECT_EQ(Calls(), "connect \\\\.\\plant\\line\\flow 1\nconnect \\\\.\\plant\\line\\flow 2\nmode 3\n");
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(writer), kNoErr);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(other), kNoErr);
    // Calls() has emptied the log above, so only the disconnections are left, one for each open
    // variable.
    EXPECT_EQ(Calls(), "disconnect \\\\.\\plant\\line\\flow\ndisconnect \\\\.\\plant\\line\\flow\n");
}

TEST_F(NetworkObjects, AreFoundWhereTheyLie)
{
    Tell("TaggerPut", kKavloFlow, 1.5);
    Tell("TaggerPut", "\\\\.\\plant\\line\\pumps\\?odd", 1.5);
    Tell("TaggerPut", "\\\\.\\plant\\level", 1.5);
    const uint32_t plant = Open("fq.var.net:/plant");
    EXPECT_EQ(lastClass, "VariableContainer");
    EXPECT_EQ(GetTexts(plant, 3), "fq.var.net://localhost/plant/level fq.var.net://localhost/plant/line ");
    // Property 3 gives the direct children, folders included, while 13 goes down the tree and
    // gives only variables. The item named "?odd" lies below /plant too, but isn't listed.
    EXPECT_EQ(GetTexts(plant, 13), "fq.var.net://localhost/plant/level fq.var.net://localhost/plant/line/flow ");
    const uint32_t flow = Open(kFlow);
    EXPECT_EQ(Get(flow, 1), "flow");
    EXPECT_EQ(Get(flow, 2), "fq.var.net://localhost/plant/line");
    EXPECT_EQ(Get(flow, 16), "fq.var.net://localhost");
    EXPECT_EQ(Get(plant, 2), "fq.var.net://localhost");

    // Each case fails for its own reason: another case of letters, a character that an address
    // can't contain, the same character escaped, and a class that doesn't fit a variable. The
    // codes that begin with 0x8BBB have the top bit set, so the cast makes them negative.
    const std::tuple<const char*, const char*, MgErr> cases[] = {
        {"fq.var.net:/plant/line/Flow", "Variable", 1018},  // names keep their case
        {"fq.var.net:/plant/line/pumps/?odd", "Variable", int32_t(0x8BBB0055)},
        {"fq.var.net:/plant/line/pumps/%3Fodd", "Variable", 1018},
        {kFlow, "VariableContainer", int32_t(0x8BBB0060)},
    };
    for (const auto& [address, className, expected] : cases) {
        MgErr err = 0;
        EXPECT_EQ(Open(address, className, &err), 0u);
        EXPECT_EQ(err, expected) << address;
    }
    MgErr err = 0;
    // The sign decides: -5 from the listing is an error and prevents opening, while 5 is a warning
    // and is not even passed on.
    Tell("TaggerAnswer", "list", -5);
    EXPECT_EQ(Open(kFlow, "Variable", &err), 0u);
    EXPECT_EQ(err, -5);
    Tell("TaggerAnswer", "list", 5);
    const uint32_t warned = Open(kFlow, "Variable", &err);
    EXPECT_TRUE(warned) << "a warning must not prevent opening: the items exist";
    EXPECT_EQ(err, kNoErr);
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(warned), kNoErr);
    Tell("TaggerAnswer", "list", -5);
    // The container was opened long before, yet it reports the new error, so its children are
    // listed afresh for each request.
    EXPECT_EQ(GetTexts(plant, 3, -5), "");
}

TEST_F(NetworkObjects, AreListedOnlySoLong)
{
    for (int i = 0; i < 30; i++)
        Tell("TaggerPut", ("\\\\.\\plant\\level" + std::to_string(i)).c_str(), 1.5);
    const SmallMachines small;
    // A listing that is cut short still returns what it has found so far, along with the error.
    // The count of these items is compared, not their names.
    EXPECT_THAT(CountOf(GetTexts(Open("fq.var.net:/plant"), 3, kBrowseFailedErr)), SmallMachines::Most());
}

TEST_F(NetworkObjects, HaveEngines)
{
    const Text name("NetworkVariableEngine");
    const LStrHandle className = name;
    // Only the first pair names its type; the list takes it from there for the second. An address
    // without a machine means localhost, and one with a machine keeps it.
    for (const auto& [address, expected] : {std::pair("fq.var.net:", "fq.var.net://localhost"), {"fq.var.net://plant", "fq.var.net://plant"}}) {
        uint32_t engine = 0;
        ASSERT_EQ(fq_variable_dynamic_VariableEngine_TagOpen(nullptr, nullptr, Text(address), &engine, nullptr), kNoErr);
        EXPECT_EQ(fq_variable_dynamic_VariableEngine_IsKindOf(engine, &className), 1);
        Text root;
        EXPECT_EQ(fq_variable_dynamic_VariableEngine_TagGet(engine, 10, root.Slot()), kNoErr);
        EXPECT_EQ(root.Get(), expected);
    }
}

TEST_F(NetworkObjects, SayWhatFails)
{
    Tell("TaggerPut", kKavloFlow, 1.5);
    const uint32_t flow = Open(kFlow);
    double value = 0;
    // A failed connection isn't kept: the next read connects again, which is why it can meet the 7
    // that is set after this -7.
    Tell("TaggerAnswer", "connect", -7);
    EXPECT_EQ(Read(flow, &value), -7);
    EXPECT_EQ(isError, 1);
    Tell("TaggerAnswer", "connect", 7);
    EXPECT_EQ(Read(flow, &value), 7);  // a warning: the variable is open
    EXPECT_EQ(isError, 0);
    EXPECT_EQ(value, 1.5);
    Tell("TaggerLose", kKavloFlow);
    EXPECT_EQ(Read(flow, &value), -1001);
    EXPECT_EQ(isError, 1);
    EXPECT_EQ(Write(flow, &value), -1001);
    JqVariant* type = nullptr;
    // The type is a property, and its failure is reported with the general code instead of the
    // -1001 that reading and writing give.
    EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(flow, 17, &type), kFailureErr);

    // The variable was opened with a type that can't hold its value.
    const uint32_t text = Open(kFlow, "VariableObject", &isError);
    EXPECT_EQ(isError, kNoErr);
    int32_t refnum = 5;
    EXPECT_EQ(Read(text, &refnum, kRefnum), -1001);
}

// Changes the name of a function in the installed module, so that the engine can't find it.
void RenameEntry(const std::string& name)
{
    const std::string path = RootFolder() + "/c/fq-rt/system/fqtagjq.out";
    std::ifstream in(path, std::ios::binary);
    std::string bytes(std::istreambuf_iterator<char>(in), {});
    // The terminating zero is part of the search, so a longer name that merely begins with this
    // one isn't hit.
    const size_t at = bytes.find(name + '\0');
    // A failed assertion leaves only this function, with the module unchanged; the calling test
    // goes on.
    ASSERT_NE(at, bytes.npos);
    // Replacing one character keeps the length of the file, so all that follows in the module
    // stays at its offset.
    bytes[at] = '_';
    std::ofstream(path, std::ios::binary) << bytes;
}

TEST_F(WithoutModules, PassValuesOnWithoutAListing)
{
    InstallModule("fqtagjq.out");
    // This must come before the first use of a variable, while the engine hasn't yet looked for
    // the function.
    RenameEntry("fq_tagger_jq_ListChildren");
    uint32_t flow = 0;
    // Opening by the known class needs no listing, so values still pass; only the children of a
    // folder can't be had.
    ASSERT_EQ(fq_variable_dynamic_NetworkVariable_TagOpen(nullptr, Text("NetworkVariable"), Text(kFlow), &flow, nullptr), kNoErr);
    double value = 1.5;
    EXPECT_EQ(Write(flow, &value), kNoErr);
    value = 0;
    EXPECT_EQ(Read(flow, &value), kNoErr);
    EXPECT_EQ(value, 1.5);
    EXPECT_EQ(GetTexts(Open("fq.var.net:/plant"), 3, kNoPubSubLibraryErr), "");
}

TEST_F(WithoutModules, AnswerForNetworkVariables)
{
    MgErr err = 0;
    // Without a class the engine has to ask the network what lies at the address, so opening
    // itself fails. The call below names the class and succeeds, and the missing library shows
    // only at the first access.
    EXPECT_EQ(Open(kFlow, "Variable", &err), 0u);
    EXPECT_EQ(err, kNoPubSubLibraryErr);
    uint32_t flow = 0;  // opened by a program that knows the class
    ASSERT_EQ(fq_variable_dynamic_NetworkVariable_TagOpen(nullptr, Text("NetworkVariable"), Text(kFlow), &flow, nullptr), kNoErr);
    double value = 3;
    EXPECT_EQ(Read(flow, &value), kNoPubSubLibraryErr);
    EXPECT_EQ(isError, 1);
    EXPECT_EQ(Write(flow, &value), kNoPubSubLibraryErr);
    // A failed read leaves the caller's value alone.
    EXPECT_EQ(value, 3);
}

}  // namespace
