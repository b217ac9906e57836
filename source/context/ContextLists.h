// All contexts, nodes and systems. Looked at on any thread, under the lock, and never longer than for a look.
#pragma once
#include "core/DebugStream.h"
#include "core/threads/Lock.h"
#include <algorithm>
#include <thread>
#include <vector>

class CompNode;
class JQContext;
class JQSystem;

struct ContextLists {
    Lock<"ContextLists"> lock;
    std::vector<JQContext*> contexts;  // in the order of their creation, like the others
    std::vector<CompNode*> nodes;
    std::vector<JQSystem*> systems;

    // Who opens a context under which node.
    std::vector<std::pair<const CompNode*, std::thread::id>> opening;
    Condition opened;
};
ContextLists& TheContextLists();  // outlives everything that may ask at the end of the process

template <class T> bool Contains(const std::vector<T*>& list, OrNull<const void*> item)
{
    return item && std::find(list.begin(), list.end(), item) != list.end();
}

template <class T> bool EraseFirst(std::vector<T*>& list, const void* item)
{
    auto at = std::find(list.begin(), list.end(), item);
    if (at == list.end())
        return false;
    list.erase(at);
    return true;
}

// For "(0x0012ab34)" in messages; a null pointer is NULL.
struct DbgFmtAddress : DbgFmtToDebugStream {
    explicit DbgFmtAddress(OrNull<const void*> address) : m_address(address) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override
    {
        return m_address ? stream << DbgFmtPtr(m_address) : stream << "NULL";
    }
    const void* m_address;
};
inline constexpr uint8_t kEmptyPStr[1] = {0};
