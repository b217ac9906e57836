#include "variables/VariableExports.h"
#include "core/JQExcept.h"
#include "hyx/jq/LStrText.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JqVariantInterface.h"
#include "variables/UtilityInterface.h"
#include "variables/addresses/URL.h"
#include "variables/packs/VariableDataType.h"

using namespace fq::variable;
namespace hyx = fq::hyx;

void fq_variable_GetDataTypeInfo(JqVariant** slot, uint16_t* typeCode, uint32_t* isArray, uint32_t* elementSize, uint32_t* waveformPointSize)
{
    const VariableDataType type = ClassifyVariableDataType(*JqVariantGetType(*slot));
    *typeCode = type.typeCode;
    *isArray = type.isArray;
    *elementSize = type.elementSize;
    *waveformPointSize = type.waveformKind;
}

UtilityInterface* fq_variable_GetUtilityInterface() { return &gVariableUtilities; }

// -- Addresses

static bool HasText(OrNull<LStrHandle> text) { return text && LHStrLen(text) > 0; }

template <class Convert> static int32_t GiveConverted(LStrHandle* result, Convert convert)
{
    try {
        JQStatus status;
        const std::string text = convert(status);
        return status.failed() ? status.code() : ConvertStdStringToLStr(text, result);
    } catch (const hyx::exception::Exception& e) {
        return e.getErrorCode();
    } catch (...) {
        return GetExceptionInCatch(__FILE__, __LINE__).err();
    }
}

int32_t fq_variable_VarURLFromKavloURL(LStrHandle kavloAddress, LStrHandle scheme, LStrHandle* address)
{
    if (!HasText(kavloAddress) || !HasText(scheme) || !address)
        return kArgErr;
    return GiveConverted(address, [&](JQStatus& status) {
        const std::unique_ptr<URL> url = createURLFromKavloText(StdStringFromLStr(kavloAddress), status, hyx::jq::WideStringFromLStr(scheme).c_str());
        return std::string(url ? hyx::String(url->text()).view() : "");
    });
}

int32_t fq_variable_KavloURLFromVarURL(LStrHandle address, LStrHandle* kavloAddress)
{
    if (!HasText(address) || !kavloAddress)
        return kArgErr;
    return GiveConverted(kavloAddress, [&](JQStatus& status) {
        const std::unique_ptr<URL> given = createURL(hyx::jq::WideStringFromLStr(address), status, WSQ_URL::scheme);
        // Converts the scheme even if it is WSQ_URL's already: an address whose scheme is written with escapes doesn't become a WSQ_URL
        // otherwise.
        const std::unique_ptr<URL> url = given ? given->cloneWithNewScheme(WSQ_URL::scheme, status) : nullptr;
        return url ? static_cast<const WSQ_URL&>(*url).kavloURLStr(true) : std::string();
    });
}
