// The elements of a queue or notifier, in a ring that grows up to a limit. Elements are exchanged with the caller's datum,
// not copied, so the memory they hold always has one owner. Call with the unit's lock held.
#pragma once
#include "services/queues/ElementType.h"

// Returns the element type for arrays of such elements. Arrays can't contain arrays, so those are put into clusters.
TDR ArrayElementOf(const TDR& element);

class CircularJQDataBuffer {
public:
    // A limit below 1 means no limit. If the buffer is lossy and full, a new element replaces an old one.
    CircularJQDataBuffer(int32_t capacity, int32_t limitOrNone, const ElementType& type, bool lossy);
    ~CircularJQDataBuffer();
    CircularJQDataBuffer(const CircularJQDataBuffer&) = delete;
    CircularJQDataBuffer& operator=(const CircularJQDataBuffer&) = delete;

    const ElementType& Type() const { return m_type; }
    int32_t Count() const { return m_count; }
    int32_t Maximum() const { return m_maximum; }
    bool HasRoom() const { return m_maximum < 1 || m_count < m_maximum; }

    // Changes the number of slots; a negative capacity chooses one. Returns kBufferFullErr at the limit. After kMemErr and
    // other errors nothing has changed.
    [[nodiscard]] MgErr Grow(int32_t capacityOrAuto);
    // Makes sure that an empty buffer can take an element. Returns kMemErr if there was no memory for slots when the buffer
    // was created.
    [[nodiscard]] MgErr HaveSlots() { return m_capacity ? kNoErr : Grow(-1); }
    // Adds an element. Afterwards, datumInOut holds the slot's old content, which the caller must release. If `overflow`
    // isn't null, a full buffer accepts the element, too, as a lossy one does, and sets the flag. Returns kBufferFullErr or
    // kMemErr.
    [[nodiscard]] MgErr Insert(void* datumInOut, bool atBack, OrNull<uint8_t*> overflow = nullptr);
    // Removes the front element, or with `copy` only copies it. A null destination drops the element. Returns
    // kBufferEmptyErr, or the error of copying.
    [[nodiscard]] MgErr Remove(OrNull<void*> destination, bool copy);
    // Replaces *destination with an array of all elements. Returns kBufferEmptyErr, with an empty array, if there are none.
    // After any other error the elements remain in the buffer.
    [[nodiscard]] MgErr GetAll(const TDR& arrayTypeOrNone, OrNull<UHandle*> destination, bool keep);
    [[nodiscard]] MgErr EmptyArray(UHandle* array) const;  // makes the array empty; its type must be that of such elements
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
    int32_t m_write = 0;  // index for the next element at the back
    int32_t m_read = 0;   // index of the front element
    int32_t m_count = 0;
    int32_t m_capacity = 0;
    int32_t m_maximum;
    uint8_t* m_slots = nullptr;  // each slot always holds a valid datum
    bool m_lossy;
};
