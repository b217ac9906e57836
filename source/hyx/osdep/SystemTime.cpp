#include "core/threads/Lock.h"
#include "hyx/osdep/LocalHost.h"
#include "hyx/osdep/SystemTime.h"
#include "hyx/osdep/Thread.h"
#include "platform/Clock.h"
#include <cstdlib>
#include <cstring>
#include <mutex>

namespace fq::hyx::osdep {

CallQPC::CallQPC() : m_frequency(fqTimestampFreq()) {}

uint64_t CallQPC::now(uint32_t nanosecondsInUnit) const
{
    uint64_t count = fqTimestamp64();
    uint64_t unitsInSecond = 1'000'000'000 / nanosecondsInUnit;
    // Convert whole seconds and the rest separately: their product may need more than 64 bits.
    return count / m_frequency * unitsInSecond + count % m_frequency * unitsInSecond / m_frequency;
}

ATime128 CurrentSystemTime()
{
    target::TimeSpec now{};
    target::clock_gettime(target::kRealTimeClock, &now);
    return ATime128::FromParts(now.seconds + k1970Time.GetSeconds(), uint64_t(now.nanoseconds * (0x1p64 / 1e9)));
}

namespace {

// Makes time stamps for GUIDs, in units of 100 ns. It uses the high-resolution counter, because the wall
// clock may not advance between two GUIDs.
class GuidClock {
public:
    struct Stamp {
        uint64_t time;      // since the year 1601
        uint32_t sequence;  // changes when the clock was set back
        uint8_t address[6];
    };

    Stamp Next()
    {
        std::lock_guard holder(m_lock);
        uint64_t time = Now();
        for (; time == m_last; time = Now())
            Yield();
        if (time < m_last)
            m_sequence = (m_sequence + 1) & kSequenceMask;
        m_last = time;
        if (!m_hasAddress)  // read only once, because that takes longer than all other steps
            m_hasAddress = GetEthernetAddress(m_address);
        Stamp stamp{time, m_sequence, {}};
        std::memcpy(stamp.address, m_address, sizeof m_address);
        return stamp;
    }

private:
    static constexpr uint32_t kSequenceMask = 0x3FFF;

    uint64_t Now() const { return m_counter.now(CallQPC::k_FILETIME) + m_offset; }

    Lock<"GuidClock"> m_lock;
    CallQPC m_counter;
    uint64_t m_offset = ConvertTime(CurrentSystemTime(), 1601, k100Nanoseconds, kRoundToZero) -
                        m_counter.now(CallQPC::k_FILETIME);
    uint64_t m_last = Now() - 1;
    uint8_t m_address[6] = {};
    bool m_hasAddress = false;
    uint32_t m_sequence = (std::rand() * 256u + std::rand() % 256) & kSequenceMask;
};

}  // namespace

void MakeGUID(JQGuidType* guid)
{
    static GuidClock clock;
    constexpr uint64_t kFrom1582To1601 = 6653 * 86400ull * 10'000'000;
    GuidClock::Stamp stamp = clock.Next();
    uint64_t time = stamp.time + kFrom1582To1601;
    guid->data1 = uint32_t(time);
    guid->data2 = uint16_t(time >> 32);
    guid->data3 = uint16_t(time >> 48 | 0x1000);  // version 1
    guid->data4[0] = uint8_t(stamp.sequence >> 8 | 0x80);
    guid->data4[1] = uint8_t(stamp.sequence);
    std::memcpy(guid->data4 + 2, stamp.address, sizeof stamp.address);
}

}  // namespace fq::hyx::osdep
