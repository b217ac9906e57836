#include "core/threads/StackChain.h"
#include "core/Types.h"

std::unique_ptr<StackCrawl> NULLStackDecoder::GetStackCrawl() { return std::make_unique<StackCrawl>(); }

uint32_t StackChain::Record(int32_t framesToSkip) { return RecordFrom(nullptr, nullptr, framesToSkip); }

// Always records 0 frames, because the target can't capture its stack.
uint32_t StackChain::RecordFrom(OrNull<void*>, OrNull<void*>, int32_t) { return m_count = 0; }

std::unique_ptr<StackDecoder> StackChain::FrameDecoder() const { return std::make_unique<NULLStackDecoder>(); }
