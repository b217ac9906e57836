// The classes of I/O controls, and the names that a control of some class can offer.
#pragma once
#include "components/NameProvider.h"
#include "instruments/TagLists.h"
#include "platform/OutsideApi.h"
#include "types/kinds/refnums/TDTag.h"

class TDR;

// Null: the type has no class, which is reported unless it is one of the program's own types.
ConstPStr GetTagClass(TagTypeNumber tagType, const TDR& typeOrNone);
TagType GetTagType(OrNull<ConstPStr> tagClass);  // 5, that of programs' own types, for a class that nobody knows; 0 for null
int32_t IsVISATagClass(OrNull<ConstPStr> tagClass);

// What a control asks for, from the attributes of its tag; those that it lacks ask for nothing. flags 1: search again.
// After an error the info is as it was.
[[nodiscard]] MgErr BuildCompatibilityTagInfo(OrNull<const JqVariant*> tag, CompatibilityTagInfo* info, OrNull<ConstPStr> tagClass,
                                              TagNameFlags flags);

// Names of instruments. Each becomes a variant with the attributes "n" (name), "g" (icon) and "f", a fixed item one with
// "id". kNotFoundErr: no such application, or nothing to ask; 1: the same as the last time, and the items stay.
NameProvider* GetTagCompatibilityNameProvider();

// Open sessions of IVI drivers for the class "IVI", else of VISA. Results as above.
extern "C" {
OUTSIDE_API MgErr GetIOControlOpenSessions(uint32_t appRef, ConstPStr visaOrIVIClass, OrNull<const JqVariant*> tag, TagNameFlags flags,
                                           OrNull<LStrArrayHandle*> names);
OUTSIDE_API MgErr GetIOControlOpenSessionsEx(uint32_t appRef, ConstPStr visaOrIVIClass, OrNull<const JqVariant*> tag, TagNameFlags flags,
                                             OrNull<JqVariantArray***> items);
}
