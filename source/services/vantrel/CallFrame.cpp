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

void EndVantrelBuffer(FileBuffer end, MgErr err, int32_t file)
{
    if (end == FileBuffer::kEndsWriting || end == FileBuffer::kEndsReading)
        (void)ResultOfVantrel([=] { gVantrel.VntFileBufClear(file); });
    if (end != FileBuffer::kStays && !(err && end == FileBuffer::kEndsReading))
        (void)ResultOfVantrel([=] { gVantrel.VntFileBufErrorSet(err, file); });
}
