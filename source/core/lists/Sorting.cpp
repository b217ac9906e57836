#include "core/lists/Sorting.h"
#include <utility>

template <class Unit> static void Exchange(void* a, void* b, int32_t size)
{
    auto* x = static_cast<Unit*>(a);
    auto* y = static_cast<Unit*>(b);
    for (int32_t i = 0; i < size / int32_t(sizeof(Unit)); i++)
        std::swap(x[i], y[i]);
}

void ExchgL(void* a, void* b, int32_t size) { Exchange<uint32_t>(a, b, size); }
void ExchgW(void* a, void* b, int32_t size) { Exchange<uint16_t>(a, b, size); }
void ExchgB(void* a, void* b, int32_t size) { Exchange<uint8_t>(a, b, size); }

namespace {

using ExchangeProc = void (*)(void* a, void* b, int32_t size);

struct Range {
    uint8_t* lo;  // the first element
    uint8_t* hi;  // the last one
};

class Sorter {
public:
    Sorter(int32_t size, int32_t distance, CompareExProc compare, void* context)
        : m_size(size), m_distance(distance), m_compare(compare), m_context(context),
          m_exchange(size % 2 ? ExchgB : size % 4 ? ExchgW : ExchgL)
    {
    }

    void Sort(Range range)
    {
        // The shorter part is sorted first. So each range on the stack is less than half as
        // long as the one before it, and 32 entries are enough.
        Range stack[32];
        int32_t depth = 0;
        while (true) {
            if (range.hi - range.lo > 2 * m_distance) {
                uint8_t* pivot = Partition(range);
                Range below{range.lo, pivot - m_distance}, above{pivot + m_distance, range.hi};
                if (below.hi - below.lo > above.hi - above.lo)
                    std::swap(below, above);
                if (above.hi > above.lo)
                    stack[depth++] = above;
                range = below;
                continue;
            }
            SortUpToThree(range);
            if (depth == 0)
                return;
            range = stack[--depth];
        }
    }

private:
    int32_t Compare(const void* a, const void* b) const { return m_compare(a, b, m_context); }
    void Order(uint8_t* a, uint8_t* b)
    {
        if (Compare(a, b) > 0)
            m_exchange(a, b, m_size);
    }
    void OrderThree(uint8_t* lo, uint8_t* middle, uint8_t* hi)
    {
        Order(lo, middle);
        Order(lo, hi);
        Order(middle, hi);
    }
    void SortUpToThree(Range range)
    {
        if (range.hi - range.lo == 2 * m_distance)
            OrderThree(range.lo, range.lo + m_distance, range.hi);
        else if (range.hi > range.lo)
            Order(range.lo, range.hi);
    }

    // Returns the final position of the pivot.
    uint8_t* Partition(Range range)
    {
        uint8_t* middle = range.lo + (range.hi - range.lo) / m_distance / 2 * m_distance;
        OrderThree(range.lo, middle, range.hi);
        uint8_t* pivot = range.hi - m_distance;
        if (middle != pivot)
            m_exchange(middle, pivot, m_size);
        uint8_t* i = range.lo;
        uint8_t* j = pivot;
        while (true) {
            do
                i += m_distance;
            while (i < pivot && Compare(i, pivot) < 0);  // the limits keep an inconsistent comparison from leaving the range
            do
                j -= m_distance;
            while (j > i && Compare(j, pivot) > 0);
            if (i >= j)
                break;
            m_exchange(i, j, m_size);
        }
        if (i != pivot)
            m_exchange(i, pivot, m_size);
        return i;
    }

    int32_t m_size, m_distance;
    CompareExProc m_compare;
    void* m_context;
    ExchangeProc m_exchange;
};

}  // namespace

void QSort2Ex(void* base, int32_t count, int32_t size, int32_t stride, CompareExProc compare, OrNull<void*> argument)
{
    auto* first = static_cast<uint8_t*>(base);
    if (count > 1)
        Sorter(size, stride, compare, argument).Sort({first, first + (count - 1) * stride});
}

void QSortEx(void* base, int32_t count, int32_t size, CompareExProc compare, OrNull<void*> argument)
{
    QSort2Ex(base, count, size, size, compare, argument);
}

void QSort2(void* base, int32_t count, int32_t size, int32_t stride, CompareProc compare)
{
    QSort2Ex(base, count, size, stride, CmpToCmpEx, reinterpret_cast<void*>(compare));
}

void QSort(void* base, int32_t count, int32_t size, CompareProc compare) { QSort2(base, count, size, size, compare); }

int32_t CmpToCmpEx(const void* a, const void* b, void* compare) { return reinterpret_cast<CompareProc>(compare)(a, b); }

int32_t BinSearchEx(const void* base, int32_t count, int32_t size, const void* key, CompareExProc compare, OrNull<void*> argument)
{
    int32_t lo = 0, hi = count;
    while (lo < hi) {
        int32_t middle = lo + (hi - lo) / 2;
        int32_t order = compare(key, static_cast<const uint8_t*>(base) + middle * size, argument);
        if (order == 0)
            return middle;
        if (order < 0)
            hi = middle;
        else
            lo = middle + 1;
    }
    return ~lo;
}

int32_t BinSearch(const void* base, int32_t count, int32_t size, const void* key, CompareProc compare)
{
    return BinSearchEx(base, count, size, key, CmpToCmpEx, reinterpret_cast<void*>(compare));
}

int32_t CompareInt32s(const void* a, const void* b)
{
    int32_t x = *static_cast<const int32_t*>(a), y = *static_cast<const int32_t*>(b);
    return (x > y) - (x < y);
}

int32_t CompareInt32sEx(const void* a, const void* b, OrNull<void*>) { return CompareInt32s(a, b); }
