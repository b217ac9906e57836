#include "platform/StreamQueue.h"
#include "platform/Clock.h"
#include <algorithm>
#include <cerrno>
#include <csignal>
#include <cstdio>
#include <cstring>
#include <fcntl.h>
#include <poll.h>
#include <pthread.h>
#include <sys/socket.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace {

// Returns how many bytes are done with. Text that can never be written, such as to a pipe without a reader,
// counts as done.
size_t Done(ssize_t written, size_t size)
{
    if (written >= 0)
        return size_t(written);
    return errno == EAGAIN || errno == EINTR ? 0 : size;
}

// Writes through a second opening of the stream in non-blocking mode, since other processes share the first
// one and rely on its mode. A stream that belongs to another user can't be opened again.
size_t WriteToOwnOpening(int descriptor, std::string_view text)
{
    char name[32];
    snprintf(name, sizeof name, "/proc/self/fd/%d", descriptor);
    const int opening = open(name, O_WRONLY | O_NONBLOCK | O_NOCTTY | O_CLOEXEC);
    if (opening < 0)
        return errno == ENXIO ? text.size() : 0;  // ENXIO: the other end is closed
    const size_t done = Done(write(opening, text.data(), text.size()), text.size());
    close(opening);
    return done;
}

// Writes as much as the stream accepts now.
size_t WriteNow(int descriptor, std::string_view text)
{
    struct stat status;
    if (fstat(descriptor, &status))
        return text.size();
    if (S_ISSOCK(status.st_mode))
        return Done(send(descriptor, text.data(), text.size(), MSG_DONTWAIT | MSG_NOSIGNAL), text.size());
    if (S_ISFIFO(status.st_mode) || S_ISCHR(status.st_mode))
        return WriteToOwnOpening(descriptor, text);
    return Done(write(descriptor, text.data(), text.size()), text.size());
}

// Writes a small part once the stream accepts text, so that a thread waiting for the end notices the progress of a slow reader.
size_t WritePart(int descriptor, std::string_view text, int mostMs)
{
    constexpr size_t kPart = 4096;  // a pipe that accepts text has room for as much
    const std::string_view part = text.substr(0, kPart);
    pollfd stream{descriptor, POLLOUT, 0};
    return poll(&stream, 1, mostMs) ? Done(write(descriptor, part.data(), part.size()), part.size()) : 0;
}
size_t WriteWhenTaken(int descriptor, std::string_view text) { return WritePart(descriptor, text, -1); }

enum class Progress { kNone, kSome, kDone };

// Sleeps for a millisecond, and returns how many it really took: up to a hundred on a busy machine.
int32_t PassAMoment()
{
    const uint32_t begin = tickGet();
    usleep(1000);
    return std::max(1, int32_t(tickGet() - begin));
}

// Waits until there is no progress for a second, or up to two on a busy machine, where readers are slow too. Looks at least once.
template <class Look> void WaitWhileItGoesOn(int32_t* milliseconds, Look look)
{
    constexpr int32_t kPatience = 2000, kOfEachLook = 2;
    int32_t idle = 0;
    do {
        const Progress progress = look();
        if (progress == Progress::kDone)
            return;
        const int32_t passed = PassAMoment();
        idle = progress == Progress::kSome ? 0 : idle + std::max(passed, kOfEachLook);
        *milliseconds -= passed;
    } while (idle < kPatience && *milliseconds > 0);
}

// Value of m_writer while text is passed from one thread to another.
constexpr pid_t kHandedOver = -1;

}  // namespace

// Adds text. An empty queue starts with a new buffer, so that unused room takes no memory.
void StreamQueue::Add(std::string_view text)
{
    if (!Kept())
        m_added = m_taken = 0;
    const uint32_t place = m_added % kRoom;
    const size_t untilEnd = std::min<size_t>(text.size(), kRoom - place);
    memcpy(m_room + place, text.data(), untilEnd);
    memcpy(m_room, text.data() + untilEnd, text.size() - untilEnd);
    m_added += text.size();
}

void StreamQueue::AddMissing()
{
    char line[64];
    const int size = snprintf(line, sizeof line, "(%u lines are missing here)\n", unsigned(m_missing));
    m_missing = 0;
    Add({line, size_t(size)});
}

void StreamQueue::Keep(std::string_view text, TextKind kind)
{
    constexpr uint32_t kRoomForMissing = 64;
    const uint32_t room = (kind == TextKind::kPlain ? kRoomForPlain : kRoom) - kRoomForMissing;
    const bool isBehind = m_missing && Kept() && kind == TextKind::kPlain;
    if (isBehind || text.size() > room - std::min(room, Kept())) {
        m_missing += uint32_t(std::ranges::count(text, '\n'));
        return;
    }
    if (m_missing)
        AddMissing();
    Add(text);
}

void StreamQueue::WriteSome(std::unique_lock<std::mutex>& lock, Writer write)
{
    const uint32_t place = m_taken % kRoom;
    const std::string_view next(m_room + place, std::min(Kept(), kRoom - place));
    lock.unlock();
    const size_t done = write(m_descriptor, next);
    lock.lock();
    m_taken += done;
    if (!Kept() && m_missing)
        AddMissing();
}

void StreamQueue::Write(std::string_view text, TextKind kind)
{
    // text that other threads add meanwhile is written too, but only so often, so that they can't keep this
    // thread busy
    constexpr int kTurns = 3;
    const int error = errno;
    std::unique_lock lock(m_lock);
    Keep(text, kind);
    if (m_writer)
        return;
    m_writer = gettid();
    for (int turn = 0; turn < kTurns && Kept(); turn++)
        WriteSome(lock, WriteNow);
    const bool isDone = !Kept();
    m_writer = isDone ? 0 : kHandedOver;
    lock.unlock();
    if (!isDone)
        StartThread();
    errno = error;
}

void StreamQueue::WriteAll()
{
    std::unique_lock lock(m_lock);
    m_writer = gettid();
    while (Kept())
        WriteSome(lock, WriteWhenTaken);
    m_writer = 0;
}

// Starts the thread that writes until the stream has taken all text. It does none of the engine's work, and
// blocks all signals so that other threads get them.
void StreamQueue::StartThread()
{
    const auto entry = [](void* queue) -> void* { return static_cast<StreamQueue*>(queue)->WriteAll(), nullptr; };
    sigset_t all, before;
    sigfillset(&all);
    pthread_sigmask(SIG_SETMASK, &all, &before);
    pthread_attr_t attributes;
    pthread_attr_init(&attributes);
    pthread_attr_setdetachstate(&attributes, PTHREAD_CREATE_DETACHED);
    pthread_attr_setstacksize(&attributes, 128 << 10);
    pthread_t thread;
    if (pthread_create(&thread, &attributes, entry, this))
        m_writer = 0;  // the next thread that writes tries again
    pthread_attr_destroy(&attributes);
    pthread_sigmask(SIG_SETMASK, &before, nullptr);
}

void StreamQueue::Finish(int32_t* millisecondsInOut) const
{
    uint32_t taken = m_taken;
    WaitWhileItGoesOn(millisecondsInOut, [&] {
        if (!m_writer || m_writer == gettid())
            return Progress::kDone;
        return std::exchange(taken, m_taken) != taken ? Progress::kSome : Progress::kNone;
    });
}

void StreamQueue::WriteFromHandler(std::string_view text, int32_t mostMs)
{
    Finish(&mostMs);
    WaitWhileItGoesOn(&mostMs, [&] {
        size_t done = WriteNow(m_descriptor, text);
        if (!done)  // the stream may belong to another user: no thread writes later what a handler has
            done = WritePart(m_descriptor, text, 0);
        text.remove_prefix(done);
        return text.empty() ? Progress::kDone : done ? Progress::kSome : Progress::kNone;
    });
}
