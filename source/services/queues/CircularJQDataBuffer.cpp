/*
 * Keeps elements in a ring of slots, where m_read, m_write and m_count tell which slots are in
 * use. Spare slots hold valid data too, so adding and removing can swap a datum with a slot
 * without leaving memory ownerless. Insert calls Grow when the slots run out, and Grow has MoveTo
 * build a larger block. GetAll sizes the caller's array and lets TakeInto copy the elements or
 * swap them out.
 */
#include "services/queues/CircularJQDataBuffer.h"
#include "core/DebugStream.h"
#include "types/core/descriptors/ReleaseData.h"
#include "types/kinds/containers/ArrayBlock.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDCluster.h"
#include <algorithm>
#include <climits>

TDR ArrayElementOf(const TDR& element) { return element.IsArray() ? TDR(TDWCluster("") << element) : element; }

CircularJQDataBuffer::CircularJQDataBuffer(int32_t capacity, int32_t limitOrNone, const ElementType& type, bool lossy)
    : m_type(type), m_arrayElement(ArrayElementOf(type.Td())), m_maximum(limitOrNone), m_lossy(lossy)
{
    // With a limit of 0, Insert would take an empty buffer for a full one, since m_count would
    // equal m_maximum.
    if (!m_maximum) {
        DBG_REPORT(kDWarn, "Max space cannot be zero; changing to -1 (unbounded)");
        m_maximum = -1;
    }
    if (m_maximum < 1 && m_lossy) {
        DBG_REPORT(kDWarn, "Without bounds, setting lossy TRUE is meaningless.");
        m_lossy = false;
    } else if (m_maximum > 0 && capacity > m_maximum) {
        DBG_REPORT(kDWarnInternal, "Why allocate more space than needed?");
        capacity = m_maximum;
    }
    (void)Grow(capacity);  // after an error the first element tries again
}

CircularJQDataBuffer::~CircularJQDataBuffer()
{
    if (!m_slots)
        return;
    (void)ReleaseData(m_type.Td(), m_slots, uint32_t(m_capacity));
    DSDisposePtr(m_slots);
}

int32_t CircularJQDataBuffer::AutomaticCapacity() const
{
    // Doubling ends above 131071 slots: 65536 becomes 131072, and that becomes 393216. The sum has
    // 64 bits, so it can't overflow before it is cut to the limit or INT_MAX.
    constexpr int32_t kFirst = 1024, kDoubledUpTo = 0x1FFFF, kStep = 0x40000;
    const int64_t more = !m_capacity ? kFirst : m_capacity > kDoubledUpTo ? int64_t(m_capacity) + kStep : 2 * m_capacity;
    return int32_t(std::min<int64_t>(more, m_maximum > 0 ? m_maximum : INT_MAX));
}

MgErr CircularJQDataBuffer::Grow(int32_t capacityOrAuto)
{
    if (m_capacity == INT_MAX || (m_maximum > 0 && m_capacity >= m_maximum))
        return kBufferFullErr;
    if (capacityOrAuto < 0) {
        capacityOrAuto = AutomaticCapacity();
    } else if (m_maximum > 0 && capacityOrAuto > m_maximum) {
        DBG_REPORT(kDWarnInternal, "Cannot allocate more space than maximum");
        capacityOrAuto = m_maximum;
    }
    if (capacityOrAuto <= m_capacity) {
        DBG_REPORT(kDWarn, "Do not call to deallocate space.");
        return kArgErr;
    }
    const MgErr err = MoveTo(capacityOrAuto);
    // If memory is short for a big step, a single slot may still fit: when 2048 fails at a
    // capacity of 1024, 1025 is tried.
    return err && capacityOrAuto > m_capacity + 1 ? MoveTo(m_capacity + 1) : err;
}

MgErr CircularJQDataBuffer::Fill(uint8_t* slots, int32_t first, int32_t endIndex) const
{
    const uint32_t size = m_type.Size();
    uint8_t* const from = slots + size_t(first) * size;
    uint8_t* const to = slots + size_t(endIndex) * size;
    ClearMem(from, uint32_t(to - from));
    if (!EltNeedsInflate(m_type.Td()))
        return kNoErr;
    const MgErr err = InflateElements(*m_type.Td().GetTDImpPtr(), from, uint32_t(endIndex - first), kForNewDatum);
    if (err)
        (void)ReleaseData(m_type.Td(), from, uint32_t(endIndex - first));  // only the first error is reported
    return err;
}

// Moves the elements to a new buffer, where they begin at the first slot.
MgErr CircularJQDataBuffer::MoveTo(int32_t capacity)
{
    // Computed in 64 bits so that a product too large for the 32-bit sizes below is noticed and
    // treated as lack of memory.
    const uint64_t bytes = uint64_t(capacity) * m_type.Size();
    auto* const slots = bytes > INT_MAX ? nullptr : static_cast<uint8_t*>(DSNewPtr(std::max(uint32_t(bytes), 1u)));
    if (!slots)
        return kMemErr;
    // Only the slots beyond the old capacity are filled, as the old data will land in the others.
    // This step can fail, so it comes before the old block is touched.
    if (const MgErr err = Fill(slots, m_capacity, capacity)) {
        DSDisposePtr(slots);
        return err;
    }
    if (m_slots) {
        // Spare slots move too, because they own data. With 4 slots and m_read at 3, slot 3 goes
        // to 0, and slots 0 to 2 go to 1 to 3. The old block is then freed without releasing its
        // data, which the new one owns.
        const uint32_t tail = uint32_t(m_capacity - m_read) * m_type.Size();
        MoveBlock(Slot(m_read), slots, tail);
        MoveBlock(m_slots, slots + tail, uint32_t(m_read) * m_type.Size());
        DSDisposePtr(m_slots);
    }
    m_slots = slots;
    m_capacity = capacity;
    m_read = 0;
    m_write = m_count;
    return kNoErr;
}

// Call when the buffer is full: the slot behind the newest element is then that of the oldest, which is replaced.
void CircularJQDataBuffer::Replace(void* datumInOut, bool atBack)
{
    // An element added at the front replaces the newest one, at the back: with 3 slots and both
    // indexes at 1, slot 0 is overwritten and becomes the front.
    if (!atBack)
        m_read = m_write = Before(m_write);
    m_type.Swap(datumInOut, Slot(m_write));
    if (atBack)
        m_read = m_write = Next(m_write);
}

MgErr CircularJQDataBuffer::Insert(void* datumInOut, bool atBack, OrNull<uint8_t*> overflow)
{
    if (!datumInOut) {
        DBG_REPORT(kDWarn, "Element to add is a required input.");
        return kArgErr;
    }
    if (m_count == m_capacity) {
        if (m_count == m_maximum && (m_lossy || overflow)) {
            if (overflow)
                *overflow = 1;
            Replace(datumInOut, atBack);
            return kNoErr;
        }
        if (const MgErr err = Grow(-1))
            return err;
    }
    // Growing moves the front element to slot 0, so its index is read only now.
    if (!atBack)
        m_read = Before(m_read);
    m_type.Swap(datumInOut, Slot(atBack ? m_write : m_read));
    if (atBack)
        m_write = Next(m_write);
    m_count++;
    return kNoErr;
}

MgErr CircularJQDataBuffer::Remove(OrNull<void*> destination, bool copy)
{
    if (!m_count)
        return kBufferEmptyErr;
    if (copy)
        return destination ? m_type.Copy(Slot(m_read), destination) : kNoErr;
    // The slot takes over the destination's old datum, which must therefore be valid.
    if (destination)
        m_type.Swap(destination, Slot(m_read));
    m_read = Next(m_read);
    m_count--;
    return kNoErr;
}

MgErr CircularJQDataBuffer::TakeInto(uint8_t* elements, bool keep)
{
    // Remove lowers m_count, so the loop needs the initial number. Only copying can fail here, and
    // it takes nothing out.
    const int32_t count = m_count;
    for (int32_t i = 0, slot = m_read; i < count; i++, slot = Next(slot), elements += m_type.Size()) {
        const MgErr err = keep ? m_type.Copy(Slot(slot), elements) : Remove(elements, false);
        if (err)
            return err;
    }
    return kNoErr;
}

MgErr CircularJQDataBuffer::EmptyArray(UHandle* array) const { return Set1DArraySizeFromTDR(m_arrayElement, array, 0); }

MgErr CircularJQDataBuffer::GetAll(const TDR& arrayTypeOrNone, OrNull<UHandle*> destination, bool keep)
{
    if (arrayTypeOrNone.IsArrayInterface()) {
        DBG_REPORT(kDWarnInternal, "CircularJQDataBuffer::GetAll : Array interface not handled");
        return kFailureErr;
    }
    if (destination)
        if (const MgErr err = EmptyArray(destination))
            return err;
    if (!m_count)
        return kBufferEmptyErr;
    if (!destination) {
        if (!keep)
            Clear();
        return kNoErr;
    }
    if (const MgErr err = Set1DArraySizeFromTDR(m_arrayElement, destination, uint32_t(m_count)))
        return err;
    // The elements follow the 32-bit length at an offset that suits their alignment, such as 8
    // instead of 4 for a type aligned to 8 bytes.
    const MgErr err = TakeInto(**destination + m_arrayElement.AlignDatum(sizeof(int32_t)), keep);
    if (err)
        (void)EmptyArray(destination);  // only the first error is reported
    return err;
}
