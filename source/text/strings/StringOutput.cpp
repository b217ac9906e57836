#include "text/strings/StringOutput.h"
#include "platform/FileSystem.h"
#include "text/strings/CString.h"
#include "text/strings/StringFmtPrint.h"

int32_t FormatIntoBuffer(char* to, int32_t maxLength, const char* format, va_list args)
{
    int32_t length = SPrintfv(to, maxLength, format, StrLen(format), args);
    to[length] = 0;
    return length;
}

// -- StringOutputBase

int32_t StringOutputBase::PrintData(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t result = PrintDataV(format, args);
    va_end(args);
    return result;
}

int32_t StringOutputBase::PrintDataV(const char* format, va_list args)
{
    if (!m_busy) {
        m_busy = true;
        VPrintData(format, args);
        m_busy = false;
        m_messages++;
    }
    return m_messages;
}

// -- StringOutputFile

StringOutputFile::StringOutputFile(const FileLoc& location) : m_location(location.Clone()) {}
StringOutput* NewStringOutputFile(const FileLoc& location) { return new StringOutputFile(location); }

StringOutputFile::~StringOutputFile()
{
    Close();
    delete m_location;
}

void StringOutputFile::Close()
{
    if (m_stream)
        target::fclose(m_stream);
    m_stream = nullptr;
}

void StringOutputFile::Open(OpenMode mode)
{
    Close();
    m_stream = target::fopenPrivate(m_location->FullPathAsCStr(), mode == kNewFile ? "w" : "a");
}

void StringOutputFile::VPrintData(const char* format, va_list args)
{
    if (m_stream)
        std::fwrite(m_text, 1, size_t(FormatIntoBuffer(m_text, sizeof m_text - 1, format, args)), m_stream);
}

void StringOutputFile::Flush()
{
    if (m_stream)
        target::fflush(m_stream);
}

// -- StringOutputFork

StringOutputFork::StringOutputFork(OrNull<StringOutput*> first, OrNull<StringOutput*> second, bool owns)
    : m_first(first), m_second(second), m_owns(owns)
{
}

StringOutputFork::~StringOutputFork()
{
    if (m_owns) {
        delete m_first;
        delete m_second;
    }
}

void StringOutputFork::Open(OpenMode mode)
{
    for (StringOutput* output : {m_first, m_second})
        if (output)
            output->Open(mode);
}

void StringOutputFork::Flush()
{
    for (StringOutput* output : {m_first, m_second})
        if (output)
            output->Flush();
}

int32_t StringOutputFork::PrintData(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t result = PrintDataV(format, args);
    va_end(args);
    return result;
}

int32_t StringOutputFork::PrintDataV(const char* format, va_list args)
{
    int32_t result = 0;
    for (StringOutput* output : {m_first, m_second})
        if (output) {
            va_list own;
            va_copy(own, args);
            result = output->PrintDataV(format, own);
            va_end(own);
        }
    return result;
}
