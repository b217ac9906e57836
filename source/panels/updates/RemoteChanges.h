// Changes of units, as sent between this engine and its mirrors: development hosts, panels and remote debuggers.
#pragma once
#include "components/Forward.h"
#include "objects/remote/RemoteObj.h"
#include "text/streams/BinDataReader.h"
#include <span>

class BinDataWriter;

// Return the same key for changes that could be the same update. 0: no other change is the same, for example if the change is null.
uint32_t KeyOfUpdate(OrNull<const fq::jq::remoteobject::RTransaction*> transaction);
uint32_t KeyOfUpdate(uint32_t targetRef, OrNull<const fq::jq::remoteobject::AsyncMethod*> method);
// Return true if the newer change adds nothing to the queued one, because values are only read when they are sent. Either may be null.
bool IsSameUpdate(OrNull<const fq::jq::remoteobject::RTransaction*> queued, OrNull<const fq::jq::remoteobject::RTransaction*> newer);
bool IsSameUpdate(OrNull<const fq::jq::remoteobject::AsyncMethod*> queued, OrNull<const fq::jq::remoteobject::AsyncMethod*> newer);

// Joins two changes of one unit's run state into one with the same effect. Returns null if either is something else. Throws
// std::bad_alloc.
CountedPtr<fq::jq::remoteobject::RTransaction> JoinRunStates(OrNull<const fq::jq::remoteobject::RTransaction*> queued,
                                                             OrNull<const fq::jq::remoteobject::RTransaction*> newer);

// Write a change, and return the object that it changes; null if the object has been deleted.
fq::jq::remoteobject::RemoteObj* WriteChange(BinDataWriter& writer, const fq::jq::remoteobject::RTransaction& transaction,
                                             OrNull<const fq::jq::remoteobject::RChannel*> channel);
fq::jq::remoteobject::RemoteObj* WriteChange(BinDataWriter& writer, uint32_t targetRef, const fq::jq::remoteobject::AsyncMethod& method,
                                             const JQContext* context, OrNull<const fq::jq::remoteobject::RChannel*> channel);

struct ValueOfElement {
    uint32_t ref;  // number of the unit's execution
    int32_t element;
};
bool IsValue(const fq::jq::remoteobject::RMethod& method, int32_t* element);  // true if the method sets an element's value

// Carries out the changes in a received message, and forwards them to all other mirrors of the objects.
class ReceivedChanges {
public:
    using MaySend = bool (*)(const fq::jq::remoteobject::RMethod& method);  // whether the sender may call it. Null: always
    ReceivedChanges(std::span<const uint8_t> data, const JQContext* context, fq::jq::remoteobject::RChannel& channel,
                    OrNull<MaySend> maySend = nullptr)
        : m_input(data.data(), uint32_t(data.size())), m_domain(reinterpret_cast<uint32_t>(context)), m_channel(channel), m_maySend(maySend) {}

    BinDataReader& Reader() { return m_reader; }
    MgErr TakeTransaction();
    MgErr TakeMethod();
    const std::vector<ValueOfElement>& Values() const { return m_values; }  // the values that were set

private:
    void Note(uint32_t ref, fq::jq::remoteobject::RemoteObj* object, const fq::jq::remoteobject::RMethod& method);

    std::vector<ValueOfElement> m_values;
    MemInputBuf m_input;
    BinDataReader m_reader{&m_input, GetNonSwappingEndianizer()};
    const uint32_t m_domain;
    fq::jq::remoteobject::RChannel& m_channel;
    const MaySend m_maySend;
};
