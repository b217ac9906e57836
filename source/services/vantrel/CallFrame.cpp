#include "services/vantrel/CallFrame.h"
#include "core/JQExcept.h"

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
    return err ? err : MgErr(kVntFailedErr);
}

static void SetVantrelFileBufferError(MgErr err, int32_t file)
{
    (void)ResultOfVantrel([=] { gVantrel.VntFileBufErrorSet(err, file); });
}

void ResetVantrelFileBuffer(MgErr err, int32_t file)
{
    (void)ResultOfVantrel([=] { gVantrel.VntFileBufClear(file); });
    SetVantrelFileBufferError(err, file);
}

void EndVantrelBuffer(FileBuffer end, MgErr err, int32_t file)
{
    switch (end) {
    case FileBuffer::kStays: break;
    case FileBuffer::kKeepsResult: return SetVantrelFileBufferError(err, file);
    case FileBuffer::kEndsWriting: return ResetVantrelFileBuffer(err, file);
    case FileBuffer::kEndsReading:
        if (!err)
            return ResetVantrelFileBuffer(err, file);
        (void)ResultOfVantrel([=] { gVantrel.VntFileBufClear(file); });
    }
}
