/*
 * Keeps the size of a failed allocation in one atomic variable, which is both the record and the
 * flag that something waits to be shown. The memory manager's hook sets it and showing the message
 * resets it to 0, so a series of failures leads to one alert.
 */
#include "diagnostics/MemoryFullInfo.h"
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/ApplicationStrings.h"
#include "diagnostics/FailureReports.h"
#include <atomic>

static std::atomic<uint32_t> gPending;  // the size that could not be allocated; 0: nothing waits to be shown

static constexpr uint8_t kBuiltInText[] = "\x2DNot enough memory to complete this operation.";
// A Pascal string begins with its length: 0x2D is 45, and sizeof also counts that byte and the
// final zero.
static_assert(kBuiltInText[0] == sizeof kBuiltInText - 2);

MgErr MemFullInfoInit()
{
    MemSetFullProc(MMSetMemFullInfo);
    return kNoErr;
}

void MemFullInfoUninit() { MemSetFullProc(nullptr); }

void MMSetMemFullInfo(uint32_t size)
{
    uint32_t none = 0;
    // Succeeds only if the value is still 0, so after a failure of 4096 bytes one of 64 changes
    // nothing.
    gPending.compare_exchange_strong(none, size);
}

int32_t MMGetMemFullInfo(OrNull<uint32_t*> size)
{
    uint32_t pending = gPending;
    if (size)
        *size = pending;
    return pending != 0;
}

static ApplicationStrings& Messages()
{
    static ApplicationStrings messages("MemFullInfoStrings", 77, 6);
    return messages;
}

void MMShowMemFullInfo(MemFullText text)
{
    // If several threads come at once, the exchange lets only one go on to the alert.
    if (!gPending.exchange(0))
        return;
    if (text < kMemFullGeneral)
        DBG_REPORT(kDAbort, "MMShowMemFullInfo : strID < 0");
    ConstPStr message = Messages().Text(text);
    if (!message)
        message = kBuiltInText;
    DBG_REPORT(kDPrintf, DbgFmtPStr(message));
    WAlert(message, 1);
}

IServiceObject* GetMemFullInfoStringsService() { return &Messages(); }
