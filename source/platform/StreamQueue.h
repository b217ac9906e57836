// Text for a stream that somebody reads, or doesn't: a pipe, a terminal, a file. Who has something to say never waits for the reader. What the
// stream doesn't take at once is kept, in order, and a thread of its own writes it when the stream takes it. When too much is kept, plain
// text is left out until the reader has caught up, and a line says how much is missing.
//
// It needs no memory but its own, so that it also tells of a lack of memory.
#pragma once
#include <atomic>
#include <cstddef>
#include <cstdint>
#include <mutex>
#include <string_view>
#include <sys/types.h>

enum class TextKind { kPlain, kMustBeRead };

class StreamQueue {
public:
    static constexpr uint32_t kRoom = 16 << 20;  // a power of two: places are counted without an end
    static constexpr uint32_t kRoomForPlain = kRoom - (448 << 10);  // the rest is for what a person must read

    // buffer has kRoom bytes and must outlive the queue.
    constexpr StreamQueue(int descriptor, char* buffer) : m_descriptor(descriptor), m_room(buffer) {}
    void Write(std::string_view text, TextKind kind);
    // For signals' handlers: without a lock, and behind what was there before. It takes that long at most, and a second when nobody reads.
    void WriteFromHandler(std::string_view text, int32_t mostMs);
    void Finish(int32_t* millisecondsInOut) const;  // lets the stream take what is kept; the time that is left

private:
    using Writer = size_t (*)(int descriptor, std::string_view text);  // how much of it is done with

    uint32_t Kept() const { return m_added - m_taken; }
    void Keep(std::string_view text, TextKind kind);
    void Add(std::string_view text);
    void AddMissing();
    void WriteSome(std::unique_lock<std::mutex>& lock, Writer write);
    void WriteAll();
    void StartThread();

    const int m_descriptor;
    char* const m_room;
    std::mutex m_lock;                   // of what follows. Nobody writes under it
    std::atomic<pid_t> m_writer = 0;     // the thread that is at it; 0: nobody
    std::atomic<uint32_t> m_added = 0, m_taken = 0;  // bytes, since the start
    uint32_t m_missing = 0;              // lines
};
