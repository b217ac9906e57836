// All contexts, nodes and systems. Any thread may read the lists while it holds the lock; it must not hold it for
// longer than that.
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
    std::vector<JQContext*> contexts;  // in the order of their creation, like the other lists
    std::vector<CompNode*> nodes;
    std::vector<JQSystem*> systems;

    // Threads that are opening a context, with the node they open it under.
    std::vector<std::pair<const CompNode*, std::thread::id>> opening;
    Condition opened;
};
ContextLists& TheContextLists();  // never deleted, since other code may use it until the process ends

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

// Writes an address for messages, such as "(0x0012ab34)"; NULL for a null pointer.
struct DbgFmtAddress : DbgFmtToDebugStream {
    explicit DbgFmtAddress(OrNull<const void*> address) : m_address(address) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override
    {
        return m_address ? stream << DbgFmtPtr(m_address) : stream << "NULL";
    }
    const void* m_address;
};
inline constexpr uint8_t kEmptyPStr[1] = {0};
