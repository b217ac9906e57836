// A message that waits to be sent to a panel client. Most messages are complete: a header, perhaps with data. But values and states are
// only read when the message is sent.
#pragma once
#include "components/Forward.h"
#include "core/memory/AutoDeletor.h"
#include "core/memory/CountedPtr.h"
#include "objects/remote/RTransaction.h"
#include "panels/commands/FPOpCodes.h"
#include "panels/connection/MessageWords.h"

// The header of each message; all numbers are big-endian.
struct FPHeader {
    uint32_t serverRef;  // the engine's number for the message's unit; 0: none
    uint32_t sequence;   // counts the sender's messages
    FPOpCode opCode;
    uint32_t answers;    // sequence number of the message that this one answers or acknowledges
    MgErr error;
    FPWords args;        // their meaning depends on opCode: see MessageWords.h
    uint32_t length;     // of the data that follow

    template <class Said> Said Words() const { return WordsAs<Said>(args); }
};
static_assert(sizeof(FPHeader) == 52);

class FPMsgInfo {
public:
    explicit FPMsgInfo(FPOpCode kind, uint32_t serverUnitRefOrNone = 0,
                       uint32_t clientUnitRefOrNone = 0) : opCode(kind), serverRef(serverUnitRefOrNone), clientRef(clientUnitRefOrNone) {}

    FPMsgInfo& Answering(const FPHeader& command, MgErr err = kNoErr)
    {
        answers = command.sequence;
        error = err;
        return *this;
    }

    template <class Said> FPMsgInfo& Saying(const Said& said)
    {
        args = WordsFor(said);
        return *this;
    }
    template <class Said> Said Words() const { return WordsAs<Said>(args); }
    int32_t Element() const { return Words<FPValueWords>().element; }  // of the panel; for all messages about one element

    FPOpCode opCode;
    uint32_t serverRef, clientRef;  // both sides' numbers for the unit
    uint32_t answers = 0;
    MgErr error = kNoErr;
    FPWords args{};  // FPHeader::args
    AutoDSHandle<UHandle> data;      // follows the header

    CountedPtr<fq::jq::remoteobject::RTransaction> transaction;
    CountedPtr<fq::jq::remoteobject::AsyncMethod> method;
    uint32_t methodTarget = 0;  // the server reference of the object that the method is for
    // Preliminary number of the call that waits for the client's answer, until this message gets its sequence number.
    uint32_t call = 0;
};
