/*
 * Reads and writes attributes of VISA sessions, describes statuses, and locks or unlocks sessions.
 * The functions turn the refnum and its type into a session, call the VISA library and convert the
 * result for the program. Statuses below 0 are errors; warnings are passed on, and outputs are
 * filled for them as well. The texts of statuses and keys go through a zeroed buffer before they
 * become string handles.
 */
#include "instruments/visa/VisaAttributes.h"
#include "core/DebugStream.h"
#include "instruments/visa/VisaOpening.h"
#include "text/numbers/NumericSupport.h"
#include "text/strings/StringUtils.h"
#include "types/core/descriptors/TDTypeCode.h"
#include <cstring>

int32_t VisaSetAttribute(RefObject* refnum, uint32_t attribute, uint32_t value, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viSetAttribute, attribute, value);
}

static int32_t GetBoolean(uint32_t session, uint32_t attribute, uint8_t* value)
{
    // VISA writes a Boolean with 16 bits, so it can't go straight into the program's byte. Just
    // the value 1 counts as true.
    uint16_t read = 0;
    const int32_t status = CallVisa(&VisaCalls::viGetAttribute, session, attribute, static_cast<void*>(&read));
    *value = read == 1;
    return status;
}

// Reads a number. The library writes it in its own width, which may be larger than the program's variable. Bytes that it doesn't write keep
// their values.
static int32_t GetNumber(uint32_t session, uint32_t attribute, void* value, TDTypeCode typeCode)
{
    // Types that aren't basic numbers are treated as 32 bits wide.
    const size_t size = IsBasicNumericCode(typeCode) ? size_t(NumSize(typeCode)) : sizeof(uint32_t);
    // Has room for values wider than the program's variable; only the first `size` bytes go back.
    alignas(8) uint8_t buffer[kVisaTextRoom] = {};
    // If the library writes 2 bytes with the value 5 over a 4-byte 0x00010000, a little-endian
    // program gets 0x00010005. If it writes nothing, the variable keeps its value.
    std::memcpy(buffer, value, size);
    const int32_t status = CallVisa(&VisaCalls::viGetAttribute, session, attribute, static_cast<void*>(buffer));
    std::memcpy(value, buffer, size);
    return status;
}

int32_t VisaGetAttribute(RefObject* refnum, uint32_t attribute, void* value, TDTypeCode typeCode, OrNull<const DSTM*> map,
                         int32_t typeIndex)
{
    VisaHold hold;
    const int32_t found = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    if (found < 0)
        return found;
    if (!value)
        return kArgErr;
    switch (typeCode) {
    case kTCString: return VisaGetStringAttr(hold.session, attribute, static_cast<LStrHandle*>(value));
    case kTCBoolean: return GetBoolean(hold.session, attribute, static_cast<uint8_t*>(value));
    default: return GetNumber(hold.session, attribute, value, typeCode);
    }
}

int32_t VisaStatusDesc(OrNull<RefObject*> refnum, OrNull<const ErrorIOClust*> error, OrNull<LStrHandle*> text, OrNull<const DSTM*> map,
                       int32_t typeIndex)
{
    if (const int32_t status = VisaNeedRM())
        return status;
    uint32_t session = 0;  // statuses have texts even without a session
    (void)VGetSession(refnum, TypeAt(map, typeIndex), &session);
    char buffer[kVisaTextRoom] = {};
    const int32_t status = CallVisa(&VisaCalls::viStatusDesc, session, error ? error->code : 0, buffer);
    if (HasVisaFailed(status) || !text)
        return status;
    const size_t length = std::strlen(buffer);  // the library gives a text, and a warning, even for unknown statuses
    if (length > 255)
        DBG_REPORT(kDWarn, "VisaStatusDesc, len(" << length << ") > 255");
    const MgErr err = SetLStrHandleText(text, buffer, int32_t(length));
    return err ? err : status;
}

// -- Locks

static int32_t LockShared(const VisaHold& hold, uint32_t timeout, OrNull<LStrHandle> requestedKey, OrNull<LStrHandle*> accessKey)
{
    // Must outlive the call, which gets a pointer into it. A null handle is passed as null, not as
    // "": VISA then makes up a key itself.
    const std::string requested = StdStringFromLStr(requestedKey);
    char key[kVisaTextRoom] = {};
    const int32_t status = CallVisaAndWait(hold, &VisaCalls::viLock, uint32_t(kVisaSharedLock), timeout, requestedKey ? requested.c_str() : nullptr, key);
    if (status < 0 || !accessKey)
        return status;
    const size_t length = std::strlen(key);
    if (length > 255)
        DBG_REPORT(kDWarn, "keyOut length should never exceed 255");
    const MgErr err = SetLStrHandleText(accessKey, key, int32_t(length));
    return err ? err : status;
}

int32_t VisaLock(RefObject* refnum, uint32_t timeoutMs, uint32_t lockType, OrNull<LStrHandle> requestedKey, OrNull<LStrHandle*> accessKey,
                 OrNull<const DSTM*> map, int32_t typeIndex)
{
    VisaHold hold;
    int32_t status = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    // An exclusive lock has no key, so both key arguments are null. The casts give the template
    // pointer types instead of nullptr_t.
    if (status >= 0)
        status = lockType == kVisaSharedLock
                     ? LockShared(hold, timeoutMs, requestedKey, accessKey)
                     : CallVisaAndWait(hold, &VisaCalls::viLock, lockType, timeoutMs, static_cast<const char*>(nullptr), static_cast<char*>(nullptr));
    // Also runs if no session was found for the refnum. The program's old key is disposed of and
    // its handle set to null, so no stale key remains after an error.
    if (status < 0 && accessKey)
        DSDisposeHandle(std::exchange(*accessKey, nullptr));
    return status;
}

int32_t VisaUnlock(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viUnlock);
}
