/*
 * Runs single functions of the VISA library on the session behind a refnum and returns the status,
 * which is negative for errors and positive for warnings. Most routines pass a field of VisaCalls
 * and their arguments straight to CallOnSession. The two buffer routines go through CallOnBuffers,
 * which refuses some masks before the library sees them. File transfers and GPIB commands look up
 * the session themselves, keep it in a VisaHold and leave the call to MoveByVisaAndWait, with
 * texts and bytes in local strings that last until it returns.
 */
#include "instruments/visa/VisaCommands.h"
#include "core/JQExcept.h"
#include "external/LibraryFiles.h"
#include "instruments/visa/VisaSession.h"
#include "text/strings/StringUtils.h"

int32_t VisaAssertTrigger(RefObject* refnum, uint16_t protocol, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viAssertTrigger, protocol);
}

int32_t VisaReadSTB(RefObject* refnum, OrNull<uint16_t*> statusByte, OrNull<const DSTM*> map, int32_t typeIndex)
{
    // The library gets a local variable, as statusByte may be null.
    uint16_t value = 0;
    const int32_t status = CallOnSession(refnum, map, typeIndex, &VisaCalls::viReadSTB, &value);
    // Only a status of exactly 0 stores the byte. After a warning or an error the caller's
    // variable keeps its old value.
    if (!status && statusByte)
        *statusByte = value;
    return status;
}

int32_t VisaClear(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viClear);
}

// Calls a function on the session's buffers. The engine doesn't use formatted data, so programs may only touch the buffers below them.
template <class... Args>
static int32_t CallOnBuffers(RefObject* refnum, const DSTM* map, int32_t index, int32_t (*VisaCalls::*function)(uint32_t, uint16_t, Args...),
                             uint16_t mask, Args... args)
{
    // Covers the bits 1, 2, 4 and 8. The mask 48 passes, as 48 & 15 is 0, but 17 is refused as a
    // whole although its bit 16 alone would be accepted.
    constexpr uint16_t kOfFormattedData = 0xF;
    if (!(mask & kOfFormattedData))
        return CallOnSession(refnum, map, index, function, mask, args...);
    // The session isn't used. It is looked up so that an error of the refnum is reported rather
    // than the bad mask, as it would be for a good mask.
    uint32_t session = 0;
    const int32_t status = VGetSession(refnum, TypeAt(map, index), &session);
    return status < 0 ? status : int32_t(kVisaInvalidMask);
}

int32_t VisaSetBuf(RefObject* refnum, uint16_t mask, uint32_t size, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnBuffers(refnum, map, typeIndex, &VisaCalls::viSetBuf, mask, size);
}
int32_t VisaFlush(RefObject* refnum, uint16_t mask, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnBuffers(refnum, map, typeIndex, &VisaCalls::viFlush, mask);
}

int32_t VisaGPIBREN(RefObject* refnum, uint16_t mode, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viGpibControlREN, mode);
}
int32_t VisaCommandQuery(RefObject* refnum, uint16_t mode, uint32_t command, uint32_t* response, OrNull<const DSTM*> map,
                         int32_t typeIndex)
{
    // Unlike the status byte in VisaReadSTB, the response is written by the library directly into
    // the caller's variable, so that variable must exist.
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viVxiCommandQuery, mode, command, response);
}
int32_t VisaAssertIntSig(RefObject* refnum, int16_t mode, uint32_t statusId, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viAssertIntrSignal, mode, statusId);
}
int32_t VisaAssertUtilSig(RefObject* refnum, uint16_t line, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viAssertUtilSignal, line);
}
int32_t VisaMapTrigger(RefObject* refnum, int16_t source, int16_t target, uint16_t mode, OrNull<const DSTM*> map,
                       int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viMapTrigger, source, target, mode);
}
int32_t VisaUnMapTrigger(RefObject* refnum, int16_t source, int16_t target, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viUnmapTrigger, source, target);
}
int32_t VisaGpibControlAtn(RefObject* refnum, uint16_t mode, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viGpibControlATN, mode);
}
int32_t VisaGpibPassControl(RefObject* refnum, uint16_t primary, uint16_t secondary, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viGpibPassControl, primary, secondary);
}

int32_t VisaGpibSIC(RefObject* refnum, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallOnSession(refnum, map, typeIndex, &VisaCalls::viGpibSendIFC);
}

// -- Files of the target

static int32_t CallWithFile(RefObject* refnum, int32_t (*VisaCalls::*function)(uint32_t, const char*, uint32_t, uint32_t*), ConstPath file,
                            uint32_t limit, uint32_t* count, OrNull<const DSTM*> map, int32_t index)
{
    VisaHold hold;
    const int32_t status = VGetSesnRecord(refnum, TypeAt(map, index), &hold);
    // A warning doesn't stop the transfer here, in contrast to VisaGpibCommand.
    if (status < 0)
        return status;
    std::string name;
    const MgErr err = CodeOf([&] { return PathForLibraries(file, &name); });
    // A path that can't be converted gives kMemErr, whatever its own error was.
    return err ? int32_t(kMemErr) : MoveByVisaAndWait(hold, count, function, name.c_str(), limit);
}

int32_t VisaReadToFile(RefObject* refnum, Path file, uint32_t maxBytes, uint32_t* count, OrNull<const DSTM*> map, int32_t typeIndex)
{
    return CallWithFile(refnum, &VisaCalls::viReadToFile, file, maxBytes, count, map, typeIndex);
}
int32_t VisaWriteFromFile(RefObject* refnum, Path file, uint32_t maxBytes, uint32_t* count, OrNull<const DSTM*> map,
                          int32_t typeIndex)
{
    return CallWithFile(refnum, &VisaCalls::viWriteFromFile, file, maxBytes, count, map, typeIndex);
}

int32_t VisaGpibCommand(RefObject* refnum, LStrHandle commands, uint32_t* count, OrNull<const DSTM*> map, int32_t typeIndex)
{
    VisaHold hold;
    const int32_t status = VGetSesnRecord(refnum, TypeAt(map, typeIndex), &hold);
    if (status < 0)
        return status;
    // An empty string passes this test and becomes a transfer of 0 bytes.
    if (!commands || (*commands)->cnt < 0)
        return kArgErr;
    // Only warnings get this far, and they end the call with nothing sent. Bad commands are
    // reported before a warning: with a lookup status of 5, a null handle gives kArgErr and a good
    // one gives 5.
    if (status)
        return status;
    const std::string bytes = StdStringFromLStr(commands);  // ends with a 0 byte, which libraries may need
    // The size leaves out the ending 0 byte, so three command bytes are sent as 3 although four
    // are in memory.
    return MoveByVisaAndWait(hold, count, &VisaCalls::viGpibCommand, reinterpret_cast<const uint8_t*>(bytes.c_str()), uint32_t(bytes.size()));
}
