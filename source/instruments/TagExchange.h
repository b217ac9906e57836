// Lists of names as they are sent to development hosts, and the requests that hosts send. Numbers are big-endian. Texts are sent in
// blocks of 256 bytes each, and referred to by their position in the block, since the engine's own numbers for texts mean nothing to
// others.
#pragma once
#include "instruments/TagLists.h"
#include "net/NCAddr.h"
#include <functional>
#include <span>

// Returns the number of bytes read. Returns 0 if the data are shorter than their texts should be; *info is then unchanged.
uint32_t UnflattenCompatibilityTagInfo(const void* data, uint32_t size, CompatibilityTagInfo* info);
std::string FlattenCompatibilityTagInfo(const CompatibilityTagInfo& info);  // throws when memory is short
std::string FlattenTagList(OrNull<const TagList*> list);                    // empty for null; throws when memory is short

// Returns the list for a peer, or null if the type has no list or there is no memory. *changed, which may be null, tells whether the
// peer needs it.
TagList* GetRemoteTagList(const CompatibilityTagInfo& info, ConstPStr address, int32_t port, OrNull<int32_t*> changed);

// The main loop never waits for these lists: the search for devices may take long, and a device may not answer. Other threads make them.

// Answers a peer's request. The main loop calls `answer` with the reply, which is empty after an error: kCorruptErr for a damaged request,
// or kMemErr. Throws std::bad_alloc, and then doesn't answer.
using TagListAnswer = std::function<void(MgErr err, const std::string& reply)>;
void AnswerTagRequest(const NCAddr& peer, std::span<const uint8_t> request, TagListAnswer answer);
// Call when the peer has disconnected: a later one at that address has no lists yet.
void ForgetTagListsOf(const NCAddr& peer);
// Call when the engine ends, before the lists are deleted. Returns false if a search still lasts after a second.
[[nodiscard]] bool AwaitTagRequests();
