// Entries on their way to the debug log. They are made under the lock of the debug tools, which all who report need, and written without it:
// nobody waits there for a disk. Who finds somebody writing leaves his to him, so the log keeps their order.
#pragma once
#include "core/threads/ThMutex.h"
#include "text/strings/StringOutput.h"
#include <atomic>
#include <string>

class LogEntries : public StringOutputBase {
public:
    LogEntries() { m_new.reserve(kUsual), m_old.reserve(kUsual); }
    // What has been printed here, to the output that the pointer leads to; null: it is lost.
    void WriteTo(OrNull<StringOutput*> const& log, OrNull<ThMutex> rights);
    bool Await() const;  // true: nobody writes. False: he has done so for seconds

protected:
    void VPrintData(const char* format, va_list args) override;  // under the lock

private:
    static constexpr size_t kUsual = 16 << 10;  // so much needs no memory, which may be what it tells of
    StringOutput* Take(OrNull<StringOutput*> const& log, OrNull<ThMutex> rights);

    char m_text[2049];
    std::string m_new, m_old;
    std::atomic<bool> m_isWritten = false;
};
