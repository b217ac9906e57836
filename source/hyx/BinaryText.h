// Bytes as printable text, six bits a character from "!" to "`". Project and class files hold binary
// and floating-point values so.
#pragma once
#include "hyx/AutoBuffer.h"
#include "hyx/StringBase.h"

namespace fq::hyx {

void EncodeBinaryText(String& text, const void* bytes, uint32_t size);
void EncodeBinaryText(String& text, const AutoBuffer& bytes);
void DecodeBinaryText(AutoBuffer& bytes, const String& text);  // drops a lone last character

}  // namespace fq::hyx
