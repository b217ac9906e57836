// A shared library that was built of program units: its exported functions are units in its own file. For each call a host's thread
// reserves a data space of the unit, fills it, runs it and gives it back.
#pragma once
#include "app/clients/JQClient.h"
#include "exec/dataspace/DSHeader.h"
#include "exec/outside/KQEntryPoint.h"
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include <optional>
#include <string>
#include <vector>

class JQContext;

// What the library tells of itself. The units' paths begin at its own file, which is the last string.
struct EntryPointList {
    uint32_t count;
    const char* const* strings;
    uint32_t doesNotPump;  // waits of its callers leave the system's messages alone
};

// A reserved data space. All three are null after a failure.
struct EPDSRecord {
    const TDR* const* types;  // of the terminals
    KQParam* params;          // where their values are
    DSHeader* header;
};

class CDLLClient final : public CJQClient {
public:
    explicit CDLLClient(const EntryPointList* list);  // copies it
    ~CDLLClient() override;

    LoopKind LoopPostType() const override { return kOutermostLoop; }
    bool ShouldPumpOSMsgs() const override { return !m_doesNotPump; }
    void Initialize() override;
    void StopCalls() override;
    bool MayBeCalled() const { return !m_isStopped; }

    KQEntryPoint* EntryPoint(uint32_t index) const { return index < m_entryPoints.size() ? m_entryPoints[index] : nullptr; }
    const std::string& ErrorText() const { return m_errorText; }  // the unit that failed; once it is ready

private:
    void OpenLibrary();
    void OpenUnits();
    void OpenUnit(const std::string& pathInLibrary, KQEntryPoint** entryPoint) const;  // the path as the EntryPointList has it

    std::vector<std::optional<std::string>> m_strings;  // until it is ready
    const bool m_doesNotPump;
    PathRef m_path;
    JQContext* m_context = nullptr;
    int32_t m_resourceFile = 0;
    std::vector<KQEntryPoint*> m_entryPoints;
    std::string m_errorText;
    std::atomic<bool> m_isStopped = false;
};

// Built libraries call these by name. kUnspecifiedErr: no such client, entry point or record, or the client has failed.
extern "C" {

// The text, which is cut to the length, is that of the unit that failed.
OUTSIDE_API MgErr WaitJQDLLReady(CJQClient* client, OrNull<char*> text, int32_t size);
OUTSIDE_API [[nodiscard]] MgErr ReserveEPDS(uint32_t entryPointIndex, CJQClient* client, EPDSRecord* record);
OUTSIDE_API MgErr CopyDefForJQDLL(const EPDSRecord* record, int32_t terminal);  // an input gets the unit's own value
OUTSIDE_API MgErr CallKQFromDll(uint32_t entryPointIndex, CJQClient* client, const EPDSRecord* record);
OUTSIDE_API MgErr ReleaseEPDS(uint32_t entryPointIndex, CJQClient* client, const EPDSRecord* record);
OUTSIDE_API void ReleaseThreadEC();  // a thread that will call no more

}
