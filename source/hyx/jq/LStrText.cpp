/*
 * Copies text to and from engine handles, which store a count and then the bytes, without a final
 * 0. The bytes are in the system's code page, so wide text is converted on the way.
 */
#include "hyx/jq/LStrText.h"
#include "core/memory/MemoryManager.h"
#include "hyx/SafeInteger.h"
#include "hyx/jq/ThrowIfJQError.h"

namespace fq::hyx::jq {

void StringToLStr(const String& from, LStrHandle* text)
{
    // Resizing comes first because it may create the handle, and a failure must leave the old
    // count and text alone.
    ThrowIfJQError(DSSetHandleSizeOrNewHandle(text, (SafeInteger(from.size()) + kLStrHeader).value()));
    (**text)->cnt = int32_t(from.size());
    MoveBlock(from.c_str(), (**text)->str, from.size());
}

void WideStringToLStr(const WString& from, LStrHandle* text) { StringToLStr(String(from), text); }

String LStrToString(OrNull<LStrHandle> text)
{
    return text ? String(reinterpret_cast<const char*>((*text)->str), size_t((*text)->cnt)) : String();
}

WString WideStringFromLStr(OrNull<LStrHandle> text)
{
    // The char pointer selects the WString constructor that converts.
    return text ? WString(reinterpret_cast<const char*>((*text)->str), size_t((*text)->cnt)) : WString();
}

}  // namespace fq::hyx::jq
