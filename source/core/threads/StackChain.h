// Call stacks for diagnostics. This target can't record stack frames, so every call stack is empty.
#pragma once
#include "core/MgErr.h"
#include "core/Types.h"
#include <memory>

struct StackCrawlFrame {
    uint32_t address;
    char function[128];
    uint32_t offset;  // from the function's start
};

struct StackCrawl {
    uint32_t count = 0;
    uint32_t reserved = 0;
    std::unique_ptr<StackCrawlFrame[]> frames;
};

class StackDecoder {
public:
    enum StackInfo : int32_t { kAddresses, kFunctions };
    virtual ~StackDecoder() = default;
    virtual void SetDecodeLevel(StackInfo level) = 0;
    virtual std::unique_ptr<StackCrawl> GetStackCrawl() = 0;
};

class NULLStackDecoder : public StackDecoder {
public:
    void SetDecodeLevel(StackInfo level) override {}
    std::unique_ptr<StackCrawl> GetStackCrawl() override;
};

class StackChain {
public:
    virtual ~StackChain() = default;
    virtual uint32_t Record(int32_t framesToSkip);
    virtual uint32_t RecordFrom(OrNull<void*> pc, OrNull<void*> sp, int32_t framesToSkip);
    virtual std::unique_ptr<StackDecoder> FrameDecoder() const;
    virtual uint32_t* GetBuffer() = 0;
    virtual uint32_t GetBufferEntries() const = 0;
    uint32_t Count() const { return m_count; }

private:
    uint32_t m_count = 0;
};

template <uint32_t N> class StackChainFS : public StackChain {
public:
    uint32_t* GetBuffer() override { return m_entries; }
    uint32_t GetBufferEntries() const override { return N; }

private:
    uint32_t m_entries[N] = {};
};
