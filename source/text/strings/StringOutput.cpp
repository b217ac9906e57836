/*
 * Formats messages and sends them to a file or on to two other outputs. A message passes through
 * PrintDataV, which counts it and blocks nested printing, to VPrintData, which for a file formats
 * it into m_text and hands it to Write. The file is written without a buffer, so a short write
 * shows at once which lines are lost, and a file that exceeds its limit loses its older half.
 * m_text holds the message first and, once that is written, serves as the copy buffer for the
 * halving.
 */
#include "text/strings/StringOutput.h"
#include "platform/Console.h"
#include "platform/FileBytes.h"
#include "platform/FileFaults.h"
#include "platform/FileSystem.h"
#include "platform/Tasks.h"
#include "text/strings/CString.h"
#include "text/strings/StringFmtPrint.h"
#include <algorithm>
#include <utility>

int32_t FormatIntoBuffer(char* to, int32_t maxLength, const char* format, va_list args)
{
    int32_t length = SPrintfv(to, maxLength, format, StrLen(format), args);
    // SPrintfv writes no terminator. The length is at most maxLength, so the 0 lands at
    // to[maxLength] at the latest.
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
    // A nested call would overwrite m_text while it is still being written, so it prints nothing
    // and returns the unchanged count.
    if (!m_busy) {
        m_busy = true;
        VPrintData(format, args);
        m_busy = false;
        m_messages++;
    }
    return m_messages;
}

// -- StringOutputFile

StringOutputFile::StringOutputFile(const FileLoc& location, uint32_t mostBytesOrAny) : m_mostBytes(mostBytesOrAny), m_location(location.Clone()) {}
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
    m_missing = 0;
    m_size = 0;
    if (!m_stream)
        return;
    std::setvbuf(m_stream, nullptr, _IONBF, 0);  // without a buffer each write reports how much was written to the disk
    target::FileStatus status;
    // The existing text of an appended file counts towards the limit.
    if (!target::fstat(fileno(m_stream), &status))
        m_size = status.size;
}

void StringOutputFile::Append(std::string_view text)
{
    auto room = uint32_t(text.size());
    const size_t taken = IsFileStepRefused(FileStep::kWrite, &room) ? 0 : std::fwrite(text.data(), 1, room, m_stream);
    m_size += int64_t(taken);
    // The newlines behind the written part are the lost lines: if "a\nb\nc\n" is cut after 3
    // bytes, m_missing grows by 2.
    m_missing += uint32_t(std::ranges::count(text.substr(taken), '\n'));
}

// Writes a note about the missing lines. Returns false if the disk is still full.
bool StringOutputFile::TellWhatIsMissing()
{
    char line[64];
    // Starting from 0 lets Append's own count show whether the note was lost too. If it was, the
    // earlier count replaces the note's newlines. The note begins with a newline because the last
    // write may have stopped within a line.
    const uint32_t missing = std::exchange(m_missing, 0);
    Append({line, size_t(snprintf(line, sizeof line, "\n(%u lines are missing here)\n", unsigned(missing)))});
    if (m_missing)
        m_missing = missing;
    return !m_missing;
}

void StringOutputFile::Write(std::string_view text)
{
    // As long as the note can't be written, new text is counted and not tried, so that the note
    // ends up exactly where the gap is.
    if (m_missing && !TellWhatIsMissing()) {
        m_missing += uint32_t(std::ranges::count(text, '\n'));
    } else {
        Append(text);
        // m_missing was 0 before this Append, so the console hears of a loss when it starts and
        // not again for each message after it.
        if (m_missing)
            PrintConsoleLine(TextKind::kMustBeRead, "%s can't be written (%s). Lines are missing there until it can", m_location->FullPathAsCStr(),
                             target::strerror(errnoGet()));
    }
    if (m_mostBytes && m_size > m_mostBytes)
        DropOlderHalf();
}

// Returns where the first whole entry behind this position begins.
int64_t StringOutputFile::NextEntry(int32_t file, int64_t position)
{
    // Kept from block to block, so that an entry is found even if the newline before it ended the
    // previous read. In "b\n\tc\nd" searched from 0, the tab rules out position 2 and the result
    // is 5. If no entry follows, the result is the end of the file.
    char last = 0;
    for (int32_t count = 0; (count = target::pread(file, m_text, sizeof m_text, position)) > 0; position += count)
        for (int32_t i = 0; i < count; last = m_text[i++])
            if (last == '\n' && m_text[i] != '\t')
                return position + i;
    return position;
}

// Removes the older half of the file. The file keeps its place, where others look for it, and no memory is needed. Does nothing
// if the path now leads to another file.
void StringOutputFile::DropOlderHalf()
{
    const int64_t half = m_mostBytes / 2;
    m_size = half;  // if removing fails, the next try comes after as much new text
    const int32_t file = target::open(m_location->FullPathAsCStr(), target::kReadWrite | target::kOnlyRegular, 0);
    target::FileStatus own, found;
    const bool isOwn = file >= 0 && !target::fstat(file, &found) && !target::fstat(fileno(m_stream), &own) && own.id == found.id && own.disk == found.disk;
    // With a limit of 1000 and a size of 1040, the search starts at 540, so at most 500 bytes
    // stay.
    int64_t from = isOwn && found.size > half ? NextEntry(file, found.size - half) : 0, to = 0;
    int32_t count = 0;
    // The text moves towards the beginning, so each block overwrites only bytes that have been
    // read already.
    while (isOwn && (count = target::pread(file, m_text, sizeof m_text, from)) > 0 && target::pwrite(file, m_text, uint32_t(count), to) == count)
        from += count, to += count;
    // count is 0 only if everything up to the end was moved. After a failed read or a short write
    // the file keeps its length, and m_size stays at half the limit.
    if (isOwn && !count && !target::ftruncate(file, to))
        m_size = to;
    if (file >= 0)
        target::close(file);
}

void StringOutputFile::VPrintData(const char* format, va_list args)
{
    if (m_stream)
        Write({m_text, size_t(FormatIntoBuffer(m_text, sizeof m_text - 1, format, args))});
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
            // An output uses up the va_list it gets, so each one needs a fresh copy.
            va_copy(own, args);
            result = output->PrintDataV(format, own);
            va_end(own);
        }
    return result;
}
