#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "text/strings/JQSubString.h"
#include "text/strings/StringFmtPrint.h"
#include "text/strings/StringOutput.h"

static constexpr uint32_t kEmptySize = 68;  // leaves room for the first short pieces, which then don't move the text
static constexpr int32_t kMaxPiece = 2096;

static LStrHandle Checked(LStrHandle text)
{
    if (!text)
        throw JQExcept(kMemErr, "LStrOutput could not allocate LStr Handle", _fileName_, __LINE__);
    return text;
}

static LStrHandle CopyOf(OrNull<LStrHandle> text)
{
    LStrHandle copy = nullptr;
    return DSCopyHandle(&copy, text) ? nullptr : copy;
}

LStrOutput::LStrOutput(bool enabled)
    : m_text(Checked(reinterpret_cast<LStrHandle>(DSNewHClr(kEmptySize)))), m_enabled(enabled)
{
}

LStrOutput::LStrOutput(const LStrOutput& other) : m_text(Checked(CopyOf(other.m_text))), m_enabled(other.m_enabled) {}
LStrOutput::~LStrOutput() { DSDisposeHandle(m_text); }

void LStrOutput::Reset()
{
    (*m_text)->cnt = 0;
    (void)DSSetHandleSize(m_text, kEmptySize);  // failure does no harm: this only saves memory
}

int32_t LStrOutput::PrintData(const char* format, ...)
{
    va_list args;
    va_start(args, format);
    int32_t result = PrintDataV(format, args);
    va_end(args);
    return result;
}

int32_t LStrOutput::PrintDataV(const char* format, va_list args)
{
    if (m_enabled) {
        uint8_t piece[kMaxPiece];
        int32_t length = SPrintfv(piece, kMaxPiece, format, StrLen(format), args);
        (void)JQSubString(&m_text).Append(piece, length);  // without memory this piece is lost, and the log continues
    }
    return 0;
}
