// Refnums of queues, events and everything else but objects that other engines send inside values. Their numbers could also be in use
// in this engine. So programs here get replacement numbers, which refer to nothing in this engine. When a replacement is sent back, the
// other engine gets its own number again. Main loop only.
#pragma once
#include "core/Types.h"
#include <list>
#include <map>
#include <utility>

class ForeignRefs {
public:
    using Engine = std::pair<uint32_t, uint16_t>;  // address and port: a machine may run several

    uint32_t Received(const Engine& engine, uint32_t theirs);  // returns the replacement. Throws std::bad_alloc
    uint32_t Sent(const Engine& engine, uint32_t refnum);  // returns the engine's own number, or 0 if it isn't one of that engine's

private:
    using Theirs = std::pair<Engine, uint32_t>;  // the engine and its own number
    struct Ref {
        uint32_t here;  // the replacement
        Theirs theirs;
    };
    using Place = std::list<Ref>::iterator;

    uint32_t NewNumber();
    void NoteUse(Place ref) { m_refs.splice(m_refs.end(), m_refs, ref); }

    std::list<Ref> m_refs;  // the one that was used last comes last
    std::map<uint32_t, Place> m_byNumber;
    std::map<Theirs, Place> m_byTheirs;
    uint32_t m_next = 0;
};
