// The values of a data feed that have arrived but weren't read yet: the newest one, or as many as
// the feed's URL asks for. The newest value can be read repeatedly. Hold the lock of the feed when
// you use a buffer.
#pragma once
#include "types/core/variants/JqVariant.h"
#include "variables/feeds/FeedModule.h"

constexpr int32_t kMostFeedBytes = 0x6400000;

class FeedlinkBuffer {
public:
    virtual ~FeedlinkBuffer() = default;
    virtual void Reset(bool clearAll) = 0;  // if clearAll is false, the newest value remains
    virtual void ResetConstraints(int32_t maxBytes, int32_t maxSamples, bool diagnostics) = 0;
    virtual void Enqueue(const IFlexData& value) = 0;         // appends a copy; if there is no memory for it, nothing changes
    [[nodiscard]] virtual MgErr Peek(JqVariant* to) = 0;      // reads the oldest value
    virtual void Dequeue() = 0;                               // removes the oldest value; call when its reader has received it
    virtual bool FreshDataAvailable() const = 0;              // whether there are values that weren't read yet
    virtual int32_t GetMaxBytes() const = 0;
    virtual int32_t GetMaxSamples() const = 0;
    virtual bool GetDiagsRequested() const = 0;
    virtual double GetBytesUtil() const = 0;
    virtual double GetSamplesUtil() const = 0;
    virtual int32_t GetNumBytes() const = 0;
    virtual int32_t GetNumSamples() const = 0;
};

// Makes a buffer for values in the module's own form, or for a single value if the module lacks the
// functions for that. The module must remain loaded while the buffer exists.
std::unique_ptr<FeedlinkBuffer> CreateFeedlinkBuffer();
