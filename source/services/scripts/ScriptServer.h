// Script nodes are run by a server for their language, an external library in the folder "script" of the engine's resources.
// The linker finds the server for a unit. The unit's code creates and deletes an instance for each node, and asks it to run
// the script.
#pragma once
#include "external/ExtCode.h"
#include "linker/graph/LinkKinds.h"
#include "linker/graph/RealLinkObj.h"
#include "linker/LinkerImports.h"

// Functions that a server exports, under names that start with "jqsn"; null if the server lacks one. Those that return an
// int32_t return kScriptOk on success.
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
    void* editing[5];  // functions for editors, not called here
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
