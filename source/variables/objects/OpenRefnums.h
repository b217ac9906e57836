// Refnums of what programs have opened: small numbers, of which one that was freed is the next to be used, so an old one may
// come to name another object. An object works without any lock held, however long it takes: one slow host stops nobody else.
#pragma once
#include "core/threads/Lock.h"
#include "variables/Counted.h"
#include "variables/JQStatus.h"
#include <array>
#include <atomic>
#include <bit>
#include <memory>

using RefnumSlotState = uint32_t;  // the marks of OpenRefnums, and in the upper bits how many use the object and its value

namespace fq::variable::dynamic {

// T has addRef, release and close(JQStatus&). Any thread may call.
template <class T> class OpenRefnums {
    struct Slot {
        // kLive, kHeld while one user keeps the others from the value, kUser for each user, and kReader for those of the value.
        // What has none of them is free, or about to be freed by who took the last away.
        std::atomic<uint32_t> state{0};
        T* object = nullptr;
        uint32_t next = 0;  // of the free ones
        Lock<"variable's value"> changing;  // whose owner has kHeld. Who waits for him gives him his priority
    };
    static constexpr uint32_t kLive = 1, kHeld = 2, kUser = 4, kReader = 1 << 17;

public:
    class Alone;

    // An object that isn't closed before the scope ends, if the refnum was open.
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
        // From here on it is a use like those of Find.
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
        Use(OpenRefnums* refnums, OrNull<Slot*> slot, uint32_t refnum, RefnumSlotState share)
            : m_refnums(refnums), m_slot(slot), m_object(slot ? slot->object : nullptr), m_refnum(refnum), m_share(share)
        {
        }

        OpenRefnums* m_refnums;
        Slot* m_slot;
        T* m_object;  // the slot is written to by all who use it
        uint32_t m_refnum, m_share;
    };

    // For a user who changes what the value is. It begins when those who work with the value have left, and lets nobody else
    // in; when it ends, the user works with the value himself.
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
        Use* const m_use;  // null: there is nothing to do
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

    // Never null. std::bad_alloc; 0: no number is left.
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
    // To work with the object's value: that stays what it is until the scope ends. Waits while somebody changes it.
    Use FindValue(uint32_t refnum) { return Find(refnum, kUser + kReader, kHeld); }

    // It is no refnum any more. Who uses the object goes on, and the last one closes it. False: it was none.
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
    Use Find(uint32_t refnum, RefnumSlotState share, RefnumSlotState waitsFor)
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

    // Block n has 2^n slots and never moves, so a slot is found without the lock.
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

    void Leave(uint32_t refnum, Slot* slot, RefnumSlotState share)
    {
        const uint32_t before = slot->state.fetch_sub(share, std::memory_order_release);
        if (before == share || before & kHeld) [[unlikely]]
            EndOrWake(refnum, slot, before);
    }

    [[gnu::noinline]] void EndOrWake(uint32_t refnum, Slot* slot, RefnumSlotState before)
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

    Lock<"OpenRefnums"> m_lock;  // which are free. Nothing but memory is taken under it
    uint32_t m_firstFree = 0, m_blockCount = 0;
    std::array<std::atomic<Slot*>, 24> m_blocks{};
};

// Those of variables, containers and end points; those of engines. VariableComponent empties both before anything else ends.
class IObject;
class IEngine;
using ObjectUse = OpenRefnums<IObject>::Use;
extern OpenRefnums<IObject> gRefnumMap;
extern OpenRefnums<IEngine> gEngineRefnumMap;

}  // namespace fq::variable::dynamic
