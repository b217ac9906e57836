// Collects entries for the debug log. Threads add entries under the lock of the debug tools, but write them
// to the file without it, so no thread has to wait for the disk. While one thread writes, the others leave
// their entries to it, which keeps the entries in order.
#pragma once
#include "core/threads/ThMutex.h"
#include "text/strings/StringOutput.h"
#include <atomic>
#include <string>

class LogEntries : public StringOutputBase {
public:
    LogEntries() { m_new.reserve(kUsual), m_old.reserve(kUsual); }
    // Writes the collected entries to *log. If *log is null, they are lost.
    void WriteTo(OrNull<StringOutput*> const& log, OrNull<ThMutex> rights);
    // Waits until no thread writes. Returns false if a thread is still writing after some seconds.
    bool Await() const;

protected:
    void VPrintData(const char* format, va_list args) override;  // call with the lock of the debug tools held

private:
    // Reserved in advance, so that an entry about exhausted memory needs no allocation.
    static constexpr size_t kUsual = 16 << 10;
    StringOutput* Take(OrNull<StringOutput*> const& log, OrNull<ThMutex> rights);

    char m_text[2049];
    std::string m_new, m_old;
    std::atomic<bool> m_isWritten = false;
};
