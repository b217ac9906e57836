// Times in data of any type as text: an absolute time is a time stamp or a real number of seconds, a relative one such a
// number. Time formats are those of text/times/TimeText.h.
#pragma once
#include "services/strings/FormatLanguage.h"
#include "text/numbers/NumericSupport.h"
#include "text/times/TimeText.h"
#include "types/core/variants/DataPtr.h"

// Infinities and what is no number become their own words, whatever the format. kArgErr: data of another type.
[[nodiscard]] MgErr AbsTimeToText(const JQSubString& format, const JQDataPtr& timeOrSeconds, LStrHandle* text, Bool32 append, Bool32 utc);
[[nodiscard]] MgErr RelTimeToText(const JQSubString& format, const JQDataPtr& seconds, LStrHandle* text, Bool32 append);

// The initial value, unless it has no datum, supplies what the text doesn't say. An output without a datum takes nothing.
[[nodiscard]] MgErr TextToAbsTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& initial,
                                  const JQDataPtr& output);  // initial and output: perhaps without a datum
[[nodiscard]] MgErr TextToRelTime(const JQSubString& format, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& output);  // output: perhaps without a datum

// Under a conversion t or T of a format string; other letters mean what suits the value. The text at the offset may give the
// format of a relative time.
[[nodiscard]] MgErr TimeToText(const FormatConversion& how, const JQDataPtr& value, LStrHandle* text);
[[nodiscard]] MgErr TextToTime(const FormatConversion& how, const JQSubString& text, int32_t* offsetInOut, const JQDataPtr& output);

// For compiled program code. An empty format is "%c". The type code is that of a number or kTimeStampCode.
MgErr FormatDateTimeString(OrNull<LStrHandle> format, NumType numTypeOrTimestamp, void* datum, Bool32 utc, LStrHandle* output);  // numTypeOrTimestamp: or kTimeStampCode
