/*
 * Turns non-zero engine codes into exceptions whose message has the code and its text. The text
 * comes from an installed function, or a fixed sentence replaces it.
 */
#include "hyx/jq/ThrowIfJQError.h"
#include "core/memory/AutoDeletor.h"
#include "hyx/jq/LStrText.h"
#include <atomic>
#include <cstdio>

namespace fq::hyx::jq {

static std::atomic<ErrorTextProc> gErrorTextProc;

void SetErrorTextProc(OrNull<ErrorTextProc> proc) { gErrorTextProc = proc; }

String GetJQErrorText(MgErr err)
{
    AutoDSHandle<LStrHandle> text;
    // Reads the pointer once, so that the test and the call use the same function even if another
    // thread replaces it.
    ErrorTextProc find = gErrorTextProc;
    if (find && find(err, text.Slot()))
        return WideStringFromLStr(text);
    return "Unknown error code or error text unavailable.";
}

void ThrowIfJQError(MgErr err)
{
    if (!err)
        return;
    char prefix[48];
    // Code 7 gives "Error Code: 7 (00000007): ". The longest prefix has 36 characters and fits.
    std::snprintf(prefix, sizeof prefix, "Error Code: %d (%08x): ", err, uint32_t(err));
    throw JQErrorException(err, prefix + GetJQErrorText(err), "fq/hyx/jq/ThrowIfJQError", 75);
}

}  // namespace fq::hyx::jq
