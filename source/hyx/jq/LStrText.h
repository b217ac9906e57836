// Between the library's strings and the engine's long strings.
#pragma once
#include "core/Types.h"
#include "hyx/StringBase.h"

namespace fq::hyx::jq {

// *text may be null. JQErrorException: it cannot be resized and keeps what it held.
void StringToLStr(const String& from, LStrHandle* text);
void WideStringToLStr(const WString& from, LStrHandle* text);

String LStrToString(OrNull<LStrHandle> text);
WString WideStringFromLStr(OrNull<LStrHandle> text);

}  // namespace fq::hyx::jq
