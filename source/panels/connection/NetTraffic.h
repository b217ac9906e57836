// How much went to a client, or came from him, in each of the last 240 seconds with any traffic, which are told by UptimeInSecs. Main loop.
#pragma once
#include <cstdint>
#include <memory>
#include <vector>

class NetTraffic {
public:
    void Add(uint32_t size, uint32_t inSecond);  // without memory nothing is counted

    struct Load {
        uint32_t start;               // the second of the first interval
        std::vector<uint32_t> bytes;  // in each interval; empty: nothing has passed
    };
    // The last day's at most. std::bad_alloc
    Load Since(uint32_t sinceSecond, uint32_t nowSecond, uint32_t intervalSeconds) const;  // by UptimeInSecs; the interval from 1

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
