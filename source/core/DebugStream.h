// The one channel for diagnostics of the engine itself. A message is built on the caller's stack,
// without any allocation, so it can be sent from every thread and every failure path.
#pragma once
#include "core/Types.h"

enum _DebugOutputLevel : int32_t {
    kDPrintf = 0,       // trace and information
    kDTrace = 1,
    kDWarnInternal = 2,
    kDWarn = 3,         // failures: logged with date and stack, may raise an alert
    // Fatal: logged, then the engine stops with everything that it runs. Code that can return an error reports kDWarn
    // instead.
    kDAbort = 4,
};

class DebugStream;

// Small values that know how to write themselves into a message; used as temporaries only.
class DbgFmtToDebugStream {
public:
    virtual DebugStream& ToDebugStream(DebugStream& stream) const = 0;

protected:
    ~DbgFmtToDebugStream() = default;
};

class DebugStream {
public:
    DebugStream(const char* fileOrNone, int32_t lineOrNone, const char* rcsidOrNone, _DebugOutputLevel severity);
    DebugStream(const DebugStream&) = delete;
    DebugStream& operator=(const DebugStream&) = delete;

    // Each operator appends text, cut to 255 characters; null appends nothing. Wrap a Pascal string in DbgFmtPStr:
    // otherwise its address is written.
    DebugStream& operator<<(char c);
    DebugStream& operator<<(OrNull<const char*> text);
    DebugStream& operator<<(OrNull<const LStr*> text);
    DebugStream& operator<<(OrNull<LStrHandle> text);
    DebugStream& operator<<(const void* pointer);
    DebugStream& operator<<(unsigned int value);
    DebugStream& operator<<(unsigned short value);
    DebugStream& operator<<(unsigned char value);
    DebugStream& operator<<(int value);
    DebugStream& operator<<(short value);
    DebugStream& operator<<(const DbgFmtToDebugStream& value);
    DebugStream& AppendRange(OrNull<const void*> begin, OrNull<const void*> end);

    void Emit();
    const char* Text() const { return m_text; }

private:
    DebugStream& AppendFormatted(const char* format, ...) __attribute__((format(printf, 2, 3)));

    const char* m_file;
    int32_t m_line;
    const char* m_rcsid;
    _DebugOutputLevel m_severity;
    char m_text[256];
    char* m_cursor;
    char* m_end;
};

// Writes "0x" and eight hexadecimal digits.
class DbgFmtPtr : public DbgFmtToDebugStream {
public:
    explicit DbgFmtPtr(OrNull<const void*> value) : m_value(value) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override;

private:
    const void* m_value;
};

// Writes a four-character code, unprintable characters as blanks.
class DbgFmtQuadChar : public DbgFmtToDebugStream {
public:
    explicit DbgFmtQuadChar(QuadChar code) : m_code(code) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override;

private:
    QuadChar m_code;
};

class DbgFmtCStr : public DbgFmtToDebugStream {
public:
    explicit DbgFmtCStr(OrNull<const char*> text) : m_text(text) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override;

private:
    const char* m_text;
};

class DbgFmtPStr : public DbgFmtToDebugStream {
public:
    explicit DbgFmtPStr(OrNull<ConstPStr> text) : m_text(text) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override;

private:
    ConstPStr m_text;
};

// Returns whether a printf format holds exactly one conversion. "%%" doesn't count as one.
bool FormatHasOneConversion(OrNull<const char*> format);

// Writes a number through a format of one conversion, cut to 31 characters:
// DbgFmtNum(value, "%4d"), DbgFmtHex(value) with "0x%08x".
template <class T> class DbgFmtType : public DbgFmtToDebugStream {
public:
    DbgFmtType(T value, const char* formatOfOne) : m_value(value), m_format(formatOfOne) {}
    DebugStream& ToDebugStream(DebugStream& stream) const override;

private:
    T m_value;
    const char* m_format;
};
extern template class DbgFmtType<int>;
extern template class DbgFmtType<unsigned int>;

using DbgFmtNum = DbgFmtType<int>;

class DbgFmtHex : public DbgFmtType<unsigned int> {
public:
    explicit DbgFmtHex(unsigned int value, const char* formatOfOne = "0x%08x") : DbgFmtType(value, formatOfOne) {}
};

using DbgOutputHandler = void (*)(const char* file, int32_t line, const char* rcsid, _DebugOutputLevel level,
                                  const char* text);

// Null restores the default output: messages of severity 3 and 4 are written to the standard error stream, and
// severity 4 ends the process.
void SetDbgOutputHandler(OrNull<DbgOutputHandler> handler);
void DbgOutput(const char* fileOrNone, int32_t lineOrNone, const char* rcsidOrNone, _DebugOutputLevel severity, const char* text);

#define _fileName_ __FILE__
#define _rcsid_ ""

// DBG_REPORT(kDWarn, "Bad index " << index);
#define DBG_REPORT(severity, message)                                        \
    do {                                                                     \
        DebugStream dbgStream_(_fileName_, __LINE__, _rcsid_, (severity));   \
        dbgStream_ << message;                                               \
        dbgStream_.Emit();                                                   \
    } while (0)
