#include "server/InternalCommands.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/DebugTools.h"
#include "net/NetErrors.h"
#include "text/strings/StringOutput.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/texts/TDString.h"
#include <algorithm>
#include <strings.h>

// Clients compare these texts: "\\n" is a backslash and an n.

static MgErr SetText(JqVariant** output, const std::string& text)
{
    LStrHandle string = nullptr;
    MgErr err = ConvertStdStringToLStr(text, &string);
    if (!err)
        err = SetJqVariantSlotContents(output, &string, GetStringTD());
    DSDisposeHandle(reinterpret_cast<UHandle>(string));
    return err;
}

static MgErr ClearCounters(const JqVariant*, JqVariant**)
{
    const MemCounters none = {};
    MemSetCounters(&none);
    return kNoErr;
}

static MgErr DumpCounters(const JqVariant*, JqVariant** output)
{
    MemCounters counters;
    MemGetCounters(&counters);
    return SetJqVariantSlotContents(output, &counters, GetMemDumpCountersTD());
}

// Runs the action with the debug keys switched on, so that its messages are shown.
template <void (*action)()> static MgErr WithDebugKeys(const JqVariant*, JqVariant**)
{
    const Temporarily pressed(&gDebugKeys, 1);
    action();
    return kNoErr;
}

static void ToggleDPrintfs()
{
    if (gDebugging)
        DBG_REPORT(kDPrintf, "turning gDPrintf's off.");
    gDebugging = !gDebugging;
    if (gDebugging)
        DBG_REPORT(kDPrintf, "turning gDPrintf's on.");
}

static void ToggleNetworkMessages()
{
    NCSetCallbackDebugging(!NCGetCallbackDebugging());
    DBG_REPORT(kDPrintf, "Toggling connection manager debug callbacks to " << (NCGetCallbackDebugging() ? "ON" : "OFF"));
}

static MgErr CheckHeap(const JqVariant*, JqVariant**)
{
    DoHeapCheck();
    return kNoErr;
}

static MgErr SetMirrorState(OrNull<const JqVariant*> parameters, JqVariant**)
{
    int32_t state = 0;
    if (!gDPrintfMirror)
        return kArgErr;
    if (parameters)
        (void)JqVariantGetContentsAs(parameters, &state, GetiL());
    switch (state) {
    case 0:
        gDPrintfMirror->PrintData("%s", "gDPrintf Mirroring Off\\n");
        gDPrintfMirror->Enable(false);
        return kNoErr;
    case 1:
        gDebugging = true;
        gDPrintfMirror->Enable(true);
        gDPrintfMirror->PrintData("%s", "gDPrintf Mirroring On\\n");
        return kNoErr;
    case 2: gDPrintfMirror->Reset(); return kNoErr;
    }
    return kArgErr;
}

static MgErr GetMirror(const JqVariant*, JqVariant** output)
{
    return gDPrintfMirror ? SetText(output, StdStringFromLStr(gDPrintfMirror->GetText())) : kMemErr;
}

// Only engines for developers have this command.
static MgErr TestAliases(const JqVariant*, JqVariant**) { return kNotSupportedErr; }

static MgErr Help(OrNull<const JqVariant*> parameters, JqVariant** output);

namespace {
struct Command {
    const char* name;
    MgErr (*run)(const JqVariant* parameters, JqVariant** output);
    const char* help;
    bool hasOutput = false;
};
}  // namespace

static constexpr char kListHelp[] = "Prints out the list of commands\\nParams: connect to constant\\nOutput: Variant containing string with the help information\\n";

static const Command kCommands[] = {
    {"Test Aliases", TestAliases, "Tests machine aliases only in debug buildParams:\\nOutput: Result of the Test: Zero Success\\n"},
    {"?", Help, kListHelp, true},
    {"Help", Help, kListHelp, true},
    {"DoHeapCheckAction", CheckHeap, "Performs a MemCheckHeap()\\nParams: connect to constant\\nOutput: Ignore\\n"},
    {"GetDPrintfMirror", GetMirror,
     "Gets the log of gDPrintf messages\\nParams: connect to constant\\nOutput: Variant containing a string with the gDPrintf message log\\n", true},
    {"SetDPrintfMirrorState", SetMirrorState,
     "Enables, disables, or clears the gDPrintf mirror\\nParams: connect to integer\\n0-Turn mirroring off\\n1-Turn mirroring on\\n"
     "2-Clear mirror\\nOutput: ignore\\n"},
    {"Toggle NConnInfo", WithDebugKeys<ToggleNetworkMessages>,
     "simulates pressing the key to turn on/off connection manager dprintfs\\nParams: connect to constant\\nOutput: ignore\\n"},
    {"DS Heap Check", WithDebugKeys<[] { DSHeapCheck(1); }>,
     "simulates pressing the key to start an DSHeapCheck\\nParams: connect to constant\\nOutput: ignore\\n"},
    {"Toggle Memory Debugging", WithDebugKeys<ToggleMemoryChecking>,
     "simulates pressing the key to toggle memory debugging\\nParams: connect to constant\\nOutput: ignore\\n"},
    {"Toggle DPrintfs", WithDebugKeys<ToggleDPrintfs>,
     "simulates pressing the key to toggle DPrintfs to the output window\\nParams: connect to constant\\nOutput: ignore\\n"},
    {"Dump Mem Counters", DumpCounters,
     "reads the internal memory counters and places them into a variant for transport back to the calling KQ. Params: connect to constant\\n"
     "Output: The variant consists of a cluster of 4 int32s:\\n1) DSNewHandle Counter\\n2) DSNewPointer Counter\\n3) DSSetHandleSize Counter\\n"
     "4) Calls to DSSetHandleSize that caused the buffer to move\\n", true},
    {"Clear Mem Counters", ClearCounters,
     "Clears the internal memory counters in memory\\nParams: connect to constant\\nOutput: ignore\\n"},
};

static const Command* FindCommand(const char* name)
{
    const auto* const found = std::ranges::find_if(kCommands, [=](const Command& each) { return strcasecmp(each.name, name) == 0; });
    return found == std::end(kCommands) ? nullptr : found;
}

static std::string CommandList()
{
    std::string text = "Command List:\\n";
    for (const Command& command : kCommands)
        (text += command.name) += "\\n";
    return text += "\\nFor help on an individual command, wire a string up to the 'Params' input containing the name of the command you want "
                   "help on.\\n";
}

static MgErr Help(OrNull<const JqVariant*> parameters, JqVariant** output)
{
    if (!parameters)
        return SetText(output, CommandList());
    LStrHandle name = nullptr;
    if (const MgErr err = JqVariantGetContentsAs(parameters, &name, GetStringTD()))
        return err;
    if (!name)  // the name is an empty text
        return SetText(output, CommandList());
    const Command* const command = FindCommand(StdStringFromLStr(name, true).c_str());
    return SetText(output, command ? std::string(command->help) + "\\n" : "Command Not Found\\n" + CommandList());
}

MgErr IntCmds_CallCommand(const char* name, OrNull<const JqVariant*> parameters, OrNull<JqVariant**> output)
{
    if (!name)
        return kArgErr;
    const Command* const command = FindCommand(name);
    if (!command)
        return kNotSupportedErr;
    return command->hasOutput && !output ? kArgErr : CodeOf([&] { return command->run(parameters, output); });
}
