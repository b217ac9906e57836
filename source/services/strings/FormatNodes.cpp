#include "services/strings/FormatNodes.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "services/strings/ValueFormatter.h"
#include "text/strings/LString.h"
#include <algorithm>

static MgErr PrintValues(LStrHandle format, int32_t count, int32_t* failIndex, const ArgumentRecord* records, const DSTM* typeMap, bool toFile, std::string* text)
{
    const FormatArguments arguments(records ? std::max(count, 0) : 0, records, typeMap);
    std::string_view checked;
    std::string storage;
    if (const MgErr err = PrepareFormat(format, arguments, &checked, &storage, failIndex))
        return MgErr(-err);
    return FormatValues(arguments, checked, toFile, text);
}

MgErr DoStrPrintfNode(LStrHandle format, LStrHandle initial, LStrHandle* output, int32_t count, int32_t* failIndex, const ArgumentRecord* arguments,
                      const DSTM* typeMap)
{
    if (!output) {
        DBG_REPORT(kDWarn, "NULL output string pointer passed to printf node");
        return kArgErr;
    }
    MgErr err = CodeOf([&] {
        std::string text(reinterpret_cast<const char*>(LHStrBuf(initial)), size_t(std::max(LHStrLen(initial), 0)));
        const MgErr failed = PrintValues(format, count, failIndex, arguments, typeMap, false, &text);
        return failed ? failed : LStrFromPtr(output, int32_t(text.size()), text.data());
    });
    if (err)
        if (const MgErr failed = LStrFromPtr(output, 0, nullptr))
            err = failed;
    return err;
}

std::string_view DefaultFormatOf(const TDR& type)
{
    const ValueKind kind = KindOfValue(type);
    return kind == kStringValue || kind == kSubStringValue || kind == kRefnumValue ? "%s" : "%g";
}

MgErr FormatConcat(int32_t prefixLength, const uint8_t* prefix, const DSTM* typeMap, int32_t typeIndex, const void* datum, int32_t formatLength,
                   const uint8_t* format, LStrHandle* result)
{
    if (!typeMap || !result)
        return kArgErr;
    const TDR& type = typeMap->GetTME(uint32_t(typeIndex)).GetTD();
    std::string text(reinterpret_cast<const char*>(prefix), size_t(std::max(prefixLength, 0)));
    const std::string_view given(reinterpret_cast<const char*>(format), size_t(std::max(formatLength, 0)));
    if (const MgErr err = FormatValues(FormatArguments(type, datum), given.empty() ? DefaultFormatOf(type) : given, false, &text))
        return err;
    return LStrFromPtr(result, int32_t(text.size()), text.data());
}
