// Converts between the library's strings and the engine's long strings.
#pragma once
#include "core/Types.h"
#include "hyx/StringBase.h"

namespace fq::hyx::jq {

// *text may be null. Throws JQErrorException if the handle can't be resized; its text is unchanged then.
void StringToLStr(const String& from, LStrHandle* text);
void WideStringToLStr(const WString& from, LStrHandle* text);

String LStrToString(OrNull<LStrHandle> text);
WString WideStringFromLStr(OrNull<LStrHandle> text);

}  // namespace fq::hyx::jq
