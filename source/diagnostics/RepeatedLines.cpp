/*
 * Reduces a line to a 32-bit hash without its changing numbers and counts the lines per hash in
 * tables of fixed size. RepeatedLines keeps each kind until Forget, while RepeatedEvents starts
 * its counts again after a time and gives up the oldest kind when it needs room.
 */
#include "diagnostics/RepeatedLines.h"
#include <algorithm>

static bool IsDigit10(char c) { return c >= '0' && c <= '9'; }
static bool IsInNumber(char c) { return IsDigit10(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F') || c == 'x'; }

static uint32_t WithNext(uint32_t hash, char c) { return (hash ^ uint8_t(c)) * 0x01000193; }
constexpr uint32_t kEmptyHash = 0x811C9DC5;

static uint32_t HashWithoutNumbers(std::string_view line)
{
    uint32_t hash = kEmptyHash;
    bool isInNumber = false;
    for (const char c : line) {
        // A number begins with a decimal digit and then runs on over hex digits and x. So "at
        // 0x7fa0 in" and "at 0x81 in" hash alike, while the letters of "face" count.
        isInNumber = isInNumber ? IsInNumber(c) : IsDigit10(c);
        if (!isInNumber)
            hash = WithNext(hash, c);
    }
    return hash;
}

// Leaves out the port behind an address, as in "10.0.0.5:40034".
static uint32_t HashWithoutPorts(std::string_view event)
{
    uint32_t hash = kEmptyHash;
    bool isInPort = false;
    char former = 0;
    for (const char c : event) {
        isInPort = IsDigit10(c) && (isInPort || former == ':');
        if (!isInPort)
            hash = WithNext(hash, c);
        former = c;
    }
    return hash;
}

uint32_t RepeatedLines::Count(std::string_view line)
{
    const uint32_t hash = HashWithoutNumbers(line);
    for (size_t i = 0; i < m_kinds.size(); i++) {
        // Probes from the hash's own place onwards. Kinds are never removed singly, so the first
        // free place proves that the kind is new.
        Kind& kind = m_kinds[(hash + i) % m_kinds.size()];
        if (kind.count && kind.hash != hash)
            continue;
        kind.hash = hash;
        return ++kind.count;
    }
    return 1;  // too many kinds of lines to count; only the log's size limit applies
}

bool RepeatedLines::IsWritten(uint32_t count, uint32_t first)
{
    if (count <= first)
        return true;
    // Only powers of ten come down to 1: 1000 does, 200 stops at 2. A count of 0 would loop
    // forever, but has returned above.
    while (count % 10 == 0)
        count /= 10;
    return count == 1;
}

// Returns the kind with this hash. If it isn't there, the place of the kind that began first is reused.
RepeatedEvents::Kind& RepeatedEvents::Find(uint32_t hash)
{
    const auto same = std::ranges::find_if(m_kinds, [=](const Kind& kind) { return kind.count && kind.hash == hash; });
    if (same != m_kinds.end())
        return *same;
    // Unused places have begin 0, so they are normally taken before a used one is given up.
    Kind& oldest = *std::ranges::min_element(m_kinds, {}, &Kind::begin);
    return oldest = {hash, 0, 0};
}

RepeatedEvents::Place RepeatedEvents::Count(std::string_view event, uint32_t now, uint32_t* leftOut)
{
    Kind& kind = Find(HashWithoutPorts(event));
    *leftOut = 0;
    // The period runs from the first event of a kind, not from the latest. If 50 came in it, 20
    // were written and *leftOut becomes 30.
    if (!kind.count || now - kind.begin >= kSeconds) {
        *leftOut = kind.count - std::min(kind.count, kWritten);
        kind.begin = now;
        kind.count = 0;
    }
    kind.count++;
    return kind.count < kWritten ? Place::kWritten : kind.count == kWritten ? Place::kLastWritten : Place::kLeftOut;
}
