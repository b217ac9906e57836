/*
 * Adds entries to the target's error log, and packs the entries that a host hasn't fetched yet
 * into a packet for it. Other functions here look for missing dependencies in the link objects of
 * a unit and its data space, and log each one at level 0. For a start-up application this is done
 * for the units opened from its file, together with the reasons why they are broken. The log
 * itself is kept by RtLog; this code works on a copy of its list while it fills a packet.
 */
#include "host/notices/TargetErrorLog.h"
#include "context/JQContext.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "files/paths/PathFunctions.h"
#include "host/connection/RTProtocol.h"
#include "linker/graph/LinkTable.h"
#include "links/external/DSToExtFuncLinkRef.h"
#include "net/PacketBlocks.h"
#include "platform/RtLog.h"
#include "text/strings/CString.h"
#include "units/Gexon.h"
#include "units/graph/BrokenReasons.h"
#include "units/graph/DSLinkObj.h"
#include "units/graph/KQLinkObj.h"
#include <cstdio>
#include <cstring>
#include <memory>

namespace {
struct DeleteLog {
    void operator()(RtLogList* list) const { RtLog_listDelete(list); }
};
using LogCopy = std::unique_ptr<RtLogList, DeleteLog>;
}  // namespace

MgErr EJQLog(int32_t level, int32_t code, OrNull<const char*> text)
{
    constexpr uint32_t kThisEngine = 41, kWorst = 3;
    // The conversion to unsigned makes negative levels large, so one comparison handles both ends:
    // 2 stays 2, while 7 and -1 become 3.
    const uint32_t severity = uint32_t(level) < kWorst ? uint32_t(level) : kWorst;
    return RtLog_listLog(severity, code, kThisEngine, text, nullptr) ? kMemErr : kNoErr;
}

MgErr EJQLogUnloadingLib(const void* library)
{
    // The text needs at most 17 characters, 16 hexadecimal digits and the terminating null, which
    // is 34 bytes.
    char text[40];
    std::snprintf(text, sizeof text, "Unloading Handle=%lx", reinterpret_cast<unsigned long>(library));
    return EJQLog(2, kHandleErr, text);
}

// Returns how many errors were logged after the given one. Called for each message about a unit.
int32_t HasTargetErrors(uint32_t lastFetchedOrNone) { return RtLog_countAfter(lastFetchedOrNone); }

// -- The package

static constexpr uint32_t kHeaderSize = 100, kLengthPlace = 96;

// Writes the length in 4 bytes and then the text without its terminating null, and returns the
// place after it: "abc" takes 7 bytes.
static uint8_t* WriteText(uint8_t* at, const char* text)
{
    const auto length = uint32_t(std::strlen(text));
    WriteBE32(at, length);
    std::memcpy(at + 4, text, length);
    return at + 4 + length;
}

static void WriteEntries(const RtLogList* list, uint8_t* at)
{
    const int32_t count = RtLog_listMessageCount(list);
    WriteBE32(at, uint32_t(count));
    at += 4;
    for (int32_t i = 0; i < count; i++) {
        const RtLogMessage& entry = *RtLog_listMessage(list, i);
        // The host reads these seven words by position, so their order is part of the format. With
        // the lengths of the two texts, an entry takes 28 + 8 = 36 bytes plus the characters.
        for (const uint32_t word : {entry.time[0], entry.time[1], entry.time[2], entry.time[3], uint32_t(entry.code), entry.source, entry.severity}) {
            WriteBE32(at, word);
            at += 4;
        }
        at = WriteText(WriteText(at, RtLog_listMessageInfo(list, i)), RtLog_listMessageContext(list, i));
    }
}

void PackageTargetErrorLog(UHandle packetWithHeader, uint32_t* size, uint32_t* fetchedInOut)
{
    constexpr uint32_t kEntrySize = 44;  // hosts expect 8 bytes more for each entry than it needs
    const LogCopy list(RtLog_listCopy(fetchedInOut));
    if (!list)
        DBG_REPORT(kDWarn, "RtLog copy failed");
    // With 2 entries and a string count of 30, this is 4 + 2 * 44 + 30 = 122 bytes. Without a
    // list, just the number of entries is sent.
    const uint32_t length = list ? 4 + uint32_t(RtLog_listMessageCount(list.get())) * kEntrySize + RtLog_listStringCount(list.get()) : 4;
    const bool fits = SetPacketSize(packetWithHeader, kHeaderSize + length, size) == kNoErr;
    // Written even if the packet couldn't grow, so the caller has to pass a packet that already
    // holds the 100 bytes of the header.
    WriteBE32(*packetWithHeader + kLengthPlace, fits ? length : 0);
    if (!fits) {
        *size = kHeaderSize;
        return;
    }
    // WriteEntries doesn't fill the 8 extra bytes per entry, which are left at the end of the
    // packet as zeros. Without a list, this also writes the number of entries, 0.
    std::memset(*packetWithHeader + kHeaderSize, 0, length);
    if (list)
        WriteEntries(list.get(), *packetWithHeader + kHeaderSize);
}

// -- Missing functions and libraries

static bool HasNoFunction(const LinkRef* ref)
{
    // A function's object can exist although its library wasn't loaded, so the address is tested
    // too. The cast gives null for a missing object as well as for one of another type.
    const auto* const function = dynamic_cast<const ExtFuncLinkObj*>(ref->GetRefee());
    return !function || !function->Address();
}

// Returns the error for a library that can't be found. The library of tags is installed separately, and users know another error for it.
static int32_t MissingFunctionCode(const LinkRef* ref)
{
    const ConstPath path = ref->GetPath();
    const std::string file = path ? path->Name() : std::string();
    // Removes the last extension, so that "fqtagjq.so" and "FQTagJQ.dll" both match. Without a
    // dot, rfind gives npos and the whole name is compared.
    const std::string name = file.substr(0, file.rfind('.'));
    return StrCaseCmp(name.c_str(), "fqtagjq") ? kMissingExternalErr : kTagEngineMissingErr;
}

static MgErr LogMissing(const LinkRef* ref, int32_t code) { return EJQLogLevel0(code, ref->Identity().GetDelimitedName().c_str()); }

MgErr LogMissingDependencies(const LinkIdentity& identity)
{
    // Later results replace earlier ones, so one lost entry doesn't stop the others from being
    // logged. If neither object is found, nothing is logged and the result is kNoErr.
    MgErr err = kNoErr;
    if (LinkObj* const unit = LinkObjFindByName(identity, kAnyKQLinkObjType))
        for (const LinkRef* ref : unit->GetRefs())
            if (!ref->GetRefee())
                err = LogMissing(ref, kNotInMemoryErr);
    if (LinkObj* const data = LinkObjFindByName(identity, kDSLinkObjType))
        for (const LinkRef* ref : data->GetRefs()) {
            // References to functions need their own test and error code; for others it is enough
            // that the object exists.
            const bool isFunction = ref->InheritsFrom(DSToExtFuncLinkRef::kType);
            if (isFunction ? HasNoFunction(ref) : !ref->GetRefee())
                err = LogMissing(ref, isFunction ? MissingFunctionCode(ref) : int32_t(kNotInMemoryErr));
        }
    return err;
}

MgErr LogKQLoadErrors(Gexon* unit)
{
    const bool canRun = unit->m_execution.GetKQExecState();
    return canRun || !unit->m_linkObj ? kNoErr : LogMissingDependencies(unit->m_identity);
}

void LogReasons(const std::vector<std::string>& reasons)
{
    for (const std::string& reason : reasons) {
        DBG_REPORT(kDPrintf, reason.c_str());
        (void)EJQLogLevel0(kKQBadErr, reason.c_str());
    }
}

static bool IsOpenedFrom(const Gexon* unit, OrNull<ConstPath> application)
{
    return bool(unit->m_flags5 & kKQFromProgramFile) || FPathEqual(unit->m_identity.GetPath(), application);
}

MgErr LogStartupAppDependencies(JQContext* context, OrNull<ConstPath> application)
{
    if (RTProtocol* const protocol = context->GetRTProtocol())
        protocol->hierarchyWord = 1;
    MgErr err = kNoErr;
    std::vector<std::string> reasons;
    // Stops after the first unit whose last entry couldn't be logged. The reasons are collected
    // over all units visited, that one included, and are logged after the loop even then.
    for (Gexon* unit = context->FirstKQ(); unit && !err; unit = unit->m_testSet.next)
        if (IsOpenedFrom(unit, application)) {
            err = LogMissingDependencies(unit->m_identity);
            (void)GetKQBrokenReasons(unit, &reasons);  // an error leaves the reasons that were found until then
        }
    LogReasons(reasons);
    return err;
}
