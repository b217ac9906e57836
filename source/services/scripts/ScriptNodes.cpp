#include "services/scripts/ScriptNodes.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "core/threads/ThEvent.h"
#include "diagnostics/errors/ErrorTexts.h"
#include "exec/dataspace/DSHeader.h"
#include "services/errors/ErrorClusters.h"
#include "services/scripts/ScriptServer.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/flat/FlatWriter.h"
#include <vector>

static bool IsTable(const ScriptNodeTable* table, const char* complaint)
{
    if (table->tag == MakeQuadChar("SRTB"))
        return true;
    DBG_REPORT(kDWarn, complaint);
    return false;
}

void ScriptNodeInitServer(ScriptNodeTable* table)
{
    if (!IsTable(table, "Corrupted Script Node Runtime Table!") || !table->server)
        return;
    if (const int32_t delay = GetSetting("ScriptServer.StartDelay"))
        ThSleep(uint32_t(delay));
    table->instance = table->server->Calls().initNew ? table->server->Calls().initNew(1) : nullptr;
}

void ScriptNodeCleanup(ScriptNodeTable* table)
{
    if (!IsTable(table, "Corrupted Script Node Runtime Table!") || !table->server || !table->instance)
        return;
    if (table->server->Calls().cleanup)
        table->server->Calls().cleanup(table->instance);
    table->instance = nullptr;
}

// -- A run

namespace {

struct ScriptRun {
    DSHeader* header;
    ScriptNodeTable* table;
    const ScriptServerCalls& calls;
    std::vector<std::string> details{};  // replace the places for them in the error's text
    char serverText[1024] = {};

    const char* TextAt(int32_t place) const { return DSDatum<char>(header, place); }
    MgErr Fail(MgErr err, std::vector<std::string> about)
    {
        details = std::move(about);
        return err;
    }

    int32_t PassOne(const ScriptVariable& variable, const int16_t* type, bool isOutput)
    {
        const char* const name = TextAt(variable.name);
        const auto passEx = isOutput ? calls.getDataEx : calls.setDataEx;
        const auto pass = isOutput ? calls.getData : calls.setData;
        return passEx ? passEx(table->instance, name, variable.data, type, serverText) : pass ? pass(table->instance, name, variable.data, type) : 0;
    }

    MgErr Pass(bool isOutput)
    {
        for (int32_t i = 0; i < table->count; i++) {
            const ScriptVariable& variable = table->Variables()[i];
            if ((variable.isOutput & 1) != isOutput)
                continue;
            int16_t* const type = TDIterReadWrite::FlattenTD(header->typeMap->GetTME(variable.type).GetTD(), gJQAPIVersion);
            const int32_t answer = type ? PassOne(variable, type, isOutput) : 0;
            if (type)
                DSDisposePtr(type);
            if (answer != kScriptOk)
                return Fail(type && !isOutput ? kScriptInputErr : kScriptOutputErr, {TextAt(variable.name)});
        }
        return kNoErr;
    }

    MgErr Execute()
    {
        int32_t line = 1, column = 1;
        if (!calls.setScript || calls.setScript(table->instance, TextAt(table->script)) != kScriptOk)
            return kBadScriptErr;
        if (calls.execute && calls.execute(table->instance, &line, &column, serverText) == kScriptOk)
            return kNoErr;
        return line && column ? Fail(kScriptRunErr, {std::to_string(line), std::to_string(column)}) : kScriptRunSomewhereErr;
    }

    // Exceptions are caught, so that endExecute always follows beginExecute.
    MgErr Run()
    {
        if (calls.beginExecute)
            calls.beginExecute(table->instance);
        const MgErr err = CodeOf([this] {
            MgErr first = Pass(false);
            first = first ? first : Execute();
            return first ? first : Pass(true);
        });
        if (calls.endExecute)
            calls.endExecute(table->instance);
        serverText[sizeof serverText - 1] = 0;
        return err;
    }
};

}  // namespace

// Each detail replaces the next "%s" in the text of the error code.
static std::string Message(MgErr code, const std::vector<std::string>& details, const std::string& serverText)
{
    uint8_t text[256] = {};
    GetErrorString(code, text);
    std::string message = StdStringFromPStr(text);
    size_t from = 0;
    for (const std::string& detail : details) {
        const size_t place = message.find("%s", from);
        if (place == std::string::npos)
            break;
        message.replace(place, 2, detail);
        from = place + detail.size();
    }
    return serverText.empty() ? message : message + " Server:\"" + serverText + "\"";
}

// If there is no memory for the message, throws std::bad_alloc; the caller reports that in the program's error cluster.
static MgErr RunScript(DSHeader* header, ScriptNodeTable* table, std::string* message)
{
    if (!table->server) {
        *message = Message(kNoScriptServerErr, {ScriptServerFolder().ToString(PathRef::kStringDisplay)}, "");
        return kNoScriptServerErr;
    }
    if (!table->instance) {
        *message = Message(kNoScriptInstanceErr, {}, "");
        return kNoScriptInstanceErr;
    }
    ScriptRun run{header, table, table->server->Calls()};
    const MgErr err = run.Run();
    if (err)
        *message = Message(err, run.details, run.serverText);
    return err;
}

MgErr ScriptNodeExec(DSHeader* header, ScriptNodeTable* table, OrNull<ErrorIOClust*> cluster, int32_t nodeOrNone)
{
    if (!IsTable(table, "ScriptNodeExec: Corrupted Script RunTime Table!"))
        return kNoScriptServerErr;
    std::string message;
    const MgErr err = CodeOf([&] { return RunScript(header, table, &message); });
    if (err && cluster)
        (void)SetErrorIOClust(cluster, true, err, kErrSourceCStr, message.c_str(), header, nodeOrNone);
    return err;
}
