// A shared library built from program units. Its exported functions are units stored in the library's own
// file. For each call, a thread of the host program reserves a data space of the unit, fills it, runs the
// unit and releases the data space.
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

// Describes the library. The last string is the library's own file, and the paths of the units begin with it.
struct EntryPointList {
    uint32_t count;
    const char* const* strings;
    uint32_t doesNotPump;  // while a caller waits, the system's messages aren't handled
};

// A reserved data space. All three members are null after a failure.
struct EPDSRecord {
    const TDR* const* types;  // types of the unit's terminals
    KQParam* params;          // addresses of the terminals' values
    DSHeader* header;
};

class CDLLClient final : public CJQClient {
public:
    explicit CDLLClient(const EntryPointList* list);  // copies the list
    ~CDLLClient() override;

    LoopKind LoopPostType() const override { return kOutermostLoop; }
    bool ShouldPumpOSMsgs() const override { return !m_doesNotPump; }
    void Initialize() override;
    void StopCalls() override;
    bool MayBeCalled() const { return !m_isStopped; }

    KQEntryPoint* EntryPoint(uint32_t index) const { return index < m_entryPoints.size() ? m_entryPoints[index] : nullptr; }
    const std::string& ErrorText() const { return m_errorText; }  // names the unit that failed; call once the client is ready

private:
    void OpenLibrary();
    void OpenUnits();
    void OpenUnit(const std::string& pathInLibrary, KQEntryPoint** entryPoint) const;  // the path is in the form used in EntryPointList

    std::vector<std::optional<std::string>> m_strings;  // only used until the client is ready
    const bool m_doesNotPump;
    PathRef m_path;
    JQContext* m_context = nullptr;
    int32_t m_resourceFile = 0;
    std::vector<KQEntryPoint*> m_entryPoints;
    std::string m_errorText;
    std::atomic<bool> m_isStopped = false;
};

// Built libraries call these functions by name. They return kUnspecifiedErr if the client, entry point or
// record doesn't exist, or if the client has failed.
extern "C" {

// Waits until the library is ready. If a unit failed, text names it, cut to size.
OUTSIDE_API MgErr WaitJQDLLReady(CJQClient* client, OrNull<char*> text, int32_t size);
OUTSIDE_API [[nodiscard]] MgErr ReserveEPDS(uint32_t entryPointIndex, CJQClient* client, EPDSRecord* record);
// sets an input to the value that the unit itself has for it
OUTSIDE_API MgErr CopyDefForJQDLL(const EPDSRecord* record, int32_t terminal);
OUTSIDE_API MgErr CallKQFromDll(uint32_t entryPointIndex, CJQClient* client, const EPDSRecord* record);
OUTSIDE_API MgErr ReleaseEPDS(uint32_t entryPointIndex, CJQClient* client, const EPDSRecord* record);
OUTSIDE_API void ReleaseThreadEC();  // call on a thread that makes no further calls

}
