#include "remotecall/ParamVector.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "remotecall/Messages.h"
#include "server/members/Members.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariant.h"

static void FreeDescriptor(OrNull<void*> descriptor)
{
    if (!descriptor)
        return;
    for (char* const text : static_cast<ParamDescriptor*>(descriptor)->texts)
        if (text)
            DSDisposePtr(text);
    DSDisposePtr(descriptor);
}

static void FreeValue(JQObjParamRec* entry)
{
    if (!entry->data)
        return;
    (void)entry->type.DeflateDatum(entry->data, true);
    DSDisposePtr(std::exchange(entry->data, nullptr));
}

void ParamVector::DropValue(int32_t i) { FreeValue(&m_entries[size_t(i)]); }

void ParamVector::DropOutputs()
{
    for (JQObjParamRec& entry : m_entries)
        if (entry.flags & kParamIsRead)
            FreeValue(&entry);
}

ParamVector::~ParamVector()
{
    for (JQObjParamRec& entry : m_entries) {
        FreeValue(&entry);
        if (entry.flags & kParamHasPath)
            delete[] entry.path;
        FreeDescriptor(entry.descriptor);
    }
}

// -- Reading

struct ParamVector::Reading {
    TCPPacketInflateHelper& reader;
    SentTypes& types;
    const Kind kind;
    const uint32_t peerVersion;

    Reading(TCPPacketInflateHelper& itsReader, SentTypes& itsTypes, Kind itsKind, uint32_t version)
        : reader(itsReader), types(itsTypes), kind(itsKind), peerVersion(version)
    {
    }

    bool KnowsFlags() const { return peerVersion >= kFirstWithFlags; }
    bool IsOfMethod() const { return kind == kParameters || kind == kParametersWithOwnFlags; }
    bool AllHaveOwnFlags() const { return kind == kPropertiesWithOwnFlags || kind == kParametersWithOwnFlags; }

    void ReadFlags(JQObjParamRec* entry)
    {
        const auto flags = JQObjParamFlags(reader.ReadLong());
        entry->flags = (KnowsFlags() || AllHaveOwnFlags() ? flags : flags ? kParamIsRead : kParamIsWritten) & ~kParamHasPath;
        m_hasPath = KnowsFlags() && flags & kParamHasPath;
        if (!AllHaveOwnFlags() && !(KnowsFlags() && flags & kParamHasOwnFlagsAndDescriptor))
            return;
        const uint64_t own = peerVersion >= kFirstWithLongOwnFlags ? reader.ReadQuad() : reader.ReadLong();
        entry->ownFlagsHigh = uint32_t(own >> 32);
        entry->ownFlagsLow = uint32_t(own);
    }

    static char* CStrOf(TCPPacketInflateHelper& from)
    {
        uint8_t* const text = from.ReadPStr();
        if (!text || !text[0])
            return text ? DSDisposePtr(text), nullptr : nullptr;
        const uint32_t length = text[0];
        MoveBlock(text + 1, text, length);
        text[length] = 0;
        return reinterpret_cast<char*>(text);
    }

    void ReadDescriptor(JQObjParamRec* entry)
    {
        if (!KnowsFlags() || !(entry->flags & kParamHasOwnFlagsAndDescriptor) || !reader.ReadLong())
            return;
        auto* const descriptor = static_cast<ParamDescriptor*>(OrThrow(DSNewPClr(sizeof(ParamDescriptor))));
        entry->descriptor = descriptor;
        for (char*& text : descriptor->texts)
            text = CStrOf(reader);
        for (uint16_t& number : descriptor->numbers)
            number = uint16_t(reader.ReadLong());
    }

    void ReadProperty(JQObjParamRec* entry)
    {
        entry->id = reader.ReadLong();
        if (!m_hasPath && (KnowsFlags() || entry->id != ~0u))
            return;
        constexpr uint32_t kMostSteps = 16;  // each object on the way costs time and stack
        const uint32_t count = reader.ReadLong();
        if (!count || count - 1 > kMostSteps)
            OrThrow(kFailureErr);
        auto* const path = new uint32_t[count + 1];
        path[0] = count;
        for (uint32_t i = 1; i <= count; i++)
            path[i] = reader.ReadLong();
        entry->path = path;
        entry->flags |= kParamHasPath;
    }

    void ReadHeader(JQObjParamRec* entry)
    {
        ReadFlags(entry);
        ReadDescriptor(entry);
        if (!IsOfMethod())
            ReadProperty(entry);
    }

    // Returns whether the client's type is equivalent to ours, even if it is described in another way. Enums that the client only reads may
    // differ in size, because the reply has our type then.
    static bool Fits(const TDR& client, const TDR& ours, bool reads)
    {
        return IsLaidOutAs(client, ours) || (reads && client.HasEnum() && ours.HasEnum());
    }

    // Reads the type and the value. `size` is the size of both.
    SentTypePtr ReadValue(JQObjParamRec* entry, uint32_t size, const TDR& ours)
    {
        SentTypePtr sent = types.Read(reader, peerVersion);
        if (!sent || sent->flat.size() > size)
            OrThrow(kFailureErr);
        const auto typeSize = uint32_t(sent->flat.size());
        const TDR& client = sent->type;
        const bool takesClients = entry->flags & (kParamHasOwnFlags | kParamHasOwnFlagsAndDescriptor) || !ours || ours.IsVoid();
        if (!takesClients && !Fits(client, ours, entry->flags & kParamIsRead))
            OrThrow(kFailureErr);
        const TDR& type = takesClients ? client : ours;
        if (!reader.TakeRoomFor(type))
            OrThrow(kFailureErr);
        const TDR& sentAs = client.IsBool() && type.HasEnum() ? client : type;  // an enum would make its last item of a TRUE that is sent as 255
        void* const data = OrThrow(DSNewPClr(std::max(type.DataSize(), 1)));
        entry->type = type;
        entry->data = data;
        if (entry->flags & kParamIsRead)
            OrThrow(type.InflateDefData(data, kForNewDatum, kClearsFirst));
        else
            OrThrow(reader.UnFlattenData(sentAs, data, peerVersion, int32_t(typeSize), int32_t(size - typeSize), reader.Context(), false));
        // The reply describes the value by the client's own type if the layout is the same.
        return IsLaidOutAs(client, type) ? std::move(sent) : nullptr;
    }

private:
    bool m_hasPath = false;
};

MgErr ParamVector::Read(TCPPacketInflateHelper& reader, SentTypes& types, Kind kind, uint32_t peerVersion, int32_t countOrAny, int32_t optionalCountOrAny,
                        const TypeOf& typeOf)
{
    constexpr int32_t kMostEntries = 256;  // more than any object has properties. Other clients wait until all are read
    const auto count = int32_t(reader.ReadLong());
    if (count <= 0)
        return kMemErr;
    if (countOrAny >= 0 && count != countOrAny) {
        DBG_REPORT(kDPrintf, "ServerParamVectorRequest::InflateParamVector: expected " << countOrAny << ", got " << count << " entries");
        if (count > countOrAny || count < countOrAny - optionalCountOrAny)
            return kArgErr;
    }
    if (count > kMostEntries)
        return kFailureErr;
    return CodeOf([&] {
        m_entries.resize(size_t(count));  // the reply has the same number of entries
        m_clientTypes.resize(m_entries.size());
        Reading reading(reader, types, kind, peerVersion);
        for (int32_t i = 0; i < count; i++) {
            JQObjParamRec& entry = m_entries[i];
            reading.ReadHeader(&entry);
            const uint32_t size = reader.ReadLong();
            if (size > uint32_t(reader.Left()))
                OrThrow(kFailureErr);
            if (size)
                m_clientTypes[i] = reading.ReadValue(&entry, size, typeOf(entry, i));
            reader.Skip(size);
        }
        return reader.HasFailed() ? kFailureErr : kNoErr;
    });
}

// -- The reply

static void PutProperty(TCPServerPacket& packet, const JQObjParamRec& entry)
{
    if (!(entry.flags & kParamHasPath)) {
        packet.PutLong(entry.id);
        return;
    }
    packet.PutLong(~0u);
    for (uint32_t i = 0; i <= entry.path[0]; i++)
        packet.PutLong(entry.path[i]);
}

int32_t ParamVector::PutEntry(TCPServerParamPacket& packet, uint32_t peerVersion, int32_t i) const
{
    const JQObjParamRec& entry = m_entries[i];
    const SentType* const sent = m_clientTypes[i].get();
    const TDR& type = sent ? sent->type : entry.type;
    int32_t size = 0;
    if (entry.data && type) {
        size = sent ? packet.PutBytes(sent->flat) : packet.PutTypeDescriptor(type, peerVersion);
        if (entry.flags & kParamIsRead)
            size += packet.PutData(entry.data, type, peerVersion);
    }
    return size + packet.Align2();
}

void ParamVector::Put(TCPServerParamPacket& packet, uint32_t peerVersion, OrNull<const Outcome*> outcome, bool hasOwnFlags) const
{
    const bool wholeFlags = hasOwnFlags || peerVersion >= kFirstWithFlags;
    packet.PutLong(uint32_t(Count()));
    if (outcome) {
        packet.PutLong(outcome->failingIndex);
        packet.PutLong(uint32_t(outcome->error));
    }
    for (int32_t i = 0; i < Count(); i++) {
        packet.PutLong(wholeFlags ? m_entries[i].flags : m_entries[i].flags & kParamIsRead);
        if (outcome)
            PutProperty(packet, m_entries[i]);
        packet.PutLong(packet.GetParamSize(uint32_t(i)));
        packet.SetParamSize(uint32_t(i), PutEntry(packet, peerVersion, i));
    }
    if (outcome && peerVersion >= kFirstWithFlags)
        packet.PutPStr(outcome->text);
}
