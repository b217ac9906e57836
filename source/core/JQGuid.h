// Raw 16-byte GUIDs and their text without braces.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"

struct JQGuidType {
    uint32_t data1;
    uint16_t data2, data3;
    uint8_t data4[8];
};
static_assert(sizeof(JQGuidType) == 16);

inline constexpr JQGuidType gNullJQGuid{};

extern "C" {
void MakeRandomGUID(JQGuidType* guid);  // from the system's random source
int32_t GuidEquals(const JQGuidType* a, const JQGuidType* b);
// Reads 36 characters in the form 8-4-4-4-12. If the text has another form, the GUID remains unchanged, and the
// result tells what was expected at the first wrong character.
enum class GuidTextFault { kNone, kNoDigit, kNoSeparator };
GuidTextFault ReadGUIDText(const char* text, JQGuidType* guid);
// Returns kArgErr without a text, and 121 (kGuidTextErr) if the text isn't 36 characters in the form 8-4-4-4-12. The
// GUID is then unchanged.
MgErr ParseGUIDText(const char* text, OrNull<JQGuidType*> guid);
MgErr GUIDToText(const JQGuidType* guid, char text[37]);  // in lower case; does nothing if text is null
}
