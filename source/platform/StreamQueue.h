// Text for a stream that may be read slowly or not at all: a pipe, a terminal or a file. Writing never waits for
// the reader. Text that the stream doesn't accept at once is kept in order, and a separate thread writes it later.
// If too much is kept, plain text is dropped until the reader has caught up, and a line says how much is missing.
//
// The queue allocates no memory, so that it can also report a lack of memory.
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
    static constexpr uint32_t kRoom = 16 << 20;  // a power of two, because the byte counters wrap around
    static constexpr uint32_t kRoomForPlain = kRoom - (448 << 10);  // the rest is reserved for text that must be read

    // buffer needs kRoom bytes and must outlive the queue.
    constexpr StreamQueue(int descriptor, char* buffer) : m_descriptor(descriptor), m_room(buffer) {}
    void Write(std::string_view text, TextKind kind);
    // For signal handlers. Takes no lock. Writes the text already kept first. Takes at most mostMs milliseconds,
    // and gives up after a second if nothing is being read.
    void WriteFromHandler(std::string_view text, int32_t mostMs);
    // Waits until the stream has accepted the kept text; the argument receives the time left.
    void Finish(int32_t* millisecondsInOut) const;

private:
    using Writer = size_t (*)(int descriptor, std::string_view text);  // returns the number of bytes that needn't be written any more

    uint32_t Kept() const { return m_added - m_taken; }
    void Keep(std::string_view text, TextKind kind);
    void Add(std::string_view text);
    void AddMissing();
    void WriteSome(std::unique_lock<std::mutex>& lock, Writer write);
    void WriteAll();
    void StartThread();

    const int m_descriptor;
    char* const m_room;
    std::mutex m_lock;                   // protects the members after it; not held while writing
    std::atomic<pid_t> m_writer = 0;     // thread that is writing, or 0
    std::atomic<uint32_t> m_added = 0, m_taken = 0;  // in bytes, since the start
    uint32_t m_missing = 0;              // number of dropped lines
};
