#include "variables/objects/VariableCallbacks.h"
#include "core/DebugStream.h"
#include "data/space/DataSpaceOps.h"
#include "exec/dataspace/DSHeader.h"
#include "types/core/TypeAt.h"
#include "variables/objects/CallbackStatus.h"
#include "variables/objects/ObjectBase.h"
#include "variables/objects/OpenCheck.h"
#include "variables/objects/StaticConfig.h"

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

// What a program wants to open, as its types describe it.
struct OpenRequest {
    OpenRequest(const DSHeader* dataSpace, int32_t typeIndex, int32_t refnumTypeIndex)
        : refnumType(TypeAt(dataSpace->typeMap, refnumTypeIndex)), dataType(CallbackDataType(dataSpace->typeMap, typeIndex, refnumType)),
          readTimestamps(ReadTimestampMode(StaticConfigOf(refnumType)))
    {
    }
    const TDR refnumType, dataType;
    const bool readTimestamps;
};

}  // namespace

// -- Opening

static uint32_t AccessOfOption(uint8_t option, uint32_t right, uint32_t optionalRight) { return option == 2 ? 0 : option == 0 ? right | optionalRight : right; }

static uint32_t AccessOf(OrNull<const VariableAccessOptions*> options, const TDR& refnumType)
{
    if (!options)
        return ConfiguredAccess(StaticConfigOf(refnumType)).access;
    return AccessOfOption(options->read, IObject::kReadAccess, IObject::kOptionalReadAccess) |
           AccessOfOption(options->write, IObject::kWriteAccess, IObject::kOptionalWriteAccess);
}

static void OpenBuffered(IObject& object, VariableOpenFlavor flavor, uint32_t access, const OpenRequest& request, uint32_t bufferSize,
                         OrNull<uint32_t*> occurrence, JQStatus& status)
{
    IVariable* const variable = object.asVariable(status);
    IWSQVariable* const buffered = variable ? variable->asWSQVariable(status) : nullptr;
    if (!buffered)
        return status.raise(kNotSupportedByObjectErr);
    buffered->setClientSideBufferSize(bufferSize, status);
    if (flavor == kOpenVariableBuffered)
        object.syncOpen(access, request.dataType, request.readTimestamps, occurrence, status);
    else
        object.asyncOpen(access, request.dataType, request.readTimestamps, status);
}

static void OpenAs(IObject& object, VariableOpenFlavor flavor, uint32_t access, const OpenRequest& request, uint32_t bufferSize,
                   OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeout, JQStatus& status)
{
    switch (flavor) {
    case kOpenVariable:
    case kOpenVariableLocked:
        return object.open(access, request.dataType, request.readTimestamps, occurrence, timeout, status);
    case kOpenVariableBuffered:
    case kOpenVariableBufferedAsync:
        return OpenBuffered(object, flavor, access, request, bufferSize, occurrence, status);
    default:
        DBG_REPORT(kDWarn, "Unknown open flavor:" << flavor);
        return status.raise(kFailureErr);
    }
}

MgErr SharedVariableDynamicOpenCallback(VariableOpenFlavor flavor, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone,
                                        int32_t refnumTypeIndex, OrNull<const VariableAccessOptions*> options, uint32_t bufferCount,
                                        uint32_t* occurrence, int32_t* timeoutMs, Bool32* isErrorInOut)
{
    // Some objects don't set these two, and the caller would then wait for the occurrence of an earlier call.
    if (occurrence)
        *occurrence = 0;
    if (timeoutMs)
        *timeoutMs = 0;
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        const OpenRequest request(dataSpace, typeIndexOrNone, refnumTypeIndex);
        const uint32_t wanted = AccessOf(options, request.refnumType);
        if (!(wanted & IObject::kAllAccessMask) || wanted & ~uint32_t(IObject::kValidAccessMask))
            return status.raise(kArgErr);
        auto object = FindObject(*refnum, kBadObjRefErr, status);
        uint32_t access = 0;
        if (!object || !resolveAccess(wanted, object->getAllowedAccess(status), &access, status))
            return;
        const ObjectOpenLock lock(object.get(), &object);  // needed for each flavor, since other clumps may use the same refnum
        OpenAs(*object, flavor, access, request, bufferCount, occurrence, timeoutMs, status);
        object->setExplicitOpen(true, status);
    });
}

MgErr SharedVariableDynamicFinishSyncOpenCallback(const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndexOrNone, int32_t refnumTypeIndex,
                                                  fq::variable::dynamic::AccessRights access, Bool32* isError)
{
    *isError = 0;
    return StatusOf(isError, [&](JQStatus& status) {
        auto object = FindObject(*refnum, kClosedErr, status);
        if (!object)
            return;
        const OpenRequest request(dataSpace, typeIndexOrNone, refnumTypeIndex);
        const ObjectOpenLock lock(object.get(), &object);
        object->finishSyncOpen(access, request.dataType, request.readTimestamps, status);
    });
}

// -- Reading and writing

// Returns true if the object is open and may be used. Otherwise the caller has to wait, or the status has failed.
static bool IsReady(ObjectUse& object, const AccessRequest& request, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeout, JQStatus& status)
{
    return !EnsureOpenForAccess(*object, &object, request, occurrence, timeout, status) && !status.failed();
}

static void Read(IObject& object, VariableAccessId resID, void* data, OrNull<ATime128*> time, JQStatus& status)
{
    switch (resID) {
    case kReadVariable: return object.read(data, time, status);
    case kScannedReadVariable: return object.scannedRead(data, time, status);
    case kDirectReadVariable: return object.directRead(data, time, status);
    default: break;
    }
    DBG_REPORT(kDWarn, "Invalid resID for SharedVariableDynamicReadCallback: " << resID);
    status.raise(kFailureErr);
}

static void Write(IObject& object, VariableAccessId resID, const void* data, JQStatus& status)
{
    switch (resID) {
    case kWriteVariable: return object.write(data, status);
    case kScannedWriteVariable: return object.scannedWrite(data, status);
    case kDirectWriteVariable: return object.directWrite(data, status);
    default: break;
    }
    DBG_REPORT(kDWarn, "Invalid resID for SharedVariableDynamicWriteCallback: " << resID);
    status.raise(kFailureErr);
}

MgErr SharedVariableDynamicReadCallback(Bool32 explicitOnly, VariableAccessId readId, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                        Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, OrNull<ATime128*> time,
                                        OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs, Bool32* isErrorInOut)
{
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        auto object = FindObjectValue(*refnum, status);
        const AccessRequest request{IObject::kReadAccess, explicitOnly != 0, readTimestamps == 1, dataSpace->typeMap, typeIndex, skipTypeCheck != 0};
        if (object && IsReady(object, request, occurrence, timeoutMs, status))
            Read(*object, readId, data, time, status);
    });
}

MgErr SharedVariableDynamicWriteCallback(Bool32 explicitOnly, VariableAccessId writeId, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                         Bool32 skipTypeCheck, const void* data, OrNull<uint32_t*> occurrence, OrNull<int32_t*> timeoutMs,
                                         Bool32* isErrorInOut)
{
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        auto object = FindObjectValue(*refnum, status);
        const AccessRequest request{IObject::kWriteAccess, explicitOnly != 0, false, dataSpace->typeMap, typeIndex, skipTypeCheck != 0};
        if (object && IsReady(object, request, occurrence, timeoutMs, status))
            Write(*object, writeId, data, status);
    });
}

// -- With a time-out

MgErr SharedVariableDynamicReadWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                   Bool32 skipTypeCheck, TrueIfOne readTimestamps, void* data, OrNull<ATime128*> time,
                                                   uint8_t* timedOut, uint8_t* mustWait, uint32_t* occurrence, Bool32* isErrorInOut)
{
    *mustWait = 0;
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        auto object = FindObjectValue(*refnum, status);
        IVariable* const variable = object ? object->asVariable(status) : nullptr;
        if (!variable)
            return status.raise(kBadObjRefErr);
        const AccessRequest request{IObject::kReadAccess, explicitOnly != 0, readTimestamps == 1, dataSpace->typeMap, typeIndex, skipTypeCheck != 0};
        if (!IsOpenForTimedAccess(object, request, timedOut, mustWait, occurrence, status))
            return;
        *timedOut = 0;  // set here, because a failing call may not set it
        object->blockingRead(data, time, timedOut, occurrence, status);
        if (*timedOut && !variable->asNetworkStream(status))
            status.merge(ResetToDefaultDataDSTM(dataSpace->typeMap, typeIndex, data), true);
    });
}

MgErr SharedVariableDynamicWriteWithTimeoutCallback(Bool32 explicitOnly, const uint32_t* refnum, DSHeader* dataSpace, int32_t typeIndex,
                                                    Bool32 skipTypeCheck, const void* data, uint8_t* timedOut, uint8_t* mustWait,
                                                    uint32_t* occurrence, Bool32* isErrorInOut)
{
    return StatusOf(isErrorInOut, [&](JQStatus& status) {
        auto object = FindObjectValue(*refnum, status);
        if (!object || !object->asVariable(status))
            return status.raise(kBadObjRefErr);
        const AccessRequest request{IObject::kWriteAccess, explicitOnly != 0, false, dataSpace->typeMap, typeIndex, skipTypeCheck != 0};
        if (IsOpenForTimedAccess(object, request, timedOut, mustWait, occurrence, status))
            object->blockingWrite(data, timedOut, occurrence, status);
    });
}
