// The classes of I/O controls, and the names that a control of a given class can offer.
#pragma once
#include "components/NameProvider.h"
#include "instruments/TagLists.h"
#include "platform/OutsideApi.h"
#include "types/kinds/refnums/TDTag.h"

class TDR;

// Returns null if the type has no class, and reports that unless it is a user-defined type.
ConstPStr GetTagClass(int32_t tagType, const TDR& typeOrNone);
TagType GetTagType(OrNull<ConstPStr> tagClass);  // unknown class: 5, the type of user-defined classes. Null: 0
int32_t IsVISATagClass(OrNull<ConstPStr> tagClass);

// Gets a control's request from the attributes of its tag; missing attributes set no condition. flags 1: search again. After an error
// *info is unchanged.
[[nodiscard]] MgErr BuildCompatibilityTagInfo(OrNull<const JqVariant*> tag, CompatibilityTagInfo* info, OrNull<ConstPStr> tagClass,
                                              int32_t flags);

// Provides names of instruments. Each name becomes a variant with the attributes "n" (name), "g" (icon) and "f"; a fixed menu item has
// the attribute "id". Returns kNotFoundErr if there is no such application or no request, and 1 if the names are the same as last time;
// the items are then unchanged.
NameProvider* GetTagCompatibilityNameProvider();

// List the open sessions of IVI drivers for the class "IVI", else those of VISA. They return kNotFoundErr if there is no such
// application or no request, and 1 if the names are the same as last time.
extern "C" {
OUTSIDE_API MgErr GetIOControlOpenSessions(uint32_t appRef, ConstPStr visaOrIVIClass, OrNull<const JqVariant*> tag, int32_t flags,
                                           OrNull<LStrArrayHandle*> names);
OUTSIDE_API MgErr GetIOControlOpenSessionsEx(uint32_t appRef, ConstPStr visaOrIVIClass, OrNull<const JqVariant*> tag, int32_t flags,
                                             OrNull<JqVariantArray***> items);
}
