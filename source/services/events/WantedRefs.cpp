#include "services/events/WantedRefs.h"
#include "components/IAppServerExec.h"
#include "core/DebugStream.h"
#include "types/kinds/containers/TDArray.h"

static MgErr CollectOfCluster(const TDRCluster& type, const void* value, WantedRefs* refs)
{
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        if (const MgErr err = CollectRefs(type.GetEltTD(i), type.GetEltDataPtr(i, value), refs))
            return err;
    return kNoErr;
}

static MgErr CollectOfArray(const TDRArray& type, const void* value, WantedRefs* refs)
{
    if (type.GetNumDims() != 1) {
        DBG_REPORT(kDWarn, "bad event reg array dims");
        return kArgErr;
    }
    const UHandle array = *static_cast<const UHandle*>(value);
    const int32_t count = array && *array ? *reinterpret_cast<const int32_t*>(*array) : 0;
    const TDR element = type.GetEltTD();
    const auto* each = count > 0 ? static_cast<const uint8_t*>(type.GetFirstEltPtr(array)) : nullptr;
    for (int32_t i = 0; i < count; i++, each += element.DataSize())
        if (const MgErr err = CollectRefs(element, each, refs))
            return err;
    return kNoErr;
}

MgErr CollectRefs(const TDR& typeOrNone, const void* valueOrSource, WantedRefs* refsInOut)
{
    switch (typeOrNone.GetTypeCode()) {
    case kTCCluster: return CollectOfCluster(TDRCluster(typeOrNone), valueOrSource, refsInOut);
    case kTCArray: return CollectOfArray(TDRArray(typeOrNone), valueOrSource, refsInOut);
    case kTCRefnum: refsInOut->push_back(*static_cast<const uint32_t*>(valueOrSource)); return kNoErr;
    case kTCNone: refsInOut->push_back(uint32_t(uintptr_t(valueOrSource))); return kNoErr;
    default: break;
    }
    if (typeOrNone.GetTypeCode() == kTCArrayInterface)
        DBG_REPORT(kDWarnInternal, "DynEventRegAux : array interface not handled");
    else
        DBG_REPORT(kDWarn, "bad event reginfo");
    return kArgErr;
}

MgErr CheckEventSource(const EventKind& kind, EventRef ref)
{
    constexpr uint32_t kOfApplication = 1, kOfUnit = 2, kOfPanelItem = 4;
    constexpr uint32_t kOwn = ~0u;
    IAppServerExec& server = Component<IAppServerExec>::Get();
    if (!Component<IAppServerExec>::IsProvided())
        return kNotSupportedErr;
    if (kind.source != kPanelEvents)
        return kNoErr;
    switch (kind.flags) {
    case kOfUnit: return ref == kOwn || server.TargetDS(ref) ? kNoPanelEventsErr : kBadKQRefErr;
    case kOfPanelItem: return kNotInThisSystemErr;
    case kOfApplication: return ref == kOwn || server.GetContextFromAppRef(ref) ? kNoErr : kBadAppRefErr;
    }
    return kNoErr;
}
