// Script nodes run in a server for their language: an outside library in the folder "script" of the engine's resources. The
// linker finds it for a unit; the unit's code begins and ends an instance for each node, and has it run the script.
#pragma once
#include "external/ExtCode.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/RealLinkObj.h"
#include "linker/LinkerImports.h"

// What a server exports, as "jqsn..."; null: it doesn't. Those that answer a number answer kScriptOk, or they have failed.
constexpr int32_t kScriptOk = 1;

struct ScriptServerCalls {
    using PassData = int32_t (*)(void* instance, const char* name, void* data, const int16_t* type);
    using PassDataEx = int32_t (*)(void* instance, const char* name, void* data, const int16_t* type, char* errorText);

    void* implementsVersion;
    void* (*initNew)(int32_t);
    void (*cleanup)(void* instance);
    int32_t (*setScript)(void* instance, const char* script);
    int32_t (*execute)(void* instance, int32_t* line, int32_t* column, char* errorText);
    void* getScriptName;
    void (*supportTypes)(uint32_t* a, uint32_t* b, uint32_t* c);
    PassData setData, getData;
    void* editing[5];  // and what belongs to it
    void* versions[2];
    void (*beginExecute)(void* instance);
    void (*endExecute)(void* instance);
    PassDataEx setDataEx, getDataEx;
};
static_assert(sizeof(ScriptServerCalls) == 20 * sizeof(void*));

class ScriptDLLObj final : public LinkKind<LooseLinkObj, MakeQuadChar("SFTB")> {
public:
    ScriptDLLObj(const LinkIdentity& identity, ExtLib_t* libraryGivenAway);
    uint32_t QueuePriority() override;
    const ScriptServerCalls& Calls() const { return m_calls; }

private:
    ~ScriptDLLObj() override { UnloadExternalLib(m_library); }

    ExtLib_t* const m_library;
    ScriptServerCalls m_calls{};
    uint32_t m_supportedTypes[3]{};
};

PathRef ScriptServerFolder();  // throws JQExcept
IScriptServers* GetScriptServers();
