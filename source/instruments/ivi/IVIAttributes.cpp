#include "instruments/ivi/IVIAttributes.h"
#include "instruments/ivi/IVIDriver.h"
#include "text/strings/StringUtils.h"
#include "types/core/TypeAt.h"
#include "types/core/descriptors/TDTypeCode.h"

static IVIStatus CallDriver(const IVIDriver& driver, IVIAttrOp op, const IVIPlace& place, TDTypeCode typeCode, void* value)
{
    const bool isText = typeCode == kTCString;
    auto* const text = static_cast<LStrHandle*>(value);
    switch (op) {
    case kIVIGet: return isText ? driver.GetText(place, text) : driver.Get(place, typeCode, value);
    case kIVISet: return isText ? driver.SetText(place, StdStringFromLStr(*text).c_str()) : driver.Set(place, typeCode, value);
    default: return driver.Reset(place);
    }
}

// Appends the driver's explanation to the error. Without memory for it, the error has only its code.
static void AppendExplanation(const IVISesnRecord::Entry& entry, int32_t status, ErrorIOClust* error)
{
    (void)CodeOf([&] { return LStrAppendCStr(&error->source, entry.driver->Explain(entry.session, status).c_str()); });
}

int32_t IVIAttributeDSTM(IVIAttrOp op, RefObject* refnum, OrNull<LStrHandle> channel, const char* names, uint32_t attribute, OrNull<void*> value,
                         IVITypeCode typeCode, OrNull<ErrorIOClust*> error, int32_t textIndex, OrNull<DSHeader*> header, Bool32 quiet,
                         OrNull<const DSTM*> map, int32_t typeIndex, int32_t node)
{
    constexpr int32_t kLongestChannel = 255, kSourceTexts = 1920;
    IVISesnRecord::Entry entry;
    IVIStatus status;
    status.code = CodeOf([&]() -> int32_t {
        if (const int32_t found = IVIGetEntry(refnum, IVISessionIndexOf(TypeAt(map, typeIndex)), names, &entry))
            return found;
        if (LHStrLen(channel) > kLongestChannel)
            return kIVIChannelTooLong;
        status = CallDriver(*entry.driver, op, {entry.session, StdStringFromLStr(channel).c_str(), attribute}, typeCode, value);
        return status.code;
    });
    if (!status.code || !error || quiet)
        return status.code;
    const bool isWarning = status.isOfDriver && status.code > 0;
    const MgErr err = SetErrorIOClustWithArg(error, !isWarning, status.code, kSourceTexts, textIndex + 1, header, node);
    if (!err && status.isOfDriver)
        AppendExplanation(entry, status.code, error);
    return status.code;
}
