// The messages of remote calls. Each is a header and after it as many bytes as the header says (the body), all big-endian.
#pragma once
#include "core/Types.h"

constexpr uint32_t gJQEditorVersion = 0x10018002;  // this engine's, which it tells others

enum TSMessage : uint32_t;

struct TSMessageHeader {
    MgErr err;          // of a reply. Not 0: the body, if any, is a Pascal string that explains it
    TSMessage msg;
    uint32_t uniqueID;  // the client's own number of a request, which the reply repeats. What is released: its refnum
    uint32_t length;    // of the body
};
static_assert(sizeof(TSMessageHeader) == 16);

constexpr uint32_t kTSToServer = 0x8, kTSToClient = 0x1;
constexpr int32_t kTSNoReply = -1;

// X(name, its reply, since which version, flags) in the order of their numbers, which peers know.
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
    int32_t reply;   // kTSNoReply: none
    uint32_t since;
    uint32_t flags;  // the way that it travels; the others say what it is about
};
extern const TSMessageProp gMsgProp[kTSMessages + 1];  // a null name ends it

const char* TSMessageName(TSMessage msg);

// -- Versions. They are compared as unsigned numbers; older clients count theirs from 5 to 11.

constexpr uint32_t kLastOldTypeDescriptorsVersion = 0x08007FFF;  // types travel in their short form
constexpr uint32_t kLastOldDataVersion = 0x08504006;             // data travel in one old form, later ones in the peer's

// clientMinimum: in four bytes; older clients count theirs from 5 to 11. 0: none.
uint32_t ServerVersionNegotiate(uint32_t clientMinimum, uint32_t clientVersion);  // 0: this client can't be served
uint32_t ConvertProtocolVersionToJQVersionIfNeeded(uint32_t versionOrNone);             // 0, reported: there was no such version

// The version to flatten for.
constexpr uint32_t kOldFlatVersion = 0x07118000;
constexpr uint32_t TypeVersionFor(uint32_t peerVersion) { return peerVersion > kLastOldDataVersion ? peerVersion : 0x08008000; }
constexpr uint32_t DataVersionFor(uint32_t peerVersion) { return peerVersion > kLastOldDataVersion ? peerVersion : kOldFlatVersion; }
