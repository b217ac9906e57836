/*
 * Reverses the bytes of numbers, either in equally spaced words or in records whose layout a
 * PlainWords describes. The Add functions first collect groups of equal words in the order of the
 * datum. Turn then walks these groups and moves both pointers past each one.
 */
#include "types/kinds/numbers/TurnedWords.h"
#include "text/streams/Endianizer.h"

template <class Word> static void TurnWord(const uint8_t* from, uint8_t* to)
{
    if constexpr (sizeof(Word) == sizeof(uint64_t[2]))
        gSwappingEndianizer->Read16ByteVal(from, to);
    else
        Endianizer::WriteReversed(Endianizer::ReadInOrder<Word>(from), to);
}

template <class Word>
static void TurnEach(int32_t words, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count)
{
    // Handles one word position in all data before the next. With 2 words of 4 bytes and a
    // `fromStep` of 12, it reads offsets 0, 12, 24 and so on, then 4, 16, 28.
    for (; words > 0; --words, from += sizeof(Word), to += sizeof(Word)) {
        const uint8_t* source = from;
        uint8_t* destination = to;
        for (int32_t i = count; i > 0; --i, source += fromStep, destination += toStep)
            TurnWord<Word>(source, destination);
    }
}

void TurnWords(int32_t wordSize, int32_t words, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count)
{
    switch (wordSize) {
    case 1: return TurnEach<uint8_t>(words, from, fromStep, to, toStep, count);
    case 2: return TurnEach<uint16_t>(words, from, fromStep, to, toStep, count);
    case 4: return TurnEach<uint32_t>(words, from, fromStep, to, toStep, count);
    case 8: return TurnEach<uint64_t>(words, from, fromStep, to, toStep, count);
    default: TurnEach<uint64_t[2]>(words, from, fromStep, to, toStep, count);
    }
}

static void TurnWord(int32_t size, const uint8_t* from, uint8_t* to)
{
    switch (size) {
    case 1: *to = *from; return;
    case 2: return TurnWord<uint16_t>(from, to);
    case 4: return TurnWord<uint32_t>(from, to);
    case 8: return TurnWord<uint64_t>(from, to);
    default: TurnWord<uint64_t[2]>(from, to);
    }
}

// Reverses the bytes of each word in a single record. Records mostly contain words of several sizes.
template <class Group> static void TurnOne(const Group* group, int32_t bytes, const uint8_t* from, uint8_t* to)
{
    for (; bytes > 0; ++group) {
        const int32_t size = group->size * group->count;
        // A lone word goes straight to the function for its size. The steps of 0 have no effect,
        // as there is only one datum.
        if (group->count == 1)
            TurnWord(size, from, to);
        else
            TurnWords(group->size, group->count, from, 0, to, 0, 1);
        from += size;
        to += size;
        bytes -= size;
    }
}

void PlainWords::Turn(uint32_t firstGroup, int32_t bytes, const uint8_t* from, int32_t fromStep, uint8_t* to, int32_t toStep, int32_t count) const
{
    if (count == 1)
        return TurnOne(&m_groups[firstGroup], bytes, from, to);
    // `bytes` must end where a group ends, since each group is turned whole.
    for (const Group* group = &m_groups[firstGroup]; bytes > 0; ++group) {
        const int32_t size = group->size * group->count;
        TurnWords(group->size, group->count, from, fromStep, to, toStep, count);
        from += size;
        to += size;
        bytes -= size;
    }
}

void PlainWords::Add(const Group& group)
{
    constexpr size_t kMany = 64;
    // The 65th group makes the layout unknown for good. The swap below also frees the vector's
    // memory, which clear() would keep.
    if (m_groups.size() == kMany)
        m_areKnown = false;
    if (m_areKnown)
        m_groups.push_back(group);
    else
        std::vector<Group>().swap(m_groups);
}

void PlainWords::Add(const TDImp& number, bool extendsLast)
{
    // A complex number with a PlainSize of 16 gives 2 words of 8 bytes. If it extends a last group
    // of 8-byte words, that group's count grows by 2.
    const int32_t size = WordSizeOf(number), count = number.PlainSize() / size;
    if (extendsLast && !m_groups.empty() && m_groups.back().size == size)
        m_groups.back().count += count;
    else
        Add(Group{size, count});
}

void PlainWords::Add(const PlainWords& inner)
{
    m_areKnown &= inner.m_areKnown;
    for (const Group& group : inner.m_groups)
        Add(group);
}
