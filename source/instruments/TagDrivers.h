// Libraries that know the names of a tag class. A type that libraries define names the library for its tags.
#pragma once
#include "components/NameProvider.h"

class OMRCPropsLibraryResolver;

// Loads the driver of the class when it is asked for the first time. False: it has none, or the driver refuses it.
bool IsTagDriverTagClass(uint32_t appRef, OrNull<ConstPStr> tagClass);
NameProvider* GetTagDriverNameProvider();  // asks the driver of each class; without one, every call has its neutral answer

// -1: it can't be loaded; -2: it can't list names; kMemErr: there is no name for the class, or a too long one. A driver that
// could not be loaded is tried again only when again says so.
[[nodiscard]] MgErr LoadTagDriver(ConstPStr tagClass, const OMRCPropsLibraryResolver& library, bool again);
void UnloadAllTagDrivers();  // nobody may be calling one
