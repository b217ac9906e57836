/*
 * Lets compiled code create, open, link, flush, read and write end points of network streams, and
 * serves the object manager's calls for them. The work runs inside StatusOf, which hands it a
 * JQStatus to raise errors in and turns that into the returned MgErr. A refnum is looked up in the
 * shared gRefnumMap, and StreamOf narrows the object found to a NetworkStream. An end point is
 * created by address, gets its refnum from TagOpen and is then opened and linked through that
 * refnum. SetFlushStreamCallback and the property getters open a stream that isn't open yet.
 */
#include "variables/objects/StreamCallbacks.h"
#include "core/DebugStream.h"
#include "data/space/DataSpaceOps.h"
#include "exec/dataspace/DSHeader.h"
#include "hyx/jq/LStrText.h"
#include "text/strings/StringUtils.h"
#include "types/core/TypeAt.h"
#include "types/core/TypeTransforms.h"
#include "variables/addresses/MachineNames.h"
#include "variables/objects/CallbackStatus.h"
#include "variables/objects/OpenCheck.h"
#include "variables/objects/PropertyTables.h"
#include "variables/objects/StaticConfig.h"
#include "variables/streams/NetworkStream.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

// -- Addresses

static std::unique_ptr<URL> StreamAddress(OrNull<LStrHandle> text, JQStatus& status)
{
    // The scheme passed here is for text that names none. The alias is resolved in a second step
    // because that needs a parsed URL. Null from either step reaches the caller, which has to test
    // for it.
    const std::unique_ptr<URL> given = createURL(fq::hyx::jq::WideStringFromLStr(text), status, NetworkStreamSchemeW);
    return given ? ResolveURLMachineAlias(*given, status) : nullptr;
}

// An address that brings a scheme of its own keeps it through createURL, so a foreign scheme only
// shows up in this comparison.
static void CheckScheme(const URL& url, JQStatus& status)
{
    if (url.schemeText() != NetworkStreamSchemeW)
        status.raise(kNoStreamAddressErr);
}

// Returns 0 for values outside the enum, which can occur because callers cast raw integers to it:
// 0 gives read access, 1 write access, 2 gives 0. Callers take 0 as a bad argument.
static uint32_t AccessOfKind(StreamEndPointKind kind) { return kind == kStreamReader ? uint32_t(IObject::kReadAccess) : kind == kStreamWriter ? uint32_t(IObject::kWriteAccess) : 0; }

// -- The end point behind a refnum

static NetworkStream* StreamOf(OrNull<IObject*> object, JQStatus& status, int32_t code = kBadObjRefErr)
{
    // Narrows in two steps, and a null at either one carries through to the single check below. An
    // unknown refnum, an object that isn't a variable and a variable that isn't a stream therefore
    // all raise `code`.
    IVariable* const variable = object ? object->asVariable(status) : nullptr;
    NetworkStream* const stream = variable ? variable->asNetworkStream(status) : nullptr;
    if (!stream)
        status.raise(code);
    return stream;
}

// Calls work(stream, status) for the stream behind the refnum.
template <class Work> static MgErr WithStream(uint32_t refnum, Bool32* isError, Work work)
{
    return StatusOf(isError, [&](JQStatus& status) {
        // Held in a local until work has returned, because StreamOf only extracts a plain pointer
        // from it.
        const auto object = gRefnumMap.Find(refnum);
        if (NetworkStream* const stream = StreamOf(object.get(), status))
            work(*stream, status);
    });
}

// Opens the stream if necessary. The caller never has to wait, because streams open at once.
static bool OpenForUse(NetworkStream& stream, uint32_t access, const char* who, JQStatus& status)
{
    // True means that the open would have to wait, false that it is finished, well or badly. So
    // the result here is true only for a stream that can be used now.
    if (!EnsureOpenForAccess(stream, nullptr, {.access = access, .skipTypeCheck = true}, nullptr, nullptr, status))
        return !status.failed();
    // The status isn't failed on this path. Callers that get false must not conclude that an error
    // was raised.
    DBG_REPORT(kDWarn, "Open check for " << who << " indicated a need to block.  Blocking open isn't supported for streams.");
    return false;
}

// -- Creating and opening

MgErr CreateNetworkEndPointCallback(OrNull<const LStrHandle*> address, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                                    StreamEndPointKind kind, int32_t bufferCount, Bool32* isErrorInOut)
{
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        const uint32_t access = AccessOfKind(kind);
        // Both checks come before the one for a null address, so bad arguments are reported even
        // when there is nothing to create. The buffer count wins if both are bad: bufferCount 0
        // with kind 5 gives kNoStreamBufferErr, bufferCount 8 with kind 5 gives kArgErr.
        if (bufferCount <= 0 || !access)
            return status.raise(bufferCount <= 0 ? kNoStreamBufferErr : int32_t(kArgErr));
        if (!address || !*address)
            return;
        const TDR type = CallbackDataType(dataSpace->typeMap, typeIndexOrNone, TypeAt(dataSpace->typeMap, refnumTypeIndex));
        const std::unique_ptr<URL> url = StreamAddress(*address, status);
        if (url)
            CheckScheme(*url, status);
        // Also protects the dereference of url below: a null url is expected to come with a failed
        // status.
        if (status.failed())
            return;
        // The conversion of bufferCount to unsigned keeps its value, since counts below 1 were
        // turned away above. The element type is passed on without its FXP range and delta.
        status.ask([&](int32_t* failed) { return P2PCreateNetworkEndPoint(*url, RemoveFXPRangeAndDelta(type), uint32_t(bufferCount), access, failed); });
    });
}

// Takes the direction from the refnum type's static configuration. Reading is tested first, so a
// configuration with both bits gives read access. The result is 0 both if no configuration is
// present, which also logs a warning, and if neither bit is set; CreateStreamCallback has to tell
// these two apart.
static uint32_t AccessOfType(const TDR& refnumType)
{
    const ConfiguredAccessWord configured = ConfiguredAccess(StaticConfigOf(refnumType));
    if (!configured.isPresent)
        DBG_REPORT(kDWarn, "Couldn't determine access from Create Stream refnum.");
    return !configured.isPresent ? 0 : configured.access & IObject::kReadAccess ? IObject::kReadAccess : configured.access & IObject::kWriteAccess;
}

MgErr CreateStreamCallback(const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                           OrNull<const uint8_t*> isWriter, void*, Bool32* isErrorInOut)
{
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        const TDR refnumType = TypeAt(dataSpace->typeMap, refnumTypeIndex);
        auto object = FindObject(*refnum, kBadObjRefErr, status);
        if (!object)
            return;
        // A given isWriter overrides the type. The byte 0 gives read access, 1 write access, and 2
        // gives 0, which the next check refuses.
        const uint32_t access = isWriter ? AccessOfKind(StreamEndPointKind(*isWriter)) : AccessOfType(refnumType);
        // An access of 0 is an error if the caller stated the direction or the type has a
        // configuration without either bit. If the configuration is absent, 0 is let through and
        // goes to open() as it is.
        if (!access && (isWriter || ConfiguredAccess(StaticConfigOf(refnumType)).isPresent))
            return status.raise(kArgErr);
        if (NetworkStream* const stream = StreamOf(object.get(), status)) {
            // Stays in force to the end of this block, so that opening the stream and marking it
            // as explicitly opened happen under one lock.
            const ObjectOpenLock lock(stream, &object);
            stream->open(access, CallbackDataType(dataSpace->typeMap, typeIndexOrNone, refnumType), false, nullptr, nullptr, status);
            stream->setExplicitOpen(true, status);
        }
    });
}

// -- Linking

MgErr LinkStreamCallback(const uint32_t* refnum, DSHeader*, OrNull<const LStrHandle*> address, Bool32* isErrorInOut)
{
    return WithStream(*refnum, isErrorInOut, [&](NetworkStream& stream, JQStatus& status) {
        // A null handle pointer and an empty string mean the same: no peer is named, so the stream
        // is only activated and the other side has to link to it.
        if (!address || !LHStrLen(*address))
            return stream.activateStream(status);
        const std::unique_ptr<URL> peer = StreamAddress(*address, status);
        if (!peer)
            return;
        // Only an absolute path identifies a peer. The two ways to miss it get separate errors: no
        // path at all gives kStreamNoPathErr, and a path of another kind gives
        // kStreamRelativePathErr.
        if (peer->pathKind() != URL::kAbsolutePath)
            return status.raise(peer->pathKind() == URL::kNoPath ? kStreamNoPathErr : kStreamRelativePathErr);
        CheckScheme(*peer, status);
        stream.linkStream(*stream.url(status), *peer, status);
    });
}

MgErr WaitUntilLinkedStreamCallback(const uint32_t* refnum, uint32_t* occurrence, uint8_t* notLinked, Bool32* isErrorInOut)
{
    // The question gets a status of its own, because one of its errors isn't a failure here.
    // kStreamEndedErr sets *notLinked to 0 and is dropped, so a caller that loops until linked
    // stops waiting. Other errors replace the outer status. A mere warning in `asked` isn't passed
    // on.
    return WithStream(*refnum, isErrorInOut, [&](NetworkStream& stream, JQStatus& status) {
        JQStatus asked;
        *notLinked = !stream.isStreamLinked(occurrence, asked);
        if (asked.failed() && asked.code() == kStreamEndedErr)
            *notLinked = 0;
        else if (asked.failed())
            status = asked;
    });
}

MgErr LinkTimedOutCallback(const uint32_t* refnum, Bool32* isErrorInOut)
{
    return WithStream(*refnum, isErrorInOut, [](NetworkStream& stream, JQStatus& status) { stream.linkTimedOut(status); });
}

// -- Flushing

MgErr SetFlushStreamCallback(const uint32_t* refnum, uint32_t* occurrence, int32_t mode, Bool32* isErrorInOut)
{
    // The stream is opened for writing first, as only a writer has elements to flush.
    return WithStream(*refnum, isErrorInOut, [&](NetworkStream& stream, JQStatus& status) {
        (void)OpenForUse(stream, IObject::kWriteAccess, "Flush Stream", status);
        stream.setFlushStream(int8_t(mode), occurrence, status);
    });
}

MgErr FlushAndWaitUntilEmptyStreamCallback(const uint32_t* refnum, uint8_t* isPending, int32_t mode, Bool32* isErrorInOut)
{
    enum { kWithPeer = 0, kOwnBuffer = 1 };
    return WithStream(*refnum, isErrorInOut, [&](NetworkStream& stream, JQStatus& status) {
        // Compares for equality, so a reader is refused with the same error as a refnum of some
        // other object.
        if (stream.getAccess(status) != IObject::kWriteAccess)
            return status.raise(kBadObjRefErr);
        uint32_t unread = 0, unsent = 0;
        // Asks for the second and third counts only. Unlike the remote query below, a failure here
        // ends the call, and *isPending isn't written.
        stream.getBufferInfo(nullptr, &unread, &unsent, nullptr, status);
        if (status.failed())
            return;
        if (mode != kWithPeer && mode != kOwnBuffer)
            return status.raise(kArgErr);
        // Both stay 0 in mode 1, where the peer isn't asked, so they compare equal and only the
        // local counts decide. In mode 0, remote counts of 10 and 7 make *isPending 1 even if
        // unread and unsent are 0. In mode 1, unsent 3 alone makes it 1.
        uint32_t first = 0, second = 0;
        JQStatus asked;
        if (mode == kWithPeer)
            stream.getRemoteBufferInfo(&first, &second, asked);
        *isPending = !asked.failed() && (first != second || unread || unsent);  // a disconnected peer takes no more elements
    });
}

// -- Several elements

MgErr StreamMultiElementReadWithTimeoutCallback(Bool32 explicitOnly, const int32_t* countOrAll, const uint32_t* refnum, DSHeader* dataSpace,
                                                int32_t typeIndex, Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, void* unused,
                                                uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence, Bool32* isErrorInOut)
{
    *mustWait = 0;
    // Returns before StatusOf is reached, so *isErrorInOut has to be set by hand. -2 is refused
    // here, while -1 is a legal request for everything that has arrived.
    if (!countOrAll || *countOrAll < -1) {
        *isErrorInOut = 1;
        return kArgErr;
    }
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        // FindObjectValue may leave the object null. StreamOf then raises the error, and the test
        // of `stream` below stops before the object is used.
        auto object = FindObjectValue(*refnum, status);
        NetworkStream* const stream = StreamOf(object.get(), status);
        // The flags are read differently: readTimestamps counts only if it is exactly 1, while any
        // nonzero value turns on explicitOnly and skipTypeCheck.
        const AccessRequest request{.access = IObject::kReadAccess, .explicitOnly = explicitOnly != 0, .readTimestamps = readTimestamps == 1,
                                    .typeMap = dataSpace->typeMap, .typeIndex = typeIndex, .skipTypeCheck = skipTypeCheck != 0, .movesElements = true};
        if (!stream || !IsOpenForTimedAccess(object, request, timedOut, mustWait, occurrence, status))
            return;
        *timedOut = 0;  // set here, because a failing read may not set it
        // A count of -1 becomes 4294967295 in this conversion, the largest uint32_t, so that value
        // stands for "all" in multiRead. After a timeout the caller's data is reset to the type's
        // default, so that it doesn't hold leftovers.
        stream->multiRead(data, uint32_t(*countOrAll), unused, timedOut, occurrence, status);
        if (*timedOut)
            status.merge(ResetToDefaultDataDSTM(dataSpace->typeMap, typeIndex, data), true);
    });
}

MgErr StreamMultiElementWriteWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                 Bool32 skipTypeCheck, const void* data, uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence,
                                                 Bool32* isErrorInOut)
{
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        auto object = FindObjectValue(*refnum, status);
        NetworkStream* const stream = StreamOf(object.get(), status);
        const AccessRequest request{.access = IObject::kWriteAccess, .explicitOnly = explicitOnly != 0, .typeMap = dataSpace->typeMap,
                                    .typeIndex = typeIndex, .skipTypeCheck = skipTypeCheck != 0, .movesElements = true};
        // There is nothing to reset after a timeout, unlike in the read, because data is only an
        // input.
        if (stream && IsOpenForTimedAccess(object, request, timedOut, mustWait, occurrence, status))
            stream->multiWrite(data, timedOut, occurrence, status);
    });
}

// -- For the object manager

MgErr fq_variable_dynamic_DataExchange_TagOpen(const LStrHandle*, OrNull<LStrHandle>, LStrHandle address, uint32_t* refnum, const uint32_t*)
{
    return StatusOf([&](JQStatus& status) {
        const std::unique_ptr<URL> url = createURL(fq::hyx::jq::WideStringFromLStr(address), status, NetworkStreamSchemeW);
        if (url)
            CheckScheme(*url, status);
        if (status.failed())
            return;
        // Builds the object directly instead of going through a feature pack as in TagOpen.cpp. It
        // gets a refnum only if init succeeds.
        const SmartPtr<NetworkStream> stream(new NetworkStream);
        if (stream->init(url.get(), status))
            GiveRefnum(gRefnumMap, SmartPtr<IObject>(stream.get()), refnum, status);
        if (!status.failed())
            P2PLeaveToObject(*url);
    });
}

MgErr fq_variable_dynamic_DataExchange_TagLeafClassForTag(const LStrHandle* address, OrNull<LStrHandle>, const uint32_t*, LStrHandle* leafClass,
                                                          LStrHandle* resolved, Bool32* isProxied)
{
    if (!leafClass || !resolved)
        return kArgErr;
    return StatusOf([&](JQStatus& status) {
        // No default scheme is given, so an address without one stays recognisable and gets the
        // stream scheme below. An address with another scheme keeps it.
        const std::unique_ptr<URL> given = createURL(StdStringFromLStr(*address), status);
        std::unique_ptr<URL> url = given ? ResolveURLMachineAlias(*given, status) : nullptr;
        if (url && url->schemeText().empty())
            url = url->cloneWithNewScheme(NetworkStreamSchemeW, status);
        if (!url)
            return;
        status.ask([&](Bool32* isError) { return P2PStreamExists(*url, isError); });
        *isProxied = 0;
        StdStringToLStr(url->normalizedURLStr(false), resolved);
        StdStringToLStr(networkStreamClassName, leafClass);
    });
}

// -- Properties

namespace fq::variable::dynamic::getters {

// Returns the end point, after opening it if necessary. Returns null if the status has failed or there is nothing to report.
static NetworkStream* StreamToAsk(IObject& object, uint32_t access, const char* who, JQStatus& status)
{
    // A stream that is already open is returned whatever its access is; `access` only matters for
    // opening one. Getters that depend on the direction must therefore check it themselves. An
    // access of 0 means that either direction will do, and the stream's own allowed access is
    // used.
    NetworkStream* const stream = StreamOf(&object, status);
    if (!stream || stream->isOpen(status))
        return stream;
    return OpenForUse(*stream, access ? access : stream->getAllowedAccess(status), who, status) ? stream : nullptr;
}

void GetBufferSize(IObject& object, void* value, JQStatus& status)
{
    uint32_t size = 0;
    if (const NetworkStream* const stream = StreamToAsk(object, 0, "GetBufferSize", status)) {
        stream->getBufferInfo(&size, nullptr, nullptr, nullptr, status);
        Give(size, value, status);
    }
}

void GetElementsAvailableForReading(IObject& object, void* value, JQStatus& status)
{
    uint32_t count = 0;
    if (const NetworkStream* const stream = StreamToAsk(object, IObject::kReadAccess, "GetElementsAvailableForReading", status)) {
        stream->getBufferInfo(nullptr, &count, nullptr, nullptr, status);
        // Needed although read access was requested, because StreamToAsk also returns a writer
        // that was opened earlier.
        if (stream->getAccess(status) == IObject::kWriteAccess)
            status.raise(kOnlyWriterErr);
        Give(count, value, status);
    }
}

void GetElementsAvailableForWriting(IObject& object, void* value, JQStatus& status)
{
    uint32_t count = 0;
    if (const NetworkStream* const stream = StreamToAsk(object, IObject::kWriteAccess, "GetElementsAvailableForWriting", status)) {
        stream->getBufferInfo(nullptr, nullptr, nullptr, &count, status);
        // The counterpart of the check for reading: whatever isn't exactly a writer is refused.
        if (stream->getAccess(status) != IObject::kWriteAccess)
            status.raise(kOnlyReaderErr);
        Give(count, value, status);
    }
}

void GetIsConnected(IObject& object, void* value, JQStatus& status)
{
    uint8_t isConnected = 0;
    uint32_t unused = 0;
    if (const NetworkStream* const stream = StreamToAsk(object, 0, "GetIsConnected", status)) {
        stream->getConnectionInfo(&isConnected, &unused, status);
        Give(isConnected, value, status);
    }
}

void GetNumDisconnections(IObject& object, void* value, JQStatus& status)
{
    uint8_t unused = 0;
    uint32_t count = 0;
    // Gives 0 first, so that value is written even if the stream can't be asked. The other getters
    // here leave value alone in that case.
    Give(count, value, status);
    if (const NetworkStream* const stream = StreamToAsk(object, 0, "GetNumDisconnections", status)) {
        stream->getConnectionInfo(&unused, &count, status);
        Give(count, value, status);
    }
}

}  // namespace fq::variable::dynamic::getters
