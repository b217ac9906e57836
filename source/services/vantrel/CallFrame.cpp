/*
 * Turns exceptions into error codes and settles a file's buffer after a call. A buffer that can't
 * be cleared puts its file on a list, and the next call for that file must clear it before doing
 * its own work.
 */
#include "services/vantrel/CallFrame.h"
#include "core/JQExcept.h"
#include <algorithm>
#include <vector>

MgErr CodeOfVantrelException() noexcept
{
    MgErr err = kVntFailedErr;
    try {
        throw;
    } catch (const vntException& thrown) {
        err = thrown.err();
    } catch (const JQExcept& thrown) {
        err = thrown.err();
    } catch (const std::bad_alloc&) {
        err = kMemErr;
    } catch (...) {
    }
    // An exception that carries code 0 must still count as a failure.
    return err ? err : kVntFailedErr;
}

static void SetVantrelFileBufferError(MgErr err, int32_t file)
{
    (void)ResultOfVantrel([=] { gVantrel.VntFileBufErrorSet(err, file); });
}

// Files whose buffers couldn't be cleared. Each one is cleared before the next call for its file, which would otherwise read or write what
// was left.
static constinit std::vector<int32_t> gWithLeftovers;  // protected by gVntMutex

static void ClearVantrelFileBuffer(int32_t file)
{
    // Even adding to the list may throw, for lack of memory, and the error must not replace the
    // result of the call.
    if (ResultOfVantrel([=] { gVantrel.VntFileBufClear(file); }))
        (void)ResultOfVantrel([=] { gWithLeftovers.push_back(file); });
}

void ClearVantrelLeftovers(VntFile file)
{
    if (std::ranges::find(gWithLeftovers, file) == gWithLeftovers.end())
        return;
    // If this throws, the file stays on the list and the next call tries again.
    gVantrel.VntFileBufClear(file);
    std::erase(gWithLeftovers, file);
}

void ResetVantrelFileBuffer(MgErr err, VntFile file)
{
    ClearVantrelFileBuffer(file);
    SetVantrelFileBufferError(err, file);
}

void EndVantrelBuffer(FileBuffer end, MgErr err, VntFile file)
{
    switch (end) {
    case FileBuffer::kStays: break;
    case FileBuffer::kKeepsResult: return SetVantrelFileBufferError(err, file);
    case FileBuffer::kEndsWriting: return ResetVantrelFileBuffer(err, file);
    case FileBuffer::kEndsReading:
        if (!err)
            return ResetVantrelFileBuffer(err, file);
        ClearVantrelFileBuffer(file);
    }
}
