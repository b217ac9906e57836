/*
 * Tells the module for network streams which formats a type can travel in, and makes the converter
 * for the format it picks. Both requests start by reading the type from its flattened form; if
 * that fails, TypeOf throws inside CodeOf, which turns the exception into the result code. The
 * factory has no state, so a single object serves all callers.
 */
#include "variables/streams/DataConverters.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "types/core/variants/FlexData.h"
#include "types/kinds/containers/TDArray.h"

namespace fq::variable {

using hyx::BufferWrapper;
using nwstreams::IDataConverter;

bool P2PIsRawType(const TDR& type)
{
    const TDTypeCode code = type.GetTypeCode();
    // Relies on the order of the type codes: everything from kTCInt8 to kTCFloat64 counts as raw.
    return (code >= kTCInt8 && code <= kTCFloat64) || code == kTCBoolean;
}

MgErr ReadStreamType(const BufferWrapper& flattenedType, OrNull<TDR*> type)
{
    return UnFlattenFromKQFlexData(type, nullptr, {flattenedType.data, int32_t(flattenedType.size)}, kFlexReadAll, nullptr);
}

MgErr RefuseContiguous()
{
    DBG_REPORT(kDWarn, "Expected this function to not be called because getFixedDataSize() returned zero.");
    return kFailureErr;
}

static TDR TypeOf(const BufferWrapper& flattenedType)
{
    TDR type;
    if (const MgErr err = ReadStreamType(flattenedType, &type))
        throw JQExcept(err, "Failed UnflattenFromKQFlexData", __FILE__, __LINE__);
    return type;
}

namespace {

// The module calls these functions between routines of compiled code, so they must not throw.
class P2PDataConverterFactory final : public nwstreams::IDataConverterFactory {
public:
    MgErr getValidFormats(const BufferWrapper& flattenedType, hyx::Vector<uint8_t>* formats) override
    {
        return CodeOf([&] {
            const TDR type = TypeOf(flattenedType);
            formats->push_back(kFlexFormat);
            const TDRArray array(type);
            // A number or a one-dimensional array of numbers gets three formats, while a
            // two-dimensional array gets only kFlexFormat.
            if (P2PIsRawType(type) || (array.GetNumDims() == 1 && P2PIsRawType(array.GetEltTD()))) {
                formats->push_back(kBigEndianFormat);
                formats->push_back(kLittleEndianFormat);
            }
        });
    }
    MgErr getConverter(uint8_t format, const BufferWrapper& flattenedType, IDataConverter** converter) override
    {
        // From here on the caller owns the converter and frees it with release(). If Make throws,
        // *converter isn't written.
        return CodeOf([&] { *converter = Make(format, flattenedType).release(); });
    }

private:
    static std::unique_ptr<IDataConverter> Make(uint8_t format, const BufferWrapper& flattenedType)
    {
        const TDR type = TypeOf(flattenedType);
        switch (format) {
        case kFlexFormat: return MakeFlexConverter(type, flattenedType);
        case kBigEndianFormat: return MakeRawConverter(type, false);
        case kLittleEndianFormat: return MakeRawConverter(type, true);
        }
        throw JQExcept(kFailureErr, "Invalid requested data format", __FILE__, __LINE__);
    }
};

}  // namespace

nwstreams::IDataConverterFactory* GetP2PDataConverterFactory()
{
    static constinit P2PDataConverterFactory factory;
    return &factory;
}

}  // namespace fq::variable
