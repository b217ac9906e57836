// The values that came from a data feed and were not read yet: the last one, or as many as the feed's URL asks for. The last
// one can be read again and again. Whoever uses a buffer holds the lock of its feed.
#pragma once
#include "types/core/variants/JqVariant.h"
#include "variables/feeds/FeedModule.h"

constexpr int32_t kMostFeedBytes = 0x6400000;

class FeedlinkBuffer {
public:
    virtual ~FeedlinkBuffer() = default;
    virtual void Reset(bool clearAll) = 0;  // else the newest value stays
    virtual void ResetConstraints(FeedBufferLimit maxBytes, FeedBufferLimit maxSamples, bool diagnostics) = 0;
    virtual void Enqueue(const IFlexData& value) = 0;         // a copy; without memory for it nothing changes
    [[nodiscard]] virtual MgErr Peek(JqVariant* to) = 0;      // the oldest value
    virtual void Dequeue() = 0;                               // which goes when its reader has it
    virtual bool FreshDataAvailable() const = 0;              // not read yet
    virtual int32_t GetMaxBytes() const = 0;
    virtual int32_t GetMaxSamples() const = 0;
    virtual bool GetDiagsRequested() const = 0;
    virtual double GetBytesUtil() const = 0;
    virtual double GetSamplesUtil() const = 0;
    virtual int32_t GetNumBytes() const = 0;
    virtual int32_t GetNumSamples() const = 0;
};

// Of the module's own values where it has the functions for them, else for a single value. The module stays loaded meanwhile.
std::unique_ptr<FeedlinkBuffer> CreateFeedlinkBuffer();
