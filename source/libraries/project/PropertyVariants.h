// Properties of project items as variants.
#pragma once
#include "libraries/project/ProjectInterfaces.h"
#include "libraries/project/ProjectText.h"

class JqVariant;

// On the variant of a path that is saved relative to the project file: an attribute with the value true.
inline constexpr char kPersistRelativeAttribute[] = "FQ_LIBPROP_PERSISTRELATIVE";

// A missing property is no failure: found is 0 then, and the variant's slot empty. Without a slot only found is told.
// found and found2 always get the same and may be null. The variant becomes the caller's.
// kArgErr: the value has no variant form (references), or could not be read; or what the reader of flattened data says.
[[nodiscard]] MgErr GetPropertyBagItem(OrNull<JQContext*> context, IjqProjectPropertyBag* bag, const CProjectStringHell& name,
                                       OrNull<JqVariant**> variant, OrNull<int32_t*> found, OrNull<int32_t*> found2, int32_t unused = 0);
