/*
 * Opens the units of a built library as entry points and lets threads of the host program run
 * them. Initialize first opens the library file in a context of its own, then creates an entry
 * point for each unit path. A host reserves a data space, may fill inputs with CopyDefForJQDLL,
 * calls the unit and releases the data space. A shared table ties each reserved header to its
 * client and entry point index, and calls whose record doesn't match it are refused.
 */
#include "app/clients/LibraryClient.h"
#include "app/AppInfo.h"
#include "app/start/StartUp.h"
#include "context/ContextApi.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/threads/Lock.h"
#include "core/threads/ThThread.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/OwnValues.h"
#include "exec/systems/ESystem.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/ResourceManager.h"
#include "server/refs/KQRef.h"
#include <cstring>
#include <unordered_map>

// Copies the strings because initialisation runs later, when the caller's list may be gone. A null
// string becomes an empty optional instead of being skipped, so positions still match the entry
// point indexes that hosts pass.
static std::vector<std::optional<std::string>> CopyOf(OrNull<const EntryPointList*> list)
{
    std::vector<std::optional<std::string>> strings;
    for (uint32_t i = 0; list && list->strings && i < list->count; i++)
        strings.push_back(list->strings[i] ? std::optional<std::string>(list->strings[i]) : std::nullopt);
    return strings;
}

CDLLClient::CDLLClient(const EntryPointList* list) : CJQClient(kLibraryClient), m_strings(CopyOf(list)), m_doesNotPump(list && list->doesNotPump) {}

CDLLClient::~CDLLClient()
{
    // Entry points go before the resource file and the context, because their units were opened
    // through that context.
    for (KQEntryPoint*& entryPoint : m_entryPoints)
        DisposeKQEntryPoint(&entryPoint);
    if (m_resourceFile)
        (void)RCloseFile(m_resourceFile);
    (void)CloseJQContextObj(&m_context);
}

// -- Initialisation

void CDLLClient::Initialize()
{
    // The client may have been made ready with an error before this call ran, for example when the
    // engine ends.
    if (IsReady())
        return;
    const MgErr err = CodeOf([&] {
        OrThrow(gAppInitializeErr);
        OpenLibrary();
        OpenUnits();
    });
    m_strings.clear();
    // Comes last: once the client is ready, other threads read the entry points and the error text
    // without a lock.
    BecomeReady(err);
}

void CDLLClient::OpenLibrary()
{
    constexpr JQContextFlags kFlags = kPrivateContext | kApplyChanges_NoParticipation | kRemoteDebugContext;
    // At least one unit path and the library's own file are needed.
    if (m_strings.size() < 2 || !m_strings.back())
        OrThrow(kUnspecifiedErr);
    const std::string& file = *m_strings.back();
    Path path = &m_path;
    OrThrow(FTextToPath(file.data(), int32_t(file.size()), &path));
    uint8_t name[256];
    CToPStr(file.c_str(), name);
    MgErr err = kNoErr;
    // Goes into the member before err is checked, so that the destructor closes the context after
    // a failure in a later step.
    m_context = OpenJQContextUnder(gMyComputerJQContext, name, kFlags, kContextOpen, false, nullptr, 1, &err);
    OrThrow(err);
    uint32_t flags = 0;
    OrThrow(GetAppFilesFlags(&m_path, &m_resourceFile, &flags));
    OrThrow(m_context->SetBoundFile(&m_path, m_resourceFile, flags));
}

void CDLLClient::OpenUnits()
{
    // Three strings, for example, give two entry points with indexes 0 and 1; the third string is
    // the library file.
    m_entryPoints.resize(m_strings.size() - 1);
    for (size_t i = 0; i < m_entryPoints.size(); i++) {
        OrThrow(m_strings[i] ? kNoErr : kArgErr);
        DBG_REPORT(kDPrintf, "Shared Library Entry Point String: " << m_strings[i]->c_str());
        // The first failure ends the loop. The unit's text is kept for WaitJQDLLReady before the
        // error is thrown on. A null string fails earlier, so it leaves no text.
        if (const MgErr err = CodeOf([&] { OpenUnit(*m_strings[i], &m_entryPoints[i]); })) {
            m_errorText = *m_strings[i];
            OrThrow(err);
        }
    }
}

void CDLLClient::OpenUnit(const std::string& pathInLibrary, KQEntryPoint** entryPoint) const
{
    PathRef path = m_path;
    path.Append(PathRef(pathInLibrary, PathRef::kStringDisplay));
    uint32_t ref = 0;
    OrThrow(KQRefGetByPath(m_context->GetImportedHandle(), &path, {.options = kKQRefTrusted | kKQRefReserve}, &ref));
    // The error is held back until the reference is released; throwing at once would leak it.
    const MgErr err = CreateKQEntryPoint(entryPoint, ref);
    (void)KQRefRelease(ref);  // the entry point holds a reference of its own
    OrThrow(err);
}

// -- Data spaces reserved by hosts. Each keeps its client alive, because the host may release it while the
// client is being removed.

namespace {

struct Reservation {
    JQClientPtr client;
    uint32_t index;
};

struct Reservations {
    Lock<"LibraryClient"> lock;
    std::unordered_map<const DSHeader*, Reservation> all;
};

// Never destroyed: a host may still hold a data space after the engine has ended.
Reservations& TheReservations()
{
    static Reservations& reservations = *new Reservations;
    return reservations;
}

}  // namespace

void CDLLClient::StopCalls()
{
    {
        const std::lock_guard hold(TheReservations().lock);  // waits for threads that still copy a value
        m_isStopped = true;
    }
    // A slot can be null if opening stopped before its unit was reached.
    for (KQEntryPoint* const entryPoint : m_entryPoints)
        if (entryPoint)
            entryPoint->Close();
}

// The cast holds only for library clients. Callers get the pointer from FindLibrary, which checks
// the kind, or from a reservation made with such a pointer.
static CDLLClient& LibraryOf(const JQClientPtr& client) { return static_cast<CDLLClient&>(*client); }

static JQClientPtr FindLibrary(const CJQClient* client)
{
    JQClientPtr found = FindJQClient(client);
    return found && found->Kind() == kLibraryClient ? found : nullptr;
}

// The header is used only as a key until the table confirms it. Client and index must match too: a
// data space reserved for index 2 isn't found with index 3, and its reservation stays.
static JQClientPtr FindReservation(uint32_t index, const CJQClient* client, OrNull<const EPDSRecord*> record, bool takes)
{
    if (!record || !record->header)
        return nullptr;
    Reservations& reservations = TheReservations();
    const std::lock_guard hold(reservations.lock);
    const auto found = reservations.all.find(record->header);
    if (found == reservations.all.end() || found->second.client.get() != client || found->second.index != index)
        return nullptr;
    // Copied before the erase, which destroys the table's own reference. The copy keeps the client
    // in existence until the caller has finished.
    JQClientPtr user = found->second.client;
    if (takes)
        reservations.all.erase(found);
    return user;
}

static MgErr Reserve(uint32_t index, const JQClientPtr& client, EPDSRecord* record)
{
    KQEntryPoint* const entryPoint = LibraryOf(client).EntryPoint(index);
    const TDR* const* types = nullptr;
    DSHeader* header = nullptr;
    if (!entryPoint)
        return kUnspecifiedErr;
    if (const MgErr err = ReserveKQEPDS(entryPoint, &header, &types))
        return err;
    if (!header) {
        DBG_REPORT(kDWarn, "NULL dsp but no error from ReserveKQEPDS()");
        return kUnspecifiedErr;
    }
    const MgErr err = CodeOf([&] {
        Reservations& reservations = TheReservations();
        const std::lock_guard hold(reservations.lock);
        reservations.all.insert_or_assign(header, Reservation{client, index});
    });
    // If the reservation can't be stored, the data space is given back at once, because the host
    // gets no record with which to release it.
    if (err) {
        (void)ReleaseKQEPDS(entryPoint, header);
        return err;
    }
    *record = {types, header->paramTable->Params(), header};
    return kNoErr;
}

MgErr ReserveEPDS(uint32_t entryPointIndex, CJQClient* client, EPDSRecord* record)
{
    if (!record)
        return kUnspecifiedErr;
    *record = {};
    const JQClientPtr found = FindLibrary(client);
    // The first call may block until the library is open. Whatever error the client has, the host
    // sees kUnspecifiedErr here; WaitJQDLLReady returns the actual one.
    return found && !found->WaitUntilReady() ? Reserve(entryPointIndex, found, record) : kUnspecifiedErr;
}

MgErr CopyDefForJQDLL(const EPDSRecord* record, int32_t terminal)
{
    if (!record || !record->header)
        return kNoErr;
    Reservations& reservations = TheReservations();
    // Held during the copy as well, so that ReleaseEPDS on another thread can't give back the data
    // space while its value is being written.
    const std::lock_guard hold(reservations.lock);
    const auto found = reservations.all.find(record->header);
    // false once the engine has ended
    const bool isThere = found != reservations.all.end() && LibraryOf(found->second.client).MayBeCalled();
    // With three terminals, 0 to 2 are valid. Any other number leaves the record as it is and
    // still returns kNoErr.
    if (!isThere || terminal < 0 || terminal >= record->header->paramTable->count)
        return kNoErr;
    DSHeader* const called = reinterpret_cast<DataSpace*>(record->header->callerWord)->Header();
    const FPDCOInfoTableEntry* const element = DSFPElementOfConnector(called, terminal);
    void* const value = record->params[terminal].value;
    if (element && value)
        (void)CopyOwnValue(called, element, value);  // after an error the element keeps its value
    return kNoErr;
}

MgErr CallKQFromDll(uint32_t entryPointIndex, CJQClient* client, const EPDSRecord* record)
{
    // The reservation stays in the table, so a host can run the unit several times with one
    // reserved data space.
    const JQClientPtr found = FindReservation(entryPointIndex, client, record, false);
    if (!found || !LibraryOf(found).MayBeCalled())  // the engine is ending, and closes the unit itself
        return kUnspecifiedErr;
    return CallKQEntryOnECTX(record->header, nullptr, found->ShouldPumpOSMsgs());
}

MgErr ReleaseEPDS(uint32_t entryPointIndex, CJQClient* client, const EPDSRecord* record)
{
    // Leaves the table before the data space is given back. In the other order, another thread
    // could be handed the same address, and this call would erase the new reservation. MayBeCalled
    // isn't asked, so a host can still release after the engine has stopped calls.
    const JQClientPtr found = FindReservation(entryPointIndex, client, record, true);
    if (!found)
        return kUnspecifiedErr;
    (void)ReleaseKQEPDS(LibraryOf(found).EntryPoint(entryPointIndex), record->header);
    return kNoErr;
}

void ReleaseThreadEC()
{
    constexpr int32_t kForGood = 1;
    if (ThThreadGetCurrent())
        ReleaseEntryPointEC(kForGood);
}

MgErr WaitJQDLLReady(CJQClient* client, OrNull<char*> text, int32_t size)
{
    const JQClientPtr found = FindLibrary(client);
    const MgErr err = found ? found->WaitUntilReady() : kUnspecifiedErr;
    // The unit's text is read only from a ready client, because the main thread may still be
    // writing it before then. A wait that ends early with an error therefore gives an empty text.
    const std::string message = !found ? "Invalid client" : err && found->IsReady() ? LibraryOf(found).ErrorText() : "";
    if (text && size > 0) {
        // strncpy writes no end mark when it cuts, so the last byte is set separately. With size
        // 8, "Invalid client" becomes "Invalid".
        std::strncpy(text, message.c_str(), size_t(size));
        text[size - 1] = 0;
    }
    return err;
}
