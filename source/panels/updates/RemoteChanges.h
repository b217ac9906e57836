// Changes of units on their way between this engine and those who mirror them: development hosts, panels and remote debuggers.
#pragma once
#include "components/Forward.h"
#include "objects/remote/RemoteObj.h"
#include "text/streams/BinDataReader.h"
#include <span>

class BinDataWriter;

// Those that could be the same update have the same key. 0: no other one is. Null is no update, here as below.
uint32_t KeyOfUpdate(OrNull<const fq::jq::remoteobject::RTransaction*> transaction);
uint32_t KeyOfUpdate(uint32_t targetRef, OrNull<const fq::jq::remoteobject::AsyncMethod*> method);
// Whether the newer one, which may be null like the queued one, tells nothing more: values are fetched when they are sent.
bool IsSameUpdate(OrNull<const fq::jq::remoteobject::RTransaction*> queued, OrNull<const fq::jq::remoteobject::RTransaction*> newer);
bool IsSameUpdate(OrNull<const fq::jq::remoteobject::AsyncMethod*> queued, OrNull<const fq::jq::remoteobject::AsyncMethod*> newer);

// Two changes of one unit's run state as one, which leads to the same. Null: either is something else. std::bad_alloc
CountedPtr<fq::jq::remoteobject::RTransaction> JoinRunStates(OrNull<const fq::jq::remoteobject::RTransaction*> queued,
                                                             OrNull<const fq::jq::remoteobject::RTransaction*> newer);

// What they answer is the object that changes. Null: it has gone.
fq::jq::remoteobject::RemoteObj* WriteChange(BinDataWriter& writer, const fq::jq::remoteobject::RTransaction& transaction,
                                             OrNull<const fq::jq::remoteobject::RChannel*> channel);
fq::jq::remoteobject::RemoteObj* WriteChange(BinDataWriter& writer, uint32_t targetRef, const fq::jq::remoteobject::AsyncMethod& method,
                                             const JQContext* context, OrNull<const fq::jq::remoteobject::RChannel*> channel);

struct ValueOfElement {
    uint32_t ref;  // of the unit's execution
    int32_t element;
};
bool IsValue(const fq::jq::remoteobject::RMethod& method, int32_t* element);  // of an element

// Carries out what a message has brought, here and in all other mirrors of the objects.
class ReceivedChanges {
public:
    using MaySend = bool (*)(const fq::jq::remoteobject::RMethod& method);  // who has sent them. Null: any
    ReceivedChanges(std::span<const uint8_t> data, const JQContext* context, fq::jq::remoteobject::RChannel& channel,
                    OrNull<MaySend> maySend = nullptr)
        : m_input(data.data(), uint32_t(data.size())), m_domain(reinterpret_cast<uint32_t>(context)), m_channel(channel), m_maySend(maySend) {}

    BinDataReader& Reader() { return m_reader; }
    MgErr TakeTransaction();
    MgErr TakeMethod();
    const std::vector<ValueOfElement>& Values() const { return m_values; }  // that it has set

private:
    void Note(uint32_t ref, fq::jq::remoteobject::RemoteObj* object, const fq::jq::remoteobject::RMethod& method);

    std::vector<ValueOfElement> m_values;
    MemInputBuf m_input;
    BinDataReader m_reader{&m_input, GetNonSwappingEndianizer()};
    const uint32_t m_domain;
    fq::jq::remoteobject::RChannel& m_channel;
    const MaySend m_maySend;
};
