// Destinations for formatted text. Code that prints a report needn't know whether it goes to a
// file, to a long string or to two places at once. Only one thread at a time may use an output.
#pragma once
#include "text/streams/FileLoc.h"
#include "core/Types.h"
#include <cstdarg>
#include <cstdio>
#include <string_view>

class StringOutput {
public:
    enum OpenMode : int32_t { kNewFile = 0, kAppend = 1 };

    virtual ~StringOutput() = default;
    virtual void Open(OpenMode mode) {}
    // The format is that of SPrintf.
    virtual int32_t PrintData(const char* format, ...) = 0;
    virtual int32_t PrintDataV(const char* format, va_list args) = 0;
    virtual void Flush() = 0;
};

// Counts the messages. A message that is printed while the same output is still printing another
// one is dropped.
class StringOutputBase : public StringOutput {
public:
    int32_t PrintData(const char* format, ...) override;  // returns the number of messages so far
    int32_t PrintDataV(const char* format, va_list args) override;
    void Flush() override {}

protected:
    virtual void VPrintData(const char* format, va_list args) = 0;

private:
    int32_t m_messages = 0;
    bool m_busy = false;
};

// Writes to a file. Each message is cut at 2048 characters. Messages before a successful Open are
// dropped. When the disk is full, messages are lost; once there is room again, a line in the file
// tells how many. If the number of bytes is limited and the file exceeds it, the older half is
// deleted, up to the end of an entry: lines that begin with a tab belong to the entry before.
class StringOutputFile : public StringOutputBase {
public:
    explicit StringOutputFile(const FileLoc& location, uint32_t mostBytesOrAny = 0);
    ~StringOutputFile() override;
    StringOutputFile(const StringOutputFile&) = delete;
    StringOutputFile& operator=(const StringOutputFile&) = delete;
    void Open(OpenMode mode) override;
    bool IsOpen() const { return m_stream; }
    void Flush() override;

protected:
    void VPrintData(const char* format, va_list args) override;

private:
    void Close();
    void Write(std::string_view text);
    void Append(std::string_view text);
    bool TellWhatIsMissing();
    int64_t NextEntry(int32_t file, int64_t position);
    void DropOlderHalf();

    std::FILE* m_stream = nullptr;
    const uint32_t m_mostBytes;  // 0: no limit
    int64_t m_size = 0;          // file size, as far as this object knows it
    uint32_t m_missing = 0;      // lines lost while the disk was full
    FileLoc* m_location;
    char m_text[2049];
};
StringOutput* NewStringOutputFile(const FileLoc& location);

// Prints to two outputs, either of which may be null.
class StringOutputFork : public StringOutput {
public:
    StringOutputFork(OrNull<StringOutput*> first, OrNull<StringOutput*> second, bool owns);
    ~StringOutputFork() override;
    StringOutputFork(const StringOutputFork&) = delete;
    StringOutputFork& operator=(const StringOutputFork&) = delete;
    void Open(OpenMode mode) override;
    int32_t PrintData(const char* format, ...) override;  // returns the result of the last output
    int32_t PrintDataV(const char* format, va_list args) override;
    void Flush() override;

private:
    StringOutput* m_first;
    StringOutput* m_second;
    bool m_owns;
};

// Collects text in a long string that it owns. Each piece is cut at 2096 characters.
class LStrOutput : public StringOutput {
public:
    explicit LStrOutput(bool enabled = true);  // false: collects nothing. Throws JQExcept with kMemErr
    LStrOutput(const LStrOutput& other);
    LStrOutput& operator=(const LStrOutput&) = delete;
    ~LStrOutput() override;
    int32_t PrintData(const char* format, ...) override;  // returns 0
    int32_t PrintDataV(const char* format, va_list args) override;
    void Flush() override {}
    void Reset();
    void Enable(bool enabled) { m_enabled = enabled; }
    LStrHandle GetText() const { return m_text; }  // the output still owns the handle

private:
    LStrHandle m_text;
    int32_t m_enabled;
};

// Writes at most maxLength characters and a terminator, so the buffer needs maxLength + 1 bytes.
// Returns the length.
int32_t FormatIntoBuffer(char* to, int32_t maxLength, const char* format, va_list args);
