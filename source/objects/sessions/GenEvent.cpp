#include "objects/sessions/GenEvent.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "core/times/Clock.h"
#include "objects/ObjMgrImports.h"
#include "objects/RefObject.h"
#include "text/strings/StringUtils.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/core/DSTM.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/texts/TDString.h"

// The types

static TDR Named(const TDR& type, const TDR& namesake)
{
    TDW copy = type.CloneOrCheckOut();
    return copy && copy.SetName(namesake.GetNameAttr()) == kNoErr ? TDR(copy) : TDR();
}

// Returns the field's type as programs that wait for the event see it. The data of a pointer are stored in the record itself.
static TDR DataTypeOf(const TDR& param)
{
    switch (param.GetTypeCode()) {
    case kTCCStr:
    case kTCPStr: return Named(GetStringTD(), param);
    case kTCPtrTo: return Named(TDRPtrTo(param).GetEltTD(), param);
    default: return param;
    }
}

static MgErr Append(TDWCluster& cluster, const TDR& field) { return field ? cluster.AppendEltTD(field) : kMemErr; }

OMRCGenEvent::OMRCGenEvent(int32_t itsEventCode) : OMRCEvent("", itsEventCode)
{
    constexpr uint32_t kOfRefnum = 0x40000000;
    eventCode = itsEventCode | kOfRefnum;
    eventFlags = kOfRefnum;
}

MgErr OMRCGenEvent::SetParamType(const TDRCluster& params)
{
    constexpr uint32_t kNoData = 4;  // number of arguments that precede the data
    if (!params)
        return kArgErr;
    TDWCluster data(nullptr), library(nullptr);
    for (uint32_t i = kNoData; i < params.GetNumElts(); i++) {
        const TDR param = params.GetEltTD(i);
        const MgErr err = Append(data, DataTypeOf(param));
        if (err || (Append(library, param.GetTypeCode() == kTCPtrTo ? DataTypeOf(param) : param) != kNoErr))
            return kMemErr;
    }
    m_dataType = TDRCluster(data);
    m_libraryType = TDRCluster(library);
    return m_dataType && m_libraryType ? kNoErr : kMemErr;
}

static TDR TypeOf(const GMEventParam& param, OrNull<const DSTM*> map)
{
    const TDR type = param.type & GMEventParam::kOfTypeMap       ? (map ? map->GetTME(param.type & ~GMEventParam::kOfTypeMap).GetTD() : TDR())
                     : param.type & GMEventParam::kCString       ? GetCStrTD()
                     : param.type & GMEventParam::kPascalString  ? GetPStrTD()
                                                                 : GetOldTDTableEntryHack(param.type);
    if (!type)
        return TDR();
    TDW named = param.isByPointer ? TDW(TDWPtrTo(type, param.name).GetTDImpPtr()) : type.CloneOrCheckOut();
    return named && (!param.name || named.SetName(param.name) == kNoErr) ? TDR(named) : TDR();
}

MgErr BuildEventParamCluster(const GMEventParam* params, OrNull<const DSTM*> map, int32_t count, TDR* out)
{
    if (!params || !out)
        return kArgErr;
    return CodeOf([&]() -> MgErr {
        TDWCluster cluster(nullptr);
        for (int32_t i = 0; i < count; i++)
            if (const MgErr err = Append(cluster, TypeOf(params[i], map)))
                return err;
        *out = TDR(cluster);
        return *out ? kNoErr : kMemErr;
    });
}

// Firing

static MgErr CopyField(const TDR& libraryType, const void* source, const TDR& type, void* datum)
{
    const char* const text = *static_cast<const char* const*>(source);
    switch (libraryType.GetTypeCode()) {
    case kTCCStr: return text ? LStrFromPtr(static_cast<LStrHandle*>(datum), strlen(text), text) : kNoErr;
    case kTCPStr: return text ? LStrFromPtr(static_cast<LStrHandle*>(datum), uint8_t(text[0]), text + 1) : kNoErr;
    default: return type.CopyData(source, datum, nullptr, 0);
    }
}

static MgErr CopyFields(const TDRCluster& libraryType, OrNull<const void*> source, const TDRCluster& type, OrNull<void*> datum)
{
    if (!source && type.GetNumElts())
        return kMemErr;
    for (uint32_t i = 0; i < type.GetNumElts(); i++)
        if (CopyField(libraryType.GetEltTD(i), libraryType.GetEltDataPtr(i, source), type.GetEltTD(i), type.GetEltDataPtr(i, datum)))
            return kMemErr;
    return kNoErr;
}

namespace {
// Programs that wait for events of a session are found by an object like this.
struct EventSender : RefObject {
    EventSender(uint32_t session, const TDROMId& id) : RefObject(kRefObjUserDefined)
    {
        const ThMutexHolder hold(gRefObjMutex);
        OrThrow(AllocRefObjSessions(this, 1));
        SetRefObjSession(this, session, 0);
        SetRefObjSessionId(this, id, 0);
    }
    ~EventSender()
    {
        const ThMutexHolder hold(gRefObjMutex);
        FreeRefObjSessions(this);
    }
};
}  // namespace

MgErr OMRCGenEvent::Fire(uint32_t session, const TDROMId& id, OrNull<void*> eventData)
{
    if (!m_dataType)
        return kMemErr;
    return CodeOf([&]() -> MgErr {
        IObjMgrImports& events = Component<IObjMgrImports>::Get();
        EventSender ownSender(session, id);
        RefObject* sender = &ownSender;
        if (!events.ShouldGenerateEvent(id.GetKind(), eventCode, &sender))
            return kArgErr;
        AutoDSPtr<void*> datum(OrThrow(DSNewPClr(std::max(m_dataType.DataSize(), 1))));
        if (const MgErr err = CopyFields(m_libraryType, eventData ? *static_cast<void**>(eventData) : nullptr, m_dataType, datum)) {
            ReleaseDatum(m_dataType, datum);
            return err;
        }
        events.CreateAndOccurEvent(MilliSecs(), id.GetKind(), eventCode, datum.Detach(), session, m_dataType, sender);
        return kNoErr;
    });
}
