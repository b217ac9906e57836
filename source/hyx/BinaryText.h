// Encodes bytes as printable text, six bits per character, with the characters from "!" to "`". Project and
// class files store binary and floating-point values in this form.
#pragma once
#include "hyx/AutoBuffer.h"
#include "hyx/StringBase.h"

namespace fq::hyx {

void EncodeBinaryText(String& text, const void* bytes, uint32_t size);
void EncodeBinaryText(String& text, const AutoBuffer& bytes);
void DecodeBinaryText(AutoBuffer& bytes, const String& text);  // ignores a single character left over at the end

}  // namespace fq::hyx
