// The two languages of format strings. A numeric format is text with conversions such as %-08.3f.
// Its time conversions T (absolute) and t (relative) may contain a time format: %<%H:%M>T. A time
// format is text with codes such as %H and %3u. In both, %% stands for a percent sign.
// text/times/TimeText.h prints and reads times with these formats.
#pragma once
#include "platform/OutsideApi.h"
#include "text/strings/JQSubString.h"
#include <string>

// The result of one step through a format. Negative values mean that the format is invalid at this
// place, and the walk ends.
enum FormatStatus : int32_t {
    kFormatOk = 0,
    kFormatUnknownCode = 12,  // a percent sign before a letter that isn't a time code; treated as text
    kFormatAtEnd = 21,
    kFormatMemErr = -kMemErr,
    kFormatArgErr = -10,          // null arguments
    kFormatEmbeddedErr = -12,     // an embedded format in a conversion other than T or t
    kFormatCutShortErr = -13,     // the format ends behind %#
    kFormatConversionErr = -17,   // the conversion letter is missing or not allowed in this format
    kFormatRelTimeCodeErr = -18,  // a code that isn't allowed for relative times
    kFormatFlagTwiceErr = -22,    // the same flag twice
    kFormatNoPercentErr = -23,
    kFormatSystemErr = -153,  // not one of the system's own formats, or that format is invalid
};

struct FormatSpec {
    uint8_t conversion = 0;          // the letter; '.' only sets the decimal separator; 0 if there is none
    bool leftJustify = false;        // flag -
    bool alternate = false;          // flag #
    bool significantDigits = false;  // the precision was given with _ instead of .
    uint8_t pad = ' ';               // '0' with flag 0
    int32_t precision = -1;          // -1: none
    int32_t width = 0;               // 0: none
    bool engineering = false;        // flag ^
    bool plus = false;               // flag +
    int32_t embeddedLength = 0;      // length of the text between < and >
    int32_t embeddedOffset = 0;      // offset of that text from the percent sign
    uint8_t decimalSeparator = 0;    // for conversion '.'; 0 stands for the system's
};

// Reads the conversion at the cursor, and moves the cursor behind it. Returns 0 or a negative
// FormatStatus.
[[nodiscard]] int32_t ParseFormatSpec(const uint8_t** cursor, const uint8_t* end, FormatSpec* spec);
// Returns kFailureErr if there is no valid conversion at the offset.
CPP_API [[nodiscard]] MgErr ParseFormatSpecInView(const JQSubString& text, int32_t* offsetInOut, FormatSpec* spec);
// If `append` is false, the text is replaced. Returns kFailureErr if the conversion letter is
// missing.
[[nodiscard]] MgErr FormatSpecToString(const FormatSpec* spec, LStrHandle* text, bool append);
int32_t DefaultPrecision(uint8_t conversion);

// If the cursor is at a <, moves it behind the matching >, or to the end if there is none, and
// returns 1. Otherwise returns 0 and leaves the cursor where it is.
int32_t SkipTimeFormatBrackets(const uint8_t** cursor, const uint8_t* end);

// Reads the text up to the next single percent sign, replacing %% by %. A percent sign at the end
// of the format is text, too. The literal is a view of the format if possible, and otherwise of
// *storage.
CPP_API [[nodiscard]] MgErr UnescapeLiteral(const uint8_t** cursor, const uint8_t* end, JQSubString* literal,
                                                std::string* storage);

enum class FormatText {
    kCopied,
    kBorrowed,  // the caller must not change the text while the parser is in use
};

// Iterates over the pieces of a format. A piece is either literal text or one code.
//     for (parser.Restart(); parser.HasMore(); parser.Next())
class FormatWalker {
public:
    FormatWalker() = default;
    FormatWalker(const FormatWalker&) = delete;
    FormatWalker& operator=(const FormatWalker&) = delete;
    virtual ~FormatWalker() = default;

    // Restart steps to the first piece, Next to the next one. Both return a FormatStatus.
    virtual int32_t Restart();
    int32_t Next();
    int32_t GetStatus() const { return m_status; }  // a FormatStatus
    bool HasMore() const { return m_status != kFormatAtEnd && m_status >= kFormatOk; }

    // The current piece.
    bool IsLiteral() const { return m_isLiteral; }
    const JQSubString& GetLiteral() const { return m_view; }
    JQSubString GetPiece() const;  // exactly as written in the format

protected:
    void SetFormat(const JQSubString& format, FormatText text);
    int32_t ReadLiteral(bool plain);  // if `plain` is set, the next byte is text even if it is a percent sign

    const uint8_t* m_end = nullptr;     // of the format
    const uint8_t* m_cursor = nullptr;  // behind the current piece
    const uint8_t* m_pieceStart = nullptr;
    JQSubString m_view;  // the literal text, or the embedded format of a conversion
    bool m_isLiteral = true;

private:
    virtual int32_t ReadCode() = 0;  // called with the cursor on a percent sign that isn't the format's last byte

    const uint8_t* m_start = nullptr;
    std::string m_copy;
    std::string m_storage;  // literal text that differs from the way it is written in the format
    int32_t m_status = kFormatAtEnd;
    bool m_hasFormat = true;  // false if memory was exhausted when the format was copied
};

class FormatStringParser : public FormatWalker {
public:
    FormatStringParser() = default;
    explicit FormatStringParser(const JQSubString& format) { Init(format, false); }

    // Returns true if the format is valid and contains a conversion. Steps to the first piece, or
    // to the first conversion if toFirstCode is set.
    bool Init(const JQSubString& format, bool toFirstCode);
    bool IsValid() const { return m_isValid; }
    int32_t NextCode();        // returns to the start, then steps to the first conversion
    int32_t Validate() const;  // checks the current piece; returns 0 or a FormatStatus

    // The current conversion.
    const FormatSpec& GetSpec() const { return m_spec; }
    const JQSubString& GetEmbedded() const { return m_view; }  // empty if there is none
    int32_t GetPrecision() const;  // the precision given, or else the default; for an embedded format, the number of its fraction digits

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

// The value that was read from a text for one piece of a time format.
struct TimeTextField {
    uint8_t code = 0;       // 0 for literal text
    int64_t count = 0;      // the number, the index of the name, or the seconds for %z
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
    uint8_t GetCode() const { return m_code; }         // the letter
    int32_t GetNumber() const { return m_number; }     // for example 3 for %3u; 0 if there is no number
    bool HasAlternate() const { return m_alternate; }  // flag #
    bool Is24Hour() const { return m_is24Hour; }       // %H has occurred in the format, so AM and PM are ignored

    // If `strict` is set, returns false only for invalid formats; unknown codes are treated as text.
    bool IsValid(bool strict);
    // Returns the system's format for the current %c, %x or %X, with the flag and the number of
    // this code. Returns kArgErr or kFormatSystemErr.
    [[nodiscard]] MgErr GetOSTimeFormat(JQSubString* format) const;

    // Reads the part of the text that belongs to the current piece. Returns 0 or a status of
    // text/times/TimeText.h. After an error the cursor is unchanged.
    virtual int32_t IterText(const uint8_t** cursor, const uint8_t* end, TimeTextField* found) const;
    bool IsTextValid(const JQSubString& text);  // whether the text follows the format
    // Finds the field of the text that contains the position, and the index of its piece in the
    // format.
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

// Formats of relative times, which have units instead of dates: %W %D %H %M %S, and %u for the
// fraction.
class RelTimeFormatParser : public TimeFormatParser {
public:
    explicit RelTimeFormatParser(const JQSubString& format, FormatText text = FormatText::kCopied)
        : TimeFormatParser(format, text, kRelTimeCodes)
    {
    }
    bool IsValid();  // whether the format contains only units, at least one of them, and at most one fraction
    int32_t IterText(const uint8_t** cursor, const uint8_t* end, TimeTextField* found) const override;

private:
    int32_t UnknownCode() override { return kFormatRelTimeCodeErr; }
};

// Replaces the format by %H, %M and %S with the system's separator between them.
[[nodiscard]] MgErr ExpandRelTimeSeparators(LStrHandle* format);

// Returns the time format that a conversion T or t uses for printing and reading, with the system's
// own formats written out. The parser must be at that conversion. Without a parser, the text is the
// format of an absolute time.
// A relative time without a format of its own gets the units that occur in the text, which is about
// to be read, or, if the text is empty, those that the value needs.
extern "C" [[nodiscard]] MgErr GetExpandedTimeFormat(OrNull<const FormatStringParser*> parser, const JQSubString& textOrNone, LStrHandle* format,
                                                     double value);
