// The two languages of format strings. A numeric format is text with conversions such as %-08.3f; its time
// conversions T (absolute) and t (relative) may hold a time format: %<%H:%M>T. A time format is text with
// codes such as %H and %3u. In both %% is a percent sign. text/times/TimeText.h prints and reads times with them.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/JQSubString.h"
#include <string>

// How a step through a format went. Negative: the format is broken there and the walk is over.
enum FormatStatus : int32_t {
    kFormatOk = 0,
    kFormatUnknownCode = 12,       // a percent sign before a letter that is no time code: taken as text
    kFormatAtEnd = 21,
    kFormatMemErr = -kMemErr,
    kFormatArgErr = -10,           // null arguments
    kFormatEmbeddedErr = -12,      // an embedded format in a conversion that isn't T or t
    kFormatCutShortErr = -13,      // %# and nothing more
    kFormatConversionErr = -17,    // no conversion letter, or one that the format doesn't take
    kFormatRelTimeCodeErr = -18,   // a code that relative times don't take
    kFormatFlagTwiceErr = -22,
    kFormatNoPercentErr = -23,
    kFormatSystemErr = -153,       // not one of the system's own formats, or that one is broken
};

struct FormatSpec {
    uint8_t conversion = 0;          // the letter; '.' only sets the decimal separator; 0: none
    bool leftJustify = false;        // flag -
    bool alternate = false;          // flag #
    bool significantDigits = false;  // the precision follows _ instead of .
    uint8_t pad = ' ';               // '0' with flag 0
    int32_t precision = -1;          // -1: none
    int32_t width = 0;  // 0: none
    bool engineering = false;        // flag ^
    bool plus = false;               // flag +
    int32_t embeddedLength = 0;      // of the text between < and >
    int32_t embeddedOffset = 0;      // of that text, from the percent sign
    uint8_t decimalSeparator = 0;    // for conversion '.'; 0 is the system's
};

// The conversion at the cursor, which moves behind what was read. 0 or a negative FormatStatus.
[[nodiscard]] int32_t ParseFormatSpec(const uint8_t** cursor, const uint8_t* end, FormatSpec* spec);
// kFailureErr: no good conversion there.
OUTSIDE_API [[nodiscard]] MgErr ParseFormatSpecInView(const JQSubString& text, int32_t* offsetInOut, FormatSpec* spec);
// With append 0 the text is replaced. kFailureErr: the conversion letter is missing.
[[nodiscard]] MgErr FormatSpecToString(const FormatSpec* spec, LStrHandle* text, bool append);
int32_t DefaultPrecision(uint8_t conversion);

// From a < to behind its >, or to the end without one; then 1. Else 0, and the cursor stays.
int32_t SkipTimeFormatBrackets(const uint8_t** cursor, const uint8_t* end);

// The text up to the next single percent sign, with %% as %; one that ends the format is text too. The literal
// is a view of the format where that is possible and otherwise of the storage.
OUTSIDE_API [[nodiscard]] MgErr UnescapeLiteral(const uint8_t** cursor, const uint8_t* end, JQSubString* literal,
                                                std::string* storage);

enum class FormatText {
    kCopied,
    kBorrowed,  // the caller keeps the text as it is while the parser is in use
};

// Walks a format piece by piece. A piece is literal text or one code.
//     for (parser.Restart(); parser.HasMore(); parser.Next())
class FormatWalker {
public:
    FormatWalker() = default;
    FormatWalker(const FormatWalker&) = delete;
    FormatWalker& operator=(const FormatWalker&) = delete;
    virtual ~FormatWalker() = default;

    // Each steps to a piece, the first or the next one.
    virtual int32_t Restart();
    int32_t Next();
    int32_t GetStatus() const { return m_status; }  // a FormatStatus
    bool HasMore() const { return m_status != kFormatAtEnd && m_status >= kFormatOk; }

    // The current piece.
    bool IsLiteral() const { return m_isLiteral; }
    const JQSubString& GetLiteral() const { return m_view; }
    JQSubString GetPiece() const;  // as it stands in the format

protected:
    void SetFormat(const JQSubString& format, FormatText text);
    int32_t ReadLiteral(bool plain);  // its first plain bytes are text, whatever they are

    const uint8_t* m_end = nullptr;     // of the format
    const uint8_t* m_cursor = nullptr;  // behind the current piece
    const uint8_t* m_pieceStart = nullptr;
    JQSubString m_view;  // the literal text, or the embedded format of a conversion
    bool m_isLiteral = true;

private:
    virtual int32_t ReadCode() = 0;  // the cursor is on a percent sign, with more to come

    const uint8_t* m_start = nullptr;
    std::string m_copy;
    std::string m_storage;  // of literal text that differs from how it stands in the format
    int32_t m_status = kFormatAtEnd;
    bool m_hasFormat = true;  // false: there was no memory for the copy
};

class FormatStringParser : public FormatWalker {
public:
    FormatStringParser() = default;
    explicit FormatStringParser(const JQSubString& format) { Init(format, false); }

    // True when the format is valid and holds a conversion. The parser stands on the first piece, with
    // toFirstCode on the first conversion.
    bool Init(const JQSubString& format, bool toFirstCode);
    bool IsValid() const { return m_isValid; }
    int32_t NextCode();        // from the start to the first conversion
    int32_t Validate() const;  // of the current piece: 0 or a FormatStatus

    // The current conversion.
    const FormatSpec& GetSpec() const { return m_spec; }
    const JQSubString& GetEmbedded() const { return m_view; }  // empty when there is none
    int32_t GetPrecision() const;  // the one given, else the default; of an embedded format its fraction digits

private:
    int32_t ReadCode() override;

    FormatSpec m_spec;
    bool m_isValid = false;
};

struct LetterSet {
    constexpr explicit LetterSet(const char* letters)
    {
        for (; *letters; ++letters)
            has[uint8_t(*letters)] = true;
    }
    bool has[256] = {};
};
inline constexpr LetterSet kAbsTimeCodes("abcdjmpuwxyzABDHIMSUWXYZ%"), kRelTimeCodes("HMSDWud");

// What a text says for one piece of a time format.
struct TimeTextField {
    uint8_t code = 0;       // 0 for literal text
    int64_t count = 0;      // the number, the index of the name, or the seconds of %z
    uint64_t fraction = 0;  // of a second, in units of 2^-64, for %u
};

class TimeFormatParser : public FormatWalker {
public:
    explicit TimeFormatParser(const JQSubString& format, FormatText text = FormatText::kCopied)
        : TimeFormatParser(format, text, kAbsTimeCodes)
    {
    }
    int32_t Restart() override;

    // The current code.
    uint8_t GetCode() const { return m_code; }          // its letter
    int32_t GetNumber() const { return m_number; }      // the 3 of %3u; 0 without one
    bool HasAlternate() const { return m_alternate; }   // flag #
    bool Is24Hour() const { return m_is24Hour; }        // %H was in the format so far: AM and PM don't matter

    // Strict refuses only what is broken, and takes unknown codes as text.
    bool IsValid(bool strict);
    // What the system's format behind the current %c, %x or %X looks like, with the code's own flag and number.
    // kArgErr or kFormatSystemErr.
    [[nodiscard]] MgErr GetOSTimeFormat(JQSubString* format) const;

    // Reads from the text what the current piece asks for: 0, or a status of text/times/TimeText.h. On failure the
    // cursor stays.
    virtual int32_t IterText(const uint8_t** cursor, const uint8_t* end, TimeTextField* found) const;
    bool IsTextValid(const JQSubString& text);  // does the text follow the format?
    // The field of the text in which the position lies, and the index of its piece in the format.
    bool GetFieldStartEnd(const JQSubString& text, int32_t positionOrNone, int32_t* start, int32_t* end, int32_t* piece);

protected:
    TimeFormatParser(const JQSubString& format, FormatText text, const LetterSet& codesToKeep) : m_codes(codesToKeep)
    {
        SetFormat(format, text);
    }

private:
    int32_t ReadCode() override;
    void ReadNumber(const uint8_t** cursor);
    virtual int32_t UnknownCode() { return ReadLiteral(true) < 0 ? kFormatMemErr : kFormatUnknownCode; }

    const LetterSet& m_codes;
    int32_t m_number = 0;
    uint8_t m_code = 0;
    bool m_alternate = false;
    bool m_is24Hour = false;
};

// Of relative times, which have units instead of dates: %W %D %H %M %S and the fraction %u.
class RelTimeFormatParser : public TimeFormatParser {
public:
    explicit RelTimeFormatParser(const JQSubString& format, FormatText text = FormatText::kCopied)
        : TimeFormatParser(format, text, kRelTimeCodes)
    {
    }
    bool IsValid();  // only units, at least one, and one fraction at most
    int32_t IterText(const uint8_t** cursor, const uint8_t* end, TimeTextField* found) const override;

private:
    int32_t UnknownCode() override { return kFormatRelTimeCodeErr; }
};

// %H, %M and %S with the system's separator between them.
[[nodiscard]] MgErr ExpandRelTimeSeparators(LStrHandle* format);

// The time format that a conversion T or t prints and reads with; the system's own formats are written out.
// Without a parser the text is the format of an absolute time. Otherwise the parser stands on the conversion. A
// relative time without a format of its own gets the units that the text has, which is about to be read, or those
// that the value needs when the text is empty.
extern "C" [[nodiscard]] MgErr GetExpandedTimeFormat(OrNull<const FormatStringParser*> parser, const JQSubString& textOrNone, LStrHandle* format,
                                                     double value);  // the parser stands on a T or t; without one the text is the format
