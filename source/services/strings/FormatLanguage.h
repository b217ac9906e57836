// The format strings of compiled program code, for printing and for reading.
//
//     %[n$][-+^0#][width][.precision|_digits][{unit}][<time format>]code
//
// The codes are:
//     b d o u x   an integer in base 2, 10, 8, 10, 16
//     e f g p     a real number: scientific, fixed, the shorter of the two, with an SI prefix
//     s           text
//     [a-z]       text of these characters
//     t T         a relative time, an absolute time, which ^ puts in UTC
//
// "_" gives the number of significant digits, and "#" removes trailing zeros. "%,;" makes the comma the decimal point for
// the rest of the format; "%;" restores the system's decimal point. Escapes and "%%" are as in StringFmtPrint.h.
#pragma once
#include "core/Types.h"
#include <cstddef>
#include <memory>
#include <string_view>
#include <vector>

struct FormatConversion {
    int32_t position = 0;  // the n of "n$"; 0 if absent
    bool leftJustify = false, plus = false, engineering = false, padWithZeros = false, trimZeros = false, significantDigits = false;
    int32_t width = 0;       // 0 if absent
    int32_t precision = -1;  // -1 if absent
    bool hasLabel = false;
    std::string_view label;       // a unit; at most 255 characters
    std::string_view timeFormat;  // including the angle brackets
    std::string_view set;         // for the code "[": the text between the brackets
    uint8_t code = 0;             // in lower case, except for T; 0 if the format ends before the code
    std::string_view text;        // from the percent sign to the code
};

// Reads a format string piece by piece.
class FormatReader {
public:
    explicit FormatReader(std::string_view formatToKeep);

    enum Piece {
        kEnd,
        kText,       // plain text
        kCharacter,  // a character written as an escape
        kConversion,
    };
    Piece Next();

    std::string_view Text() const { return m_text; }  // of a kText or kCharacter
    const FormatConversion& Conversion() const { return m_conversion; }
    // Treats the present conversion as text, and continues reading after its percent sign.
    void TakeAsText();
    uint8_t DecimalPoint() const { return m_decimalPoint; }

private:
    bool SetsDecimalPoint();
    void ReadConversion();
    int32_t ReadNumber();
    void ReadPosition();
    void ReadFlags();
    void ReadPrecision();
    void ReadLabel();
    void ReadCode();
    bool Skip(char c);

    const uint8_t* m_cursor;
    const uint8_t* m_end;
    const uint8_t* m_percent = nullptr;
    FormatConversion m_conversion;
    std::string_view m_text;
    char m_character = 0;
    uint8_t m_decimalPoint;
};

struct FormatPart {
    std::string_view text;  // before the conversion
    FormatConversion conversion;
    uint8_t decimalPoint;
    bool hasConversion;     // false if the format ends with the text
};

// A parsed format. Programs use the same few formats again and again, so each thread keeps those it used last.
class FormatParts {
public:
    // Treats everything after the first conversionCount conversions as text. Throws std::bad_alloc.
    explicit FormatParts(std::string_view format, int32_t conversionCount = INT32_MAX);
    ~FormatParts();
    FormatParts(const FormatParts&) = delete;
    FormatParts& operator=(const FormatParts&) = delete;

    std::string_view Format() const;
    const FormatPart* begin() const;
    const FormatPart* end() const;

private:
    struct Kept;
    struct Keeper;
    static constexpr size_t kLongestKept = 1000;
    std::unique_ptr<Kept>& m_place;  // empty while the format is in use
    std::unique_ptr<Kept> m_kept;
};

// The characters in a set such as "^a-z" or "]x".
struct CharacterSet {
    explicit CharacterSet(std::string_view set);
    bool has[256] = {};
};
