// Refnums of the objects that programs have opened. They are small numbers, and the last one freed
// is used next, so an old refnum may name another object later. No lock is held while an object
// works, however long that takes, so one slow host blocks no other object.
#pragma once
#include "core/threads/Lock.h"
#include "variables/Counted.h"
#include "variables/JQStatus.h"
#include <array>
#include <atomic>
#include <bit>
#include <memory>

namespace fq::variable::dynamic {

// T needs addRef, release and close(JQStatus&). Any thread may call.
template <class T> class OpenRefnums {
    struct Slot {
        // Contains kLive while the refnum is valid, kHeld while one user has exclusive access to
        // the value, kUser for each user, and kReader for each user of the value. A slot whose
        // state is 0 is free, or will be freed by the thread that removed the last flag.
        std::atomic<uint32_t> state{0};
        T* object = nullptr;
        uint32_t next = 0;  // next free slot, if this one is free
        // Locked while kHeld is set. A lock, so that waiting threads pass their priority on to its
        // owner.
        Lock<"variable's value"> changing;
    };
    static constexpr uint32_t kLive = 1, kHeld = 2, kUser = 4, kReader = 1 << 17;

public:
    class Alone;

    // A reference to the object behind a refnum. While it exists the object isn't closed. It is
    // empty if the refnum wasn't open.
    class Use {
    public:
        Use(Use&& other) noexcept
            : m_refnums(other.m_refnums), m_slot(std::exchange(other.m_slot, nullptr)), m_object(std::exchange(other.m_object, nullptr)),
              m_refnum(other.m_refnum), m_share(other.m_share)
        {
        }
        Use& operator=(Use&&) = delete;
        ~Use()
        {
            if (m_slot)
                m_refnums->Leave(m_refnum, m_slot, m_share);
        }
        // Stops using the value. Afterwards this object is like one that Find returned.
        void LeaveValue()
        {
            if (m_slot && m_share != kUser)
                m_refnums->Leave(m_refnum, m_slot, std::exchange(m_share, kUser) - kUser);
        }
        explicit operator bool() const { return m_object; }
        T* get() const { return m_object; }
        T* operator->() const { return m_object; }
        T& operator*() const { return *m_object; }

    private:
        friend OpenRefnums;
        Use(OpenRefnums* refnums, OrNull<Slot*> slot, uint32_t refnum, uint32_t share)
            : m_refnums(refnums), m_slot(slot), m_object(slot ? slot->object : nullptr), m_refnum(refnum), m_share(share)
        {
        }

        OpenRefnums* m_refnums;
        Slot* m_slot;
        T* m_object;  // a copy, because all users write to the slot
        uint32_t m_refnum, m_share;
    };

    // Exclusive access to the value, for a user that changes its type. The constructor waits until
    // no other user works with the value, and keeps new ones waiting. Afterwards `use` gives access
    // to the value, as if it came from FindValue.
    class Alone {
    public:
        explicit Alone(OrNull<Use*> use) : m_use(use && use->m_slot ? use : nullptr)
        {
            if (!m_use)
                return;
            m_use->LeaveValue();
            m_use->m_slot->changing.lock();
            std::atomic<uint32_t>& state = m_use->m_slot->state;
            state.fetch_or(kHeld, std::memory_order_relaxed);
            uint32_t seen;
            while ((seen = state.load(std::memory_order_acquire)) >= kReader)
                state.wait(seen, std::memory_order_relaxed);
        }
        ~Alone()
        {
            if (!m_use)
                return;
            m_use->m_share = kUser + kReader;
            m_use->m_slot->state.fetch_add(kReader - kHeld, std::memory_order_release);
            m_use->m_slot->changing.unlock();
        }
        Alone(const Alone&) = delete;
        Alone& operator=(const Alone&) = delete;

    private:
        Use* const m_use;  // null if there is nothing to lock
    };

    constexpr OpenRefnums() = default;
    OpenRefnums(const OpenRefnums&) = delete;
    OpenRefnums& operator=(const OpenRefnums&) = delete;
    ~OpenRefnums()
    {
        CloseAll();
        for (auto& block : m_blocks)
            delete[] block.load();
    }

    // Returns a refnum for the object, which must not be null. Throws std::bad_alloc; returns 0 if
    // no number is left.
    uint32_t Add(const SmartPtr<T>& object)
    {
        const std::lock_guard hold(m_lock);
        if (!m_firstFree && !Grow())
            return 0;
        const uint32_t refnum = m_firstFree;
        Slot* const slot = At(refnum);
        m_firstFree = slot->next;
        object->addRef();
        slot->object = object.get();
        slot->state = kLive;
        return refnum;
    }

    Use Find(uint32_t refnum) { return Find(refnum, kUser, 0); }
    // Returns the object to work with its value, whose type doesn't change while the result exists.
    // Waits while another user changes it.
    Use FindValue(uint32_t refnum) { return Find(refnum, kUser + kReader, kHeld); }

    // Makes the refnum invalid. The object is closed when its last user has finished. Returns false
    // if the refnum was invalid already.
    bool Close(uint32_t refnum, JQStatus& status)
    {
        Slot* const slot = At(refnum);
        const uint32_t before = slot ? slot->state.fetch_and(~kLive) : 0;
        if (before == kLive)
            End(refnum, slot, status);
        return before & kLive;
    }

    void CloseAll()
    {
        JQStatus nobodyAsks;
        for (uint32_t refnum = 1; At(refnum); refnum++)
            Close(refnum, nobodyAsks);
    }

private:
    Use Find(uint32_t refnum, uint32_t share, uint32_t waitsFor)
    {
        Slot* const slot = At(refnum);
        uint32_t state = slot ? slot->state.load(std::memory_order_relaxed) : 0;
        while (state & kLive)
            if (state & waitsFor) [[unlikely]] {
                state = AwaitChange(slot);
            } else if (slot->state.compare_exchange_weak(state, state + share, std::memory_order_relaxed)) {
                std::atomic_thread_fence(std::memory_order_acquire);
                return Use(this, slot, refnum, share);
            }
        return Use(this, nullptr, refnum, 0);
    }

    [[gnu::noinline]] static uint32_t AwaitChange(Slot* slot)
    {
        const std::lock_guard afterIt(slot->changing);
        return slot->state.load(std::memory_order_relaxed);
    }

    // Block n has 2^n slots and never moves, so finding a slot needs no lock.
    Slot* At(uint32_t refnum) const
    {
        const uint32_t block = uint32_t(std::bit_width(refnum)) - 1;  // huge for 0
        Slot* const slots = block < m_blocks.size() ? m_blocks[block].load(std::memory_order_relaxed) : nullptr;
        std::atomic_thread_fence(std::memory_order_acquire);  // cheaper than an acquiring load
        return slots ? &slots[refnum - (1u << block)] : nullptr;
    }

    bool Grow()
    {
        if (m_blockCount == m_blocks.size())
            return false;
        const uint32_t first = 1u << m_blockCount;
        Slot* const slots = new Slot[first];
        for (uint32_t i = 0; i + 1 < first; i++)
            slots[i].next = first + i + 1;
        m_blocks[m_blockCount++] = slots;
        m_firstFree = first;
        return true;
    }

    void Leave(uint32_t refnum, Slot* slot, uint32_t share)
    {
        const uint32_t before = slot->state.fetch_sub(share, std::memory_order_release);
        if (before == share || before & kHeld) [[unlikely]]
            EndOrWake(refnum, slot, before);
    }

    [[gnu::noinline]] void EndOrWake(uint32_t refnum, Slot* slot, uint32_t before)
    {
        if (before & kHeld)
            return slot->state.notify_all();
        JQStatus nobodyAsks;
        std::atomic_thread_fence(std::memory_order_acquire);
        End(refnum, slot, nobodyAsks);
    }

    void End(uint32_t refnum, Slot* slot, JQStatus& status)
    {
        T* const object = std::exchange(slot->object, nullptr);
        {
            const std::lock_guard hold(m_lock);
            slot->next = m_firstFree;
            m_firstFree = refnum;
        }
        object->close(status);
        object->release();
    }

    Lock<"OpenRefnums"> m_lock;  // guards the list of free slots. Only memory is allocated under it
    uint32_t m_firstFree = 0, m_blockCount = 0;
    std::array<std::atomic<Slot*>, 24> m_blocks{};
};

// The refnums of variables, containers and end points, and those of engines. VariableComponent
// closes all of them before it ends anything else.
class IObject;
class IEngine;
using ObjectUse = OpenRefnums<IObject>::Use;
extern OpenRefnums<IObject> gRefnumMap;
extern OpenRefnums<IEngine> gEngineRefnumMap;

}  // namespace fq::variable::dynamic
