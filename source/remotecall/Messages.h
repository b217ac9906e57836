// The messages of remote calls. Each has a header and as many bytes (the body) as the header says, all big-endian.
#pragma once
#include "core/Types.h"

constexpr uint32_t gJQEditorVersion = 0x10018002;  // this engine's version, which it sends to its peers

enum TSMessage : uint32_t;

struct TSMessageHeader {
    MgErr err;          // of a reply. If it isn't 0, the body may hold a Pascal string that explains it
    TSMessage msg;
    uint32_t uniqueID;  // the client's number for the request, repeated in the reply. In a release message: the refnum to release
    uint32_t length;    // of the body
};
static_assert(sizeof(TSMessageHeader) == 16);

constexpr uint32_t kTSToServer = 0x8, kTSToClient = 0x1;
constexpr int32_t kTSNoReply = -1;

// X(name, its reply, first version that has it, flags), in the order of the message numbers, which are part of the protocol.
#define TS_MESSAGES(X)                                                                \
    X(kTSClientSaysHeaveno, 10, 0x05002000, 0x8)                                      \
    X(kTSAppAttrVectorSend, 11, 0x05002000, 0xa)                                      \
    X(kTSKQAttrVectorSend, 12, 0x05002000, 0xe)                                       \
    X(kTSGetKQRefSend, 13, 0x05002000, 0x8)                                           \
    X(kTSCallSend, 14, 0x05002000, 0x8)                                               \
    X(kTSAppDoMethodSend, 15, 0x05002000, 0x8)                                        \
    X(kTSKQDoMethodSend, 16, 0x05002000, 0xc)                                         \
    X(kTSReleaseRef, kTSNoReply, 0x05002000, 0x8)                                     \
    X(kTSClientBye, 17, 0x05002000, 0x8)                                              \
    X(kTSResetDownSend, 19, 0x05002000, 0x8)                                          \
    X(kTSServerSaysHeaveno, kTSNoReply, 0x05002000, 0x1)                              \
    X(kTSAppAttrVectorReturn, kTSNoReply, 0x05002000, 0x3)                            \
    X(kTSKQAttrVectorReturn, kTSNoReply, 0x05002000, 0x7)                             \
    X(kTSGetKQRefReturn, kTSNoReply, 0x05002000, 0x1)                                 \
    X(kTSCallReturn, kTSNoReply, 0x05002000, 0x1)                                     \
    X(kTSAppDoMethodReturn, kTSNoReply, 0x05002000, 0x1)                              \
    X(kTSKQDoMethodReturn, kTSNoReply, 0x05002000, 0x5)                               \
    X(kTSServerBye, kTSNoReply, 0x05002000, 0x1)                                      \
    X(kTSErrorStopSend, kTSNoReply, 0x05002000, 0x1)                                  \
    X(kTSResetDownReturn, kTSNoReply, 0x05002000, 0x1)                                \
    X(kTSGetObjRefSend, 21, 0x05002000, 0x8)                                          \
    X(kTSGetObjRefReturn, kTSNoReply, 0x05002000, 0x1)                                \
    X(kTSObjAttrVectorSend, 23, 0x06002000, 0xa)                                      \
    X(kTSObjAttrVectorReturn, kTSNoReply, 0x06002000, 0x3)                            \
    X(kTSObjDoMethodSend, 25, 0x06002000, 0x8)                                        \
    X(kTSObjDoMethodReturn, kTSNoReply, 0x06002000, 0x1)                              \
    X(kTSCreateNewKQSend, 27, 0x06002000, 0x8)                                        \
    X(kTSCreateNewKQReturn, kTSNoReply, 0x06002000, 0x1)                              \
    X(kTSCreateNewKQObjSend, 29, 0x06002000, 0x8)                                     \
    X(kTSCreateNewKQObjReturn, kTSNoReply, 0x06002000, 0x1)                           \
    X(kTSTypeCastObjSend, 31, 0x06002000, 0x8)                                        \
    X(kTSTypeCastObjReturn, kTSNoReply, 0x06002000, 0x1)                              \
    X(kTSPingSend, 33, 0x06002000, 0x8)                                               \
    X(kTSPingReturn, kTSNoReply, 0x06002000, 0x1)                                     \
    X(kTSReleaseObjRef, kTSNoReply, 0x06002000, 0x8)                                  \
    X(kTSUnrecognizedMsgReturn, kTSNoReply, 0x06002000, 0x1)                          \
    X(kTSObjAttrVectorSendForPlugInObject, 37, 0x06002000, 0xa)                       \
    X(kTSObjAttrVectorReturnForPlugInObject, kTSNoReply, 0x06002000, 0x3)             \
    X(kTSObjDoMethodSendForPlugInObject, 39, 0x08008000, 0x8)                         \
    X(kTSObjDoMethodReturnForPlugInObject, kTSNoReply, 0x08008000, 0x1)               \
    X(kTSProjAttrVectorSend, 41, 0x08008000, 0xa)                                     \
    X(kTSProjAttrVectorReturn, kTSNoReply, 0x08008000, 0x3)                           \
    X(kTSProjMethSend, 43, 0x08008000, 0xa)                                           \
    X(kTSProjMethReturn, kTSNoReply, 0x08008000, 0x3)                                 \
    X(kTSTypeCastProjRefSend, 45, 0x08008000, 0x8)                                    \
    X(kTSTypeCastProjRefReturn, kTSNoReply, 0x08008000, 0x1)                          \
    X(kTSReleaseProjRef, kTSNoReply, 0x08008000, 0x8)                                 \
    X(kTSJQTargetAttrVectorSend, 48, 0x08008000, 0xa)                                 \
    X(kTSJQTargetAttrVectorReturn, kTSNoReply, 0x08008000, 0x3)                       \
    X(kTSJQTargetMethSend, 50, 0x08008000, 0xa)                                       \
    X(kTSJQTargetMethReturn, kTSNoReply, 0x08008000, 0x3)                             \
    X(kTSTypeCastJQTargetRefSend, 52, 0x08008000, 0x8)                                \
    X(kTSTypeCastJQTargetRefReturn, kTSNoReply, 0x08008000, 0x1)                      \
    X(kTSReleaseJQTargetRef, kTSNoReply, 0x08008000, 0x8)                             \
    X(kTSSecCredentialsSend, 55, 0x08008000, 0x8)                                     \
    X(kTSSecCredentialsReturn, kTSNoReply, 0x08008000, 0x1)                           \
    X(kTSKQTypeCastObjSend, 57, 0x08008000, 0x8)                                      \
    X(kTSKQTypeCastObjReturn, kTSNoReply, 0x08008000, 0x1)                            \
    X(kTSObjDoExternalMethodSend, 59, 0x08008000, 0x8)                                \
    X(kTSObjDoExternalMethodReturn, kTSNoReply, 0x08008000, 0x1)                      \
    X(kTSReleaseJQAppRef, kTSNoReply, 0x08008000, 0x8)

enum TSMessage : uint32_t {
#define TS_NUMBER(name, reply, since, flags) name,
    TS_MESSAGES(TS_NUMBER)
#undef TS_NUMBER
    kTSMessages
};
static_assert(kTSMessages == 61);

struct TSMessageProp {
    const char* name;
    int32_t reply;   // kTSNoReply if it has none
    uint32_t since;
    uint32_t flags;  // kTSToServer or kTSToClient; the other bits say what it is about
};
extern const TSMessageProp gMsgProp[kTSMessages + 1];  // ends with a null name

const char* TSMessageName(TSMessage msg);

// -- Versions. Compare them as unsigned numbers. Older clients number their versions from 5 to 11.

constexpr uint32_t kLastOldTypeDescriptorsVersion = 0x08007FFF;  // up to this version, types are sent in their short form
constexpr uint32_t kLastOldDataVersion = 0x08504006;             // up to this version, data are sent in one old form

// Returns the version to use with a client, or 0 if it can't be served. clientMinimum is in the four-byte form, also for older clients,
// which number their versions from 5 to 11; 0: no minimum.
uint32_t ServerVersionNegotiate(uint32_t clientMinimum, uint32_t clientVersion);
// Converts a version to the four-byte form. Returns 0, and reports it, if there was no such version.
uint32_t ConvertProtocolVersionToJQVersionIfNeeded(uint32_t versionOrNone);

constexpr uint32_t kOldFlatVersion = 0x07118000;
// The version in which types and data are flattened for a peer.
constexpr uint32_t TypeVersionFor(uint32_t peerVersion) { return peerVersion > kLastOldDataVersion ? peerVersion : 0x08008000; }
constexpr uint32_t DataVersionFor(uint32_t peerVersion) { return peerVersion > kLastOldDataVersion ? peerVersion : kOldFlatVersion; }
