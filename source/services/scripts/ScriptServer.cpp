#include "services/scripts/ScriptServer.h"
#include "core/JQExcept.h"
#include "external/ModuleEntries.h"
#include "files/manager/SystemDirs.h"
#include "files/paths/PathFunctions.h"
#include "linker/graph/LinkTable.h"
#include "linker/graph/LoadState.h"
#include <iterator>

// In the order of ScriptServerCalls' members.
static constexpr const char* kNames[] = {
    "jqsnImplementsVersion", "jqsnInitNew", "jqsnCleanup", "jqsnSetScript", "jqsnExecute", "jqsnGetScriptName", "jqsnServerSupportTypes",
    "jqsnSetQuormexData", "jqsnGetQuormexData", "jqsnEditScript", "jqsnFinishEdit", "jqsnBringEditWinToFront", "jqsnCompile", "jqsnGetScript",
    "jqsnFirstImplementedVersion", "jqsnLastImplementedVersion", "jqsnBeginExecute", "jqsnEndExecute", "jqsnSetQuormexDataEx",
    "jqsnGetQuormexDataEx"};
static_assert(sizeof(ScriptServerCalls) == std::size(kNames) * sizeof(void*));

ScriptDLLObj::ScriptDLLObj(const LinkIdentity& identity, ExtLib_t* libraryGivenAway) : LinkKind(identity), m_library(libraryGivenAway)
{
    auto** const calls = reinterpret_cast<void**>(&m_calls);
    for (size_t i = 0; i < std::size(kNames); i++)
        calls[i] = FindExternalFunc(kNames[i], libraryGivenAway);
    if (m_calls.supportTypes)
        m_calls.supportTypes(&m_supportedTypes[0], &m_supportedTypes[1], &m_supportedTypes[2]);
}

uint32_t ScriptDLLObj::QueuePriority() { return (LinkObj::QueuePriority() | 3u) & ~0xCu; }

PathRef ScriptServerFolder()
{
    Path resources = nullptr;
    OrThrow(FResDir(&resources));
    PathRef folder(resources);
    FDestroyPath(&resources);
    folder.Append("script");
    return folder;
}

static MgErr LoadServer(const LinkIdentity& identity, ExtLib_t** library)
{
    return CodeOf([&] {
        PathRef file = ScriptServerFolder();
        file.Append(identity.SimpleName());
        return OpenModuleAt(file, library);
    });
}

static MgErr CreateScriptDLLObj(const LinkIdentity& identity, OrNull<LoadState*> load)
{
    ExtLib_t* library = nullptr;
    if (const MgErr err = LoadServer(identity, &library))
        return err;
    ScriptDLLObj* object = nullptr;
    const MgErr err = CodeOf([&] {
        object = new ScriptDLLObj(identity, library);
        return LinkObj::CompleteCreation(object, load);
    });
    if (!object)
        UnloadExternalLib(library);
    return err;
}

IScriptServers* GetScriptServers()
{
    static constinit struct : IScriptServers {
        MgErr LoadScriptDLLObj(const LinkIdentity& identity, LoadState* load) override
        {
            return LinkObjFindByName(identity, ScriptDLLObj::kType) ? kNoErr : CreateScriptDLLObj(identity, load);
        }
    } gScriptServers;
    return &gScriptServers;
}
