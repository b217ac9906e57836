#include "diagnostics/LogEntries.h"
#include "core/JQExcept.h"
#include "core/threads/ThEvent.h"

void LogEntries::VPrintData(const char* format, va_list args)
{
    const int32_t length = FormatIntoBuffer(m_text, sizeof m_text - 1, format, args);
    (void)CodeOf([&] { return m_new.append(m_text, length), kNoErr; });  // without memory the entry is missing from the log
}

// Returns null if there is nothing to write, or if another thread is writing it.
StringOutput* LogEntries::Take(OrNull<StringOutput*> const& log, OrNull<ThMutex> rights)
{
    const ThMutexHolder lock(rights);
    if (m_new.empty() || m_isWritten)
        return nullptr;
    m_isWritten = log != nullptr;
    m_old.clear();
    m_old.swap(m_new);
    return log;
}

void LogEntries::WriteTo(OrNull<StringOutput*> const& log, OrNull<ThMutex> rights)
{
    while (StringOutput* const output = Take(log, rights)) {
        char part[2001];  // outputs cut longer texts
        for (size_t place = 0; place < m_old.size(); place += sizeof part - 1) {
            part[m_old.copy(part, sizeof part - 1, place)] = 0;
            output->PrintData("%s", part);
        }
        output->Flush();
        m_isWritten = false;
    }
}

bool LogEntries::Await() const
{
    for (int32_t patience = 5000; m_isWritten && patience; patience--)
        ThSleep(1);
    return !m_isWritten;
}
