// Converts between text and times in data of any type. An absolute time is a time stamp or a real number of seconds; a
// relative time is a real number of seconds. text/times/TimeText.h describes the time formats.
#pragma once
#include "services/strings/FormatLanguage.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeText.h"
#include "types/core/variants/DataPtr.h"

// Infinities and NaN are written as words, whatever the format. Returns kArgErr for data of another type.
[[nodiscard]] MgErr AbsTimeToText(const JQSubString& format, const JQDataPtr& timeOrSeconds, LStrHandle* text, Bool32 append, Bool32 utc);
[[nodiscard]] MgErr RelTimeToText(const JQSubString& format, const JQDataPtr& seconds, LStrHandle* text, Bool32 append);

// `initial`, unless it has no datum, supplies the parts of the time that the text leaves out. If `output` has no datum, the
// time is parsed but not stored.
[[nodiscard]] MgErr TextToAbsTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& initial,
                                  const JQDataPtr& output, Bool32 utc);
[[nodiscard]] MgErr TextToRelTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& output);

// These convert times for the conversions t and T of a format string; other letters choose the format that suits the value.
// The text itself may name the format of a relative time.
[[nodiscard]] MgErr TimeToText(const FormatConversion& how, const JQDataPtr& value, LStrHandle* text);
[[nodiscard]] MgErr TextToTime(const FormatConversion& how, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& output);

// Called by compiled program code. An empty format means "%c". numTypeOrTimestamp is a number type or kTimeStampCode.
MgErr FormatDateTimeString(OrNull<LStrHandle> format, NumType numTypeOrTimestamp, void* datum, Bool32 utc, LStrHandle* output);
