#include "config/KQDocMods.h"

uint32_t ConvertToOldStyleKQDocMod(const KQDocMods& mods)
{
    constexpr uint32_t kEditedSinceApply = 0x08000000, kChanged = 0x10000000;
    uint32_t old = uint32_t(mods & ~kNewKQDocModsMask);
    if (mods & dmKQEditSinceLastContextApply)
        old |= kEditedSinceApply;
    if (mods && !old)
        old = uint32_t(dmKQAttributeChgMask);  // the old form has no bit for this change
    return old ? old | kChanged : 0;
}
