#include "server/ServerCalls.h"
#include "core/DebugStream.h"

PropMethOptions::PropMethOptions(uint32_t word) : m_word(word)
{
    if (word & ~(kLocalCaller | kGoOnAfterErrors))
        DBG_REPORT(kDWarn, "setting invalid options(" << DbgFmtHex(word) << ")");
}

PropMethOptions OptionsToSend(const PropertyCall& call)
{
    return PropMethOptions(call.options.Word() | (call.caller.isLocal ? uint32_t(PropMethOptions::kLocalCaller) : 0));
}

void ResetVectToDefault(OrNull<JQObjParamRec*> vector, int32_t fromIndex, int32_t endIndex)
{
    for (int32_t i = fromIndex; i < endIndex; i++)
        if (vector[i].flags & kParamIsRead && vector[i].data && vector[i].type)
            (void)vector[i].type.ResetToDefaultData(vector[i].data);  // without memory for the default the value stays as it is
}
