// The elements of a queue or notifier: a ring that grows up to a limit. Elements come and go by exchange with the caller's
// datum, so what they hold has one owner at any time. No lock: its unit has one.
#pragma once
#include "services/queues/ElementType.h"

// What arrays of such elements have: no array holds arrays, so those go into clusters.
TDR ArrayElementOf(const TDR& element);

class CircularJQDataBuffer {
public:
    // A maximum below 1: no limit. Lossy: when the ring is full, a new element takes the place of an old one.
    CircularJQDataBuffer(int32_t capacity, QueueBound limitOrNone, const ElementType& type, bool lossy);
    ~CircularJQDataBuffer();
    CircularJQDataBuffer(const CircularJQDataBuffer&) = delete;
    CircularJQDataBuffer& operator=(const CircularJQDataBuffer&) = delete;

    const ElementType& Type() const { return m_type; }
    int32_t Count() const { return m_count; }
    int32_t Maximum() const { return m_maximum; }
    bool HasRoom() const { return m_maximum < 1 || m_count < m_maximum; }

    // Below 0: as many slots as seem right. kBufferFullErr: the limit. kMemErr and others: nothing has changed.
    [[nodiscard]] MgErr Grow(int32_t capacityOrAuto);
    // An empty buffer then has room for the next element. kMemErr: there was no memory from the beginning.
    [[nodiscard]] MgErr HaveSlots() { return m_capacity ? kNoErr : Grow(-1); }
    // The caller's datum then holds what the slot held; it is the caller's to release. With an overflow flag the buffer
    // takes the element even when it is full, as a lossy one does, and sets the flag. kBufferFullErr; kMemErr
    [[nodiscard]] MgErr Insert(void* datumInOut, bool atBack, OrNull<uint8_t*> overflow = nullptr);
    // The front element; with copy it stays. kBufferEmptyErr; the error of the copy. Null: the element is dropped.
    [[nodiscard]] MgErr Remove(OrNull<void*> destination, bool copy);
    // All, as an array in place of the old one. kBufferEmptyErr: an empty array. Else a failure keeps the elements here.
    [[nodiscard]] MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<UHandle*> destination, bool keep);
    [[nodiscard]] MgErr EmptyArray(UHandle* array) const;  // one of such elements
    void Clear() { m_read = m_write = m_count = 0; }

private:
    uint8_t* Slot(int32_t index) const { return m_slots + size_t(index) * m_type.Size(); }
    int32_t Next(int32_t index) const { return index + 1 == m_capacity ? 0 : index + 1; }
    int32_t Before(int32_t index) const { return (index ? index : m_capacity) - 1; }
    int32_t AutomaticCapacity() const;
    MgErr MoveTo(int32_t capacity);
    MgErr Fill(uint8_t* slots, int32_t first, int32_t endIndex) const;
    void Replace(void* datumInOut, bool atBack);
    MgErr TakeInto(uint8_t* elements, bool keep);

    ElementType m_type;
    TDR m_arrayElement; 
    int32_t m_write = 0;  // where the next element at the back goes
    int32_t m_read = 0;   // the front element
    int32_t m_count = 0;
    int32_t m_capacity = 0;
    int32_t m_maximum;
    uint8_t* m_slots = nullptr;  // each always holds a valid datum
    bool m_lossy;
};
