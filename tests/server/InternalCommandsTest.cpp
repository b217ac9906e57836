/*
 * Runs the internal commands by name through IntCmds_CallCommand and checks their answers, error
 * codes and the debug switches they flip. The fixture installs its own output as gDPrintfMirror,
 * which the mirror commands report to and read from. The switches are global, so its destructor
 * resets them for the next test.
 */
#include "server/InternalCommands.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/DebugTools.h"
#include "net/NetErrors.h"
#include "support/DebugLines.h"
#include "text/strings/StringOutput.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/TestDatum.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"

namespace {
class InternalCommandsTest : public testing::Test {
protected:
    InternalCommandsTest() { gDPrintfMirror = &m_mirror; }
    ~InternalCommandsTest()
    {
        // Cleared before m_mirror is destroyed, or the global would point at a dead object.
        gDPrintfMirror = nullptr;
        gDebugging = 0;
    }

    // For commands that answer with a text. The output variant belongs to the caller and is
    // deleted after its text has been taken out.
    std::string TextOf(const char* command, const JqVariant* parameters = nullptr)
    {
        JqVariant* output = nullptr;
        LStrHandle text = nullptr;
        EXPECT_EQ(IntCmds_CallCommand(command, parameters, &output), kNoErr);
        EXPECT_EQ(JqVariantGetContentsAs(output, &text, GetStringTD()), kNoErr);
        delete output;
        return StdStringFromLStr(text, true);
    }
    static MgErr SetMirror(int32_t state)
    {
        JqVariant parameters;
        EXPECT_EQ(parameters.SetContents(&state, GetiL()), kNoErr);
        return IntCmds_CallCommand("setdprintfmirrorstate", &parameters, nullptr);
    }

    AlignedTypes m_types;
    DebugLines m_reports;
    LStrOutput m_mirror{false};
};
}  // namespace

TEST_F(InternalCommandsTest, HelpKnowsTheCommands)
{
    const std::string list = TextOf("HELP");
    // The doubled backslash is meant: the answer contains a backslash and an n, not a line break.
    EXPECT_TRUE(list.starts_with("Command List:\\nTest Aliases\\n?\\nHelp\\nDoHeapCheckAction\\n")) << list;
    EXPECT_EQ(TextOf("?"), list);
    // A name is found whatever its case, and an unknown one gets a message followed by the list,
    // with no error code.
    for (const auto& [name, text] : {std::pair{"dump mem counters", "reads the internal"}, std::pair{"what", "Command Not Found\\nCommand List:"}}) {
        JqVariant parameters;
        LStrHandle string = NewLStrFromStdString(name);
        EXPECT_EQ(parameters.SetContents(&string, GetStringTD()), kNoErr);
        // The variant has its own copy by now, so the handle can go before the command runs.
        DSDisposeHandle(reinterpret_cast<UHandle>(string));
        EXPECT_TRUE(TextOf("Help", &parameters).starts_with(text));
    }
    JqVariant unset;  // programs pass an empty text in this way
    const LStrHandle none = nullptr;
    EXPECT_EQ(unset.SetContents(&none, GetStringTD()), kNoErr);
    EXPECT_EQ(TextOf("Help", &unset), list);
    // Help has nothing to do without a place for its answer, so it is an error here, while an
    // unknown command is reported as not supported.
    EXPECT_EQ(IntCmds_CallCommand("Help", nullptr, nullptr), kArgErr);
    EXPECT_EQ(IntCmds_CallCommand("what", nullptr, nullptr), kNotSupportedErr);
    EXPECT_EQ(IntCmds_CallCommand(nullptr, nullptr, nullptr), kArgErr);
}

TEST_F(InternalCommandsTest, CountsAllocations)
{
    JqVariant* output = nullptr;
    MemCounters counters;
    EXPECT_EQ(IntCmds_CallCommand("Clear Mem Counters", nullptr, nullptr), kNoErr);
    // Falls between clearing and dumping, so that at least one new handle has been counted.
    DSDisposeHandle(DSNewHandle(10));
    EXPECT_EQ(IntCmds_CallCommand("Dump Mem Counters", nullptr, &output), kNoErr);
    // The data is fetched with the output's own type, so MemCounters has to have the same layout
    // as that type.
    EXPECT_EQ(JqVariantGetContentsAs(output, &counters, output->GetType()), kNoErr);
    EXPECT_GE(counters.newHandles, 1u);
    delete output;
}

TEST_F(InternalCommandsTest, MirrorsWhatIsShown)
{
    EXPECT_EQ(SetMirror(3), kArgErr);
    EXPECT_EQ(SetMirror(0), kNoErr);
    // Switching off what is already off writes nothing.
    EXPECT_EQ(TextOf("GetDPrintfMirror"), "");
    // Switching the mirror on also turns on debug output, without which there would be nothing to
    // mirror.
    EXPECT_EQ(SetMirror(1), kNoErr);
    EXPECT_EQ(gDebugging, 1);
    EXPECT_EQ(SetMirror(0), kNoErr);
    EXPECT_EQ(TextOf("GetDPrintfMirror"), "gDPrintf Mirroring On\\ngDPrintf Mirroring Off\\n");
    // State 2 empties the mirror: the two lines read just before are gone.
    EXPECT_EQ(SetMirror(2), kNoErr);
    EXPECT_EQ(TextOf("GetDPrintfMirror"), "");
    gDPrintfMirror = nullptr;
    EXPECT_EQ(SetMirror(0), kArgErr);
}

TEST_F(InternalCommandsTest, SwitchesOutput)
{
    EXPECT_EQ(IntCmds_CallCommand("toggle dprintfs", nullptr, nullptr), kNoErr);
    EXPECT_EQ(gDebugging, 1);
    // The first toggle undoes the one above, in a different spelling, and the memory toggles
    // cancel each other, so both globals end at 0.
    for (const char* const command : {"Toggle DPrintfs", "Toggle Memory Debugging", "Toggle Memory Debugging", "DS Heap Check", "DoHeapCheckAction"})
        EXPECT_EQ(IntCmds_CallCommand(command, nullptr, nullptr), kNoErr);
    EXPECT_EQ(gDebugging + gDebugKeys, 0);
    EXPECT_EQ(IntCmds_CallCommand("toggle nconninfo", nullptr, nullptr), kNoErr);
    EXPECT_TRUE(NCGetCallbackDebugging());
    EXPECT_EQ(IntCmds_CallCommand("Toggle NConnInfo", nullptr, nullptr), kNoErr);
    EXPECT_FALSE(NCGetCallbackDebugging());
}
