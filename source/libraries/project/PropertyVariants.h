// Converts properties of project items to variants.
#pragma once
#include "libraries/project/ProjectInterfaces.h"
#include "libraries/project/ProjectText.h"

class JqVariant;

// Attribute of a variant whose path is saved relative to the project file. Its value is true.
inline constexpr char kPersistRelativeAttribute[] = "FQ_LIBPROP_PERSISTRELATIVE";

// Stores the property's value in a variant, which then belongs to the caller. A missing property isn't an error: *found
// is 0 then, and the variant empty. If `variant` is null, only *found is set. found2 receives the same value as `found`.
// Returns kArgErr if the property is a reference or can't be read, kMemErr, or an error from reading flattened data.
[[nodiscard]] MgErr GetPropertyBagItem(OrNull<JQContext*> context, IjqProjectPropertyBag* bag, const CProjectStringHell& name,
                                       OrNull<JqVariant**> variant, OrNull<int32_t*> found, OrNull<int32_t*> found2, int32_t unused = 0);
