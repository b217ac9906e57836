// Sinks for formatted text: a report is printed without knowing whether it goes to a file, into a long
// string or to two places at once. One thread at a time uses an output.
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
    // Formatted as SPrintf does it.
    virtual int32_t PrintData(const char* format, ...) = 0;
    virtual int32_t PrintDataV(const char* format, va_list args) = 0;
    virtual void Flush() = 0;
};

// Counts the messages. One that is printed while another is being printed here is dropped.
class StringOutputBase : public StringOutput {
public:
    int32_t PrintData(const char* format, ...) override;  // the messages so far
    int32_t PrintDataV(const char* format, va_list args) override;
    void Flush() override {}

protected:
    virtual void VPrintData(const char* format, va_list args) = 0;

private:
    int32_t m_messages = 0;
    bool m_busy = false;
};

// Each message is cut at 2048 characters. Until Open succeeds they are dropped. What a full disk doesn't take is missing, and a line says
// so once there is room again. With a limit the newer half stays when the file has more bytes.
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
    void DropOlderHalf();

    std::FILE* m_stream = nullptr;
    const uint32_t m_mostBytes;  // 0: any number
    int64_t m_size = 0;          // as far as it was written here
    uint32_t m_missing = 0;      // lines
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
    int32_t PrintData(const char* format, ...) override;  // what the last output answered
    int32_t PrintDataV(const char* format, va_list args) override;
    void Flush() override;

private:
    StringOutput* m_first;
    StringOutput* m_second;
    bool m_owns;
};

// Collects text in a long string of its own, each piece cut at 2096 characters.
class LStrOutput : public StringOutput {
public:
    explicit LStrOutput(bool enabled = true);  // 0 collects nothing. Throws JQExcept, kMemErr
    LStrOutput(const LStrOutput& other);
    LStrOutput& operator=(const LStrOutput&) = delete;
    ~LStrOutput() override;
    int32_t PrintData(const char* format, ...) override;  // 0
    int32_t PrintDataV(const char* format, va_list args) override;
    void Flush() override {}
    void Reset();
    void Enable(bool enabled) { m_enabled = enabled; }
    LStrHandle GetText() const { return m_text; }  // stays the output's

private:
    LStrHandle m_text;
    int32_t m_enabled;
};

// At most size characters and a terminator, so to has size + 1 bytes; the length.
int32_t FormatIntoBuffer(char* to, int32_t maxLength, const char* format, va_list args);  // to has a byte more
