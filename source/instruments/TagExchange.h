// Lists of names as they go to the development host, and the requests that it sends. Numbers are big-endian. Texts lie in
// blocks, each in 256 bytes and known by its place there; the numbers that they have here mean nothing to others.
#pragma once
#include "instruments/TagLists.h"
#include "net/NCAddr.h"

// Gives the bytes read. 0: the data is too short for the texts that it promises, and the info stays as it was.
uint32_t UnflattenCompatibilityTagInfo(const void* data, uint32_t size, CompatibilityTagInfo* info);
std::string FlattenCompatibilityTagInfo(const CompatibilityTagInfo& info);  // throws when memory is short, as the next
std::string FlattenTagList(OrNull<const TagList*> list);                    // empty for null

// The list for a peer, and whether the peer needs it: *changed may be null. Null: the type has no list, or no memory.
TagList* GetRemoteTagList(const CompatibilityTagInfo& info, ConstPStr address, int32_t port, OrNull<int32_t*> changed);
// The answer to a request: whether the list is new to that peer, the request, and the list. Throws when memory is short.
std::string TagListReply(const NCAddr& peer, const CompatibilityTagInfo& info);
void ForgetTagListsOf(const NCAddr& peer);  // he has gone: the next one from there has none
