#include "host/downloads/Hierarchy.h"
#include "classes/library/DispatchTargets.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "exec/dataspace/DataSpace.h"
#include "host/messages/PacketBuilder.h"
#include "libraries/JQLibrary.h"
#include "linker/graph/LinkTable.h"
#include "types/core/variants/DataVersion.h"
#include "types/core/variants/JQDataWriter.h"
#include "units/CallerCalleeIter.h"
#include "units/graph/KQLinkObj.h"
#include <set>

static bool IsProxy(const Gexon* unit) { return unit->Kind() == kPxCallerKQ || unit->Kind() == kPxCalleeKQ; }

int32_t HierCallerCount(Gexon* unit)
{
    std::set<Gexon*> callers;
    CollectDispatchTargetsForDownload(unit, &callers);
    const auto add = [&](Gexon* caller) {
        if (caller && !IsProxy(caller))
            callers.insert(caller);
    };
    for (CallerListIter caller(unit, true); caller.GetKQ(); caller.NextKQ())
        add(caller.GetKQ());
    if (unit->m_linkObj)
        for (const LinkRef* ref : unit->m_linkObj->GetRefdBy())
            if (const LinkObj* const refer = ref->GetRefer(); refer && refer->InheritsFrom(kAnyKQLinkObjType) && refer != unit->m_linkObj)
                add(GetKQFromLinkObj(refer));
    return int32_t(callers.size());
}

static bool IsTopOfHierarchy(LinkObj* object)
{
    if (object->InheritsFrom(JQLibrary::kType))
        return true;
    Gexon* const unit = object->InheritsFrom(kAnyKQLinkObjType) ? GetKQFromLinkObj(object) : nullptr;
    return unit && !unit->IsClone() && !IsProxy(unit) && HierCallerCount(unit) == 0;
}

// Returns the objects in the order of the link table.
static std::vector<LinkObj*> ObjectsOfHierarchies(const JQContext* context)
{
    const AutoLinkObjFlags marks(2, AutoLinkObjFlags::kTransient);
    for (LinkObjIterator object(DownLoadableLinkObj::kType); object.More(); object.Next())
        if (object.Current()->Identity().GetContext() == context && IsTopOfHierarchy(object.Current()))
            object.Current()->MarkApp(marks.Flag(0), marks.Flag(1));
    std::vector<LinkObj*> marked;
    for (LinkObjIterator object(DownLoadableLinkObj::kType); object.More(); object.Next())
        if (object.Current()->HasFlags(marks.Flag(0)))
            marked.push_back(object.Current());
    return marked;
}

// -- One object

static void WriteSignature(JQDataWriter& writer, const Gexon* unit, int32_t kind)
{
    const JQGuidType signature = GetKQSignature(unit, kind);
    writer.WriteBytes(&signature, sizeof signature);
}

static void WriteDigest(JQDataWriter& writer, const MD5Digest& digest)
{
    uint8_t clear[16];
    RevealScrambledDigest(&digest, clear);
    writer.WriteBytes(clear, sizeof clear);
}

static void WriteUnit(JQDataWriter& writer, Gexon* unit)
{
    writer.WriteI16(unit->Kind());
    writer.WriteU32(unit->m_hostWords[0]);
    writer.WriteU32(bool(unit->m_flags5 & kKQKeptForHost));
    writer.WriteI32(HierCallerCount(unit));
    writer.WriteI32(CalleeListIter(unit).CountKQs());
    const DSHeader none = {};
    const DSHeader& header = unit->m_execution.dataBlock ? *unit->m_execution.dataBlock->Header() : none;
    for (const uint32_t count : {header.clumpCount, uint32_t(header.afterProbeCount), uint32_t(header.debugNodeCount),
                                 uint32_t(header.listHCount), uint32_t(header.fpElementCount)})
        writer.WriteU32(count);
    WriteSignature(writer, unit, 0);
    WriteDigest(writer, kDefaultPassword);  // units in this engine have no password
    WriteSignature(writer, unit, 2);
}

static void WriteObject(JQDataWriter& writer, LinkObj* object)
{
    const LinkIdentity& own = object->Identity();
    const LinkIdentity toldIdentity(own.GetName(), own.GetContext(), static_cast<DownLoadableLinkObj*>(object)->PathForHost());
    OrThrow(toldIdentity.Flatten(&writer, nullptr));
    const bool isUnit = object->InheritsFrom(kAnyKQLinkObjType);
    writer.Write4Char(isUnit ? kAnyKQLinkObjType : object->GetType());
    writer.WriteI32(static_cast<DownLoadableLinkObj*>(object)->GetEjqChannel());
    if (isUnit) {
        WriteUnit(writer, OrThrow(GetKQFromLinkObj(object)));
    } else if (object->InheritsFrom(JQLibrary::kType)) {
        WriteDigest(writer, static_cast<JQLibrary*>(object)->Password());
    } else {
        DBG_REPORT(kDWarnInternal, "SendHierInfo: Don't know how to send info for " << object->GetType());
        OrThrow(kArgErr);
    }
    OrThrow(writer.GetError());
}

void BuildHierarchy(PacketBuilder& packet)
{
    RTProtocol& protocol = packet.Protocol();
    const std::vector<LinkObj*> objects = ObjectsOfHierarchies(protocol.Context());
    if (objects.empty())
        protocol.hierarchyWord = 0;

    TailBuf output;
    JQDataWriter writer(&output, gJQAPIVersion, GetNonSwappingEndianizer());
    writer.WriteU32(0);  // the length, which is filled in at the end
    writer.WriteU32(protocol.hierarchyWord);
    writer.WriteU32(uint32_t(objects.size()));
    for (LinkObj* object : objects)
        WriteObject(writer, object);
    OrThrow(writer.GetError());
    packet.TakeTail(&output);
    WriteBE32(&packet.Header() + 1, packet.Header().tailLength - sizeof(uint32_t));
}
