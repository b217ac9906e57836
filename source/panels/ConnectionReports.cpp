#include "panels/ConnectionReports.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/times/Uptime.h"
#include "panels/serving/FPServerConnection.h"
#include "panels/viewers/RemoteFPObserver.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/variants/DataPtr.h"
#include "units/Gexon.h"
#include <cstring>

namespace {

// The clusters of the reports, laid out as programs have them.
struct FPConnStatus {
    LStrHandle unitName, remoteName, userName;
    int32_t port;
    FPObserver::Status status;
    uint32_t unused;
    ATime128 created, statusTime, controlEnd;
};
static_assert(sizeof(FPConnStatus) == 72);

struct FPNetLoadEntry {
    ATime128 start;
    uint32_t interval;
    UHandle bytes;  // the number of intervals, then one number for each
};
struct FPNetLoad {
    LStrHandle unitName, remoteName;
    int32_t port;
    uint32_t unused;
    FPNetLoadEntry sent, received;
};
static_assert(sizeof(FPNetLoad) == 64);

struct Viewing {
    FPServerConnectionPtr connection;
    const RemoteFPObserver* observer;  // null for the client's connection as a whole
    std::string unitName;
};

}  // namespace

static std::vector<Viewing> ViewingBy(const FPServerConnectionPtr& connection)
{
    std::vector<Viewing> all;
    (void)connection->units.Any([&](const ServedUnit& served) {
        if (const RemoteFPObserver* const observer = FindRemoteFPObserver(served.unit, connection.get()))
            all.push_back({connection, observer, served.name});
        return false;
    });
    return all;
}

template <class Element, class Fill> static MgErr FillArray(const TDR& type, UHandle* array, const std::vector<Viewing>& all, Fill fill)
{
    constexpr uint32_t kFirst = 8;
    if (const MgErr err = DataPtr(array, type).SetNumElts(int32_t(all.size())))
        return err;
    // **array is read anew each time: filling an element allocates memory, which can move the array.
    for (size_t i = 0; i < all.size(); i++)
        fill(all[i], reinterpret_cast<Element*>(**array + kFirst)[i]);
    return kNoErr;
}

static std::string AddressOf(const FPServerConnection& connection)
{
    uint8_t text[256] = {};
    (void)NCAddrToStr(&connection.Peer(), text, true);  // looking up a name can take seconds
    return StdStringFromPStr(text);
}

static ATime128 SecondsToTimestamp(uint32_t seconds) { return ATime128::FromParts(seconds, 0); }

// -- Connections

static void FillStatus(const Viewing& viewing, FPConnStatus& status)
{
    constexpr ATime128 kNever = ATime128::FromParts(INT64_MIN, 0);
    const RemoteFPObserver& observer = *viewing.observer;
    OrThrow(ConvertStdStringToLStr(viewing.unitName, &status.unitName));
    OrThrow(ConvertStdStringToLStr(AddressOf(*viewing.connection), &status.remoteName));
    OrThrow(ConvertStdStringToLStr(viewing.connection->ClientName(), &status.userName));
    status.port = viewing.connection->Peer().port;
    status.status = observer.GetStatus();
    status.created = SecondsToTimestamp(UptimeToSecs(observer.CreateTime()));
    status.statusTime = SecondsToTimestamp(UptimeToSecs(observer.StatusTime()));
    status.controlEnd = observer.deadline == RemoteFPObserver::kNoDeadline ? kNever : SecondsToTimestamp(UptimeToSecs(observer.deadline));
}

static MgErr Report(const std::vector<Viewing>& all, UHandle* array) { return FillArray<FPConnStatus>(GetFPConnStatusTD(), array, all, FillStatus); }

MgErr FPGetConnectionStatus(UHandle* array)
{
    return CodeOf([&] {
        std::vector<Viewing> all;
        for (const FPServerConnectionPtr& connection : AllFPConnections())
            for (Viewing& viewing : ViewingBy(connection))
                all.push_back(std::move(viewing));
        return Report(all, array);
    });
}

MgErr KQConnectionStatus(const Gexon* unit, UHandle* array, OrNull<int32_t*> active)
{
    return CodeOf([&] {
        std::vector<Viewing> all;
        int32_t controller = -1;
        for (const Gexon* each : WithClones(unit))
            for (const PanelViewer& viewer : ViewersOf(each))
                if (FPServerConnectionPtr connection = HeldFPConnection(viewer.connection)) {
                    if (viewer.hasControl)
                        controller = int32_t(all.size());
                    all.push_back({connection, FindRemoteFPObserver(each, connection.get()), unit->m_identity.GetDelimitedName()});
                }
        if (active)
            *active = controller;
        return Report(all, array);
    });
}

// -- Traffic

static void FillLoad(const NetTraffic& traffic, uint32_t since, FPNetLoadEntry& entry)
{
    const NetTraffic::Load load = traffic.Since(SecsToUptime(since), UptimeInSecs(), gFP.netLoadInterval);
    entry.start = SecondsToTimestamp(UptimeToSecs(load.start));
    entry.interval = gFP.netLoadInterval;
    if (load.bytes.empty())
        return;
    const auto count = uint32_t(load.bytes.size());
    entry.bytes = OrThrow(DSNewHandle((count + 1) * sizeof count));
    std::memcpy(*entry.bytes, &count, sizeof count);
    std::memcpy(*entry.bytes + sizeof count, load.bytes.data(), count * sizeof count);
}

MgErr FPGetNetLoadData(uint32_t startSecondsSince1904, UHandle* array)
{
    return CodeOf([&] {
        std::vector<Viewing> all;
        for (const FPServerConnectionPtr& connection : AllFPConnections()) {
            if (connection->units.HadAny())  // other connections never got beyond connecting
                all.push_back({connection, nullptr, {}});
            for (Viewing& viewing : ViewingBy(connection))
                all.push_back(std::move(viewing));
        }
        return FillArray<FPNetLoad>(GetFPNetLoadTD(), array, all, [=](const Viewing& viewing, FPNetLoad& load) {
            const ClientTraffic& traffic = viewing.observer ? viewing.observer->traffic : viewing.connection->traffic;
            if (viewing.observer)
                OrThrow(ConvertStdStringToLStr(viewing.unitName, &load.unitName));
            OrThrow(ConvertStdStringToLStr(AddressOf(*viewing.connection), &load.remoteName));
            load.port = viewing.connection->Peer().port;
            FillLoad(traffic.sent, startSecondsSince1904, load.sent);
            FillLoad(traffic.received, startSecondsSince1904, load.received);
        });
    });
}
