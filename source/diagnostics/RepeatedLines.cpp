#include "diagnostics/RepeatedLines.h"

static bool IsDigit10(char c) { return c >= '0' && c <= '9'; }
static bool IsInNumber(char c) { return IsDigit10(c) || (c >= 'a' && c <= 'f') || (c >= 'A' && c <= 'F') || c == 'x'; }

static uint32_t HashWithoutNumbers(std::string_view line)
{
    uint32_t hash = 0x811C9DC5;
    bool isInNumber = false;
    for (const char c : line) {
        isInNumber = isInNumber ? IsInNumber(c) : IsDigit10(c);
        if (!isInNumber)
            hash = (hash ^ uint8_t(c)) * 0x01000193;
    }
    return hash;
}

uint32_t RepeatedLines::Count(std::string_view line)
{
    const uint32_t hash = HashWithoutNumbers(line);
    for (size_t i = 0; i < m_kinds.size(); i++) {
        Kind& kind = m_kinds[(hash + i) % m_kinds.size()];
        if (kind.count && kind.hash != hash)
            continue;
        kind.hash = hash;
        return ++kind.count;
    }
    return 1;  // too many kinds of lines to count; only the log's size limit applies
}

bool RepeatedLines::IsWritten(uint32_t count)
{
    if (count <= kWritten)
        return true;
    while (count % 10 == 0)
        count /= 10;
    return count == 1;
}
