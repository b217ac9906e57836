/*
 * Carries property and method calls to the peer that shows a panel, and brings the answers back.
 * SendAttrVector and SendMethod build a MemberRequest; Ask adds the peer's number for the object,
 * or a recipe for finding it, and passes the flattened request to the connection. The connection
 * lists the call under a number and sends it. When the answer arrives, FinishObjectCall finds the
 * call by that number, updates the table that pairs local and remote objects, and only then hands
 * the values to the waiting call.
 */
#include "panels/asking/ObjectCalls.h"
#include "core/ByteOrder.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/panel/ShownRefs.h"
#include "net/Connection.h"
#include "objects/JQObjClasses.h"
#include "panels/serving/FPServerConnection.h"
#include "remotecall/Messages.h"
#include "remotecall/RequestVector.h"
#include "server/CallFrame.h"
#include "server/objects/JQObjRef.h"
#include "server/refs/KQRef.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "units/Gexon.h"
#include <algorithm>
#include <cstring>

// -- Objects

static MgErr Describe(uint32_t local, JQObjReferenceInfo* info)
{
    JQObjRef* object = nullptr;
    if (const MgErr err = ResolveJQObjRef(local, &object))
        return err;
    // An object without an owner unit is described with 0 as its data space.
    const Gexon* const unit = object->GetOwnerKQ();
    *info = {local, 0, unit ? reinterpret_cast<uint32_t>(unit->m_execution.dataBlock) : 0, uint32_t(object->GetUID()), 0,
             {object->Key(), uint32_t(object->GetObjSubKind()), uint32_t(object->GetObjIndex())}};
    return kNoErr;
}

MgErr FindRemoteObject(RJQObjectReferenceMapping& objects, uint32_t localRef, uint32_t* remoteRef, OrNull<JQObjReferenceInfo*> info)
{
    // A zero result means that the table already has an entry for the object. Otherwise one is
    // made below, so that the next call for the same object finds it.
    if (!objects.GetRemoteRefOrRecipe(localRef, remoteRef, info))
        return kNoErr;
    JQObjReferenceInfo made{};
    if (const MgErr err = Describe(localRef, &made))
        return err;
    if (info)
        *info = made;
    return objects.Add(made);
}

// -- Questions

template <class Reply, class Out>
MgErr ObjectCalls::Ask(JQObjRef& object, MemberRequest& request, OrNull<std::unique_ptr<Reply>> reply, Out** async)
{
    Connection* const peer = Peer();
    JQObjReferenceInfo info{};
    if (const MgErr err = peer ? peer->FindRemoteJQObjRefOrRecepe(object.SelfRef(), &request.ref, &info) : kNotConnectedErr)
        return err;
    uint8_t* block = nullptr;
    uint32_t size = 0;
    if (const MgErr err = FlattenAttrVectorForConnection(request, 0, &block, &size))
        return err;
    DataSpace* const space = object.GetOwnerKQ()->m_execution.dataBlock;
    // The connection takes over the block, but the reply still belongs to this function.
    const MgErr err = peer->SendAttrVector(space, block, int32_t(size), &info, reply.get(), !request.isMethod, int32_t(RefAtPeer()));
    // Only a call in progress still needs the reply, so ownership is given up just then. With any
    // other result, success included, the unique_ptr deletes it on return.
    if (err == kInProgressErr)
        *async = reply.release();
    return err;
}

MgErr ObjectCalls::SendAttrVector(JQObjRef& object, int32_t classId, const PropertyCall& call, PropAsyncRefBase** async)
{
    const PropertyVector vector = call.entries;
    const auto isWritten = [](const JQObjParamRec& entry) { return entry.data && !(entry.flags & kParamIsRead); };
    // A peer that doesn't answer can still be told of new values, but reading from it is
    // pointless. A vector of reads alone is therefore dropped with kNoErr, while two reads and one
    // write are sent together.
    if (!Answers() && std::ranges::none_of(vector, isWritten))
        return kNoErr;
    const auto count = uint32_t(vector.size());
    MemberRequest request{.classId = classId, .count = count, .entries = vector.data(), .options = OptionsToSend(call)};
    return Ask(object, request, Answers() ? std::make_unique<PropAsyncRef>(object.App(), classId, count, vector.data(), object.GetOwnerKQ()) : nullptr, async);
}

// Replaces the unit's reference, which means nothing to the client, with the client's own number of the unit.
MgErr ObjectCalls::NameInsertedKQ(std::span<JQObjParamRec> parameters, uint32_t* numberToKeep) const
{
    constexpr size_t kUnit = 1;
    const bool isGiven = parameters.size() > kUnit && parameters[kUnit].data;
    // Stays null if the parameter is absent or has no data.
    const KQRef* const ref = isGiven ? ResolveKQRef(*static_cast<const uint32_t*>(parameters[kUnit].data)) : nullptr;
    *numberToKeep = ref && ref->targetKQ ? NumberAtPeer(ref->targetKQ) : 0;
    // Zero covers every failure: no parameter, a reference that doesn't resolve, one without a
    // unit, or a unit that the peer doesn't know.
    if (!*numberToKeep)
        return kBadKQRefErr;
    // The entry now points to the caller's variable, which must outlive the use of the parameters.
    parameters[kUnit].data = numberToKeep;
    return kNoErr;
}

MgErr ObjectCalls::SendMethod(JQObjRef& object, int32_t classId, const JQMethCallRec& call, MethAsyncRef** async)
{
    uint32_t inserted = 0;
    // A copy, because NameInsertedKQ changes an entry and the caller's own parameters must keep
    // the local reference.
    std::vector<JQObjParamRec> parameters(call.parameters, call.parameters + call.count);
    if (uint32_t(call.method) == kInsertKQ)
        if (const MgErr err = NameInsertedKQ(parameters, &inserted))
            return err;
    // The two halves of the flags are joined into 64 bits: high 1 and low 2 give 0x100000002.
    MemberRequest request{.classId = classId,
                          .isMethod = true,
                          .method = call.method,
                          .ownFlags = uint64_t(call.flagsHigh) << 32 | call.flagsLow,
                          .count = uint32_t(call.count),
                          .entries = parameters.data()};
    // Gets the caller's parameters rather than the copy, which is gone by the time an answer
    // arrives.
    auto reply = Answers() ? std::make_unique<ProxyAppMethAsyncRef>(object.App(), classId, call.method, call.count, call.parameters, object.GetOwnerKQ(), 0)
                           : nullptr;
    return Ask(object, request, std::move(reply), async);
}

MgErr FPServerConnection::SendAttrVector(OrNull<DataSpace*> dataSpace, uint8_t* requestGivenAway, int32_t size, JQObjReferenceInfo* infoInOut,
                                         OrNull<AsyncRef*> ref, Bool32 asksProperties, int32_t kqRefOrNone)
{
    // Takes ownership at once, so that the block is freed on every return, early ones included.
    const AutoDSPtr<uint8_t*> block(requestGivenAway);
    // An object that the peer has no number for yet is addressed through the unit's number, and
    // the recipe tells which object is meant. If both are 0, nothing can be addressed.
    const uint32_t object = infoInOut->remote ? infoInOut->remote : uint32_t(kqRefOrNone);
    if (!IsOpen() || !object)
        return kNotConnectedErr;
    FPMsgInfo message(kFPAttrVector, uint32_t(kqRefOrNone));
    message.Saying(FPObjectCallWords{uint32_t(size), object, uint32_t(asksProperties)});
    const uint32_t recipe[] = {infoInOut->recipeA, infoInOut->hostChannel, infoInOut->recipeB[0], infoInOut->recipeB[1], infoInOut->recipeB[2], 0};
    // The recipe's six 32-bit words follow the request directly, so a request of 100 bytes makes
    // 124. The size sent in the message's words counts the request alone, which shows where the
    // recipe starts.
    message.data.Reset(DSNewHandle(uint32_t(size) + sizeof recipe));
    if (!message.data)
        return kMemErr;
    std::memcpy(*message.data.Get(), requestGivenAway, uint32_t(size));
    std::memcpy(*message.data.Get() + size, recipe, sizeof recipe);
    if (ref) {
        // Inverting the counter makes the numbers run down from the top: 0 gives 0xFFFFFFFF, 1
        // gives 0xFFFFFFFE.
        message.call = ~m_calls++;  // the sequence numbers of messages never get this high
        // Listed before sending, so that an answer can't arrive for a call that isn't known yet.
        if (const MgErr err = attributeCalls.Add(ref, message.call, infoInOut->local, dataSpace ? dataSpace->Header()->unit : nullptr))
            return err;
        AwaitAnswer();
    }
    // Read now, because the message is moved away in the next statement.
    const uint32_t call = message.call;
    return attributeCalls.AfterSending(SendPacket(std::move(message)), ref, call);
}

// -- Answers

// Applications and units are numbered separately from objects, so one of their numbers can equal that of an object.
static bool IsOfPanel(const TDR& type)
{
    const int32_t classId = TDRJQObjRefnum(type).GetClassID();
    return !JQObjClassInherits(classId, kClassApplication) && !JQObjClassInherits(classId, kClassUnit);
}

// Translates a reference from the other side. Its numbers mean nothing here, except for objects that both sides know or that the message
// describes.
static MgErr UseLocalRef(RJQObjectReferenceMapping& objects, Gexon* unit, const TDR& type, uint32_t* ref)
{
    JQObjReferenceInfo info{};
    // Cleared first, so that each early return leaves 0 instead of a number that is valid only on
    // the other side.
    const uint32_t remote = std::exchange(*ref, 0);
    if (!IsOfPanel(type) || objects.GetByRemote(remote, &info))
        return kNoErr;
    // The object is known but has no local reference yet, so the recipe is used to look it up in
    // this unit. Linking the two numbers spares later values the same search.
    if (!info.local && info.recipeA) {
        const auto [key, subKind, index] = info.recipeB;
        if (const MgErr err = JQObjUIDGetImplicitControlRef(unit, int32_t(info.recipeA), key, int32_t(index), int32_t(subKind), &info.local))
            return err;
        (void)objects.AssociateLocalRefWithRemoteRef(info.local, remote);
    }
    *ref = info.local;
    return kNoErr;
}

static bool IsObjectOf(const Gexon* unit, uint32_t ref)
{
    JQObjRef* object = nullptr;
    return ref && !ResolveJQObjRef(ref, &object) && object->GetOwnerKQ() == unit;
}

static MgErr TakeObjects(std::span<const uint8_t> data, DataSpace* space, RJQObjectReferenceMapping& objects)
{
    if (data.size() < sizeof(uint32_t))
        return kNoErr;
    uint32_t count = ReadBE32(data.data());
    data = data.subspan(sizeof count);
    MgErr err = kNoErr;
    // Ends at the count, at the first error or at a record that can't be read. With a count of 3
    // but only two readable records, two are handled and the result is still kNoErr.
    for (JQObjReferenceInfo info; !err && count && ReadObjRefMappingRecord(&data, &info); count--) {
        info.dataSpace = reinterpret_cast<uint32_t>(space);
        // The local number comes from the message, so it is kept only if it names an object of
        // this very unit.
        if (!IsObjectOf(space->Header()->unit, info.local))
            info.local = 0;
        // A non-zero result of GetByRemote means that the object is new. Entries that exist
        // already are left as they are.
        err = objects.GetByRemote(info.remote, nullptr) ? objects.Add(info) : kNoErr;
    }
    return err;
}

static void HandOverValues(AsyncRef& call, std::span<const uint8_t> values, Gexon* unit, RJQObjectReferenceMapping& objects)
{
    AutoDSHandle<UHandle> body;
    // Even without memory for the values the call is finished, with the error, so that it doesn't
    // wait for ever.
    if (const MgErr err = DSCopyBlockToHandle(body.Slot(), values.data(), uint32_t(values.size())))
        return call.Finish(err, "", nullptr);
    ShownRefs refs(unit->m_execution.dataBlock->Header());
    TCPPacketInflateHelper reader(unit->GetContext(), body);
    reader.ExchangeRefnums(&refs);
    call.FinishWith({reader, gJQEditorVersion, [&](const TDR& type, uint32_t* ref) { return UseLocalRef(objects, unit, type, ref); }});
}

void FinishObjectCall(const ObjectAnswer& answer, DataSpace* space, RJQAsyncRefList& calls, RJQObjectReferenceMapping& objects)
{
    uint32_t asked = 0;
    // Owns the call from here on, so it is deleted on return, after it has been finished.
    const std::unique_ptr<AsyncRef> call(calls.Get(answer.sequence, &asked));
    if (!call) {
        DBG_REPORT(kDWarnInternal, "No async ref in FinishDDOPropOrMethCallDone");
        return;
    }
    // The numbers are recorded before answer.error is looked at, so they are kept even if the call
    // itself failed.
    MgErr err = answer.made ? objects.AssociateRemoteRefWithLocalRef(asked, answer.made) : kNoErr;
    // With 60 bytes of data and offset 40, the first 40 are values and the last 20 describe
    // objects. These are taken first, because the values may refer to them. With offset 0, all the
    // data describes objects.
    if (!err)
        err = answer.offset <= answer.data.size() ? TakeObjects(answer.data.subspan(answer.offset), space, objects) : kCorruptErr;
    if (!err)
        err = answer.error;
    if (err || !answer.offset)
        call->Finish(err, "", nullptr);
    else
        HandOverValues(*call, answer.data.first(answer.offset), space->Header()->unit, objects);
}
