// Counts the bytes sent to or received from a client, for each of the last 240 seconds that had any traffic. Seconds are those of
// UptimeInSecs. Main loop only.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

class NetTraffic {
public:
    void Add(uint32_t size, uint32_t inSecond);  // if there is no memory, nothing is counted

    struct Load {
        uint32_t start;               // when the first interval began
        std::vector<uint32_t> bytes;  // in each interval; empty if there was no traffic
    };
    // Returns the traffic since a given second, but at most that of the last day. Throws std::bad_alloc.
    Load Since(uint32_t sinceSecond, uint32_t nowSecond, uint32_t intervalSeconds) const;  // intervalSeconds must be at least 1

private:
    static constexpr int32_t kSeconds = 240;
    static constexpr uint32_t kDay = 86400;
    struct Entry {
        uint32_t second, bytes;
    };
    const Entry& Before(int32_t steps) const { return m_entries[(m_newest - steps + kSeconds) % kSeconds]; }

    std::unique_ptr<Entry[]> m_entries;
    int32_t m_newest = 0;
};

struct ClientTraffic {
    NetTraffic sent, received;
};
