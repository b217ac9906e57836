// Converts paths to text: a writer for each platform's format, and the function that passes a path to it step by
// step.
#pragma once
#include "files/paths/PathRef.h"
#include <vector>

enum PathTextForm : int32_t {
    kUnixForm,
    kDosForm,
    kPlatformIndependentForm,
    kPlatformAgnosticForm,  // can be read as any of the formats
    kUnknownForm,
};
PathTextForm PathTextFormOf(PathRef::StringType format);

// Writes one text. Indexes count the elements from 0 at the root; depth is the number of elements.
class PathTextFormat {
public:
    virtual ~PathTextFormat() = default;
    virtual void SetToAbsolutePath(std::string* out, int32_t depth) { m_absolute = true; }
    virtual void SetToRelativePath(std::string* out, int32_t depth) = 0;
    virtual void SetToUNCPath(std::string* out, const std::string& unused, int32_t depth) { m_unc = true; }
    virtual void AppendElement(std::string* textInOut, const std::string& name, int32_t index) { *textInOut += name; }
    virtual void AppendSeparator(std::string* textInOut) = 0;
    virtual void AppendAbbreviationMark(std::string* textInOut) { *textInOut += "..."; }  // for elements left out
    virtual void AppendUpDir(std::string* textInOut, int32_t index, int32_t depth) = 0;
    virtual void Finalize(std::string* textInOut, int32_t depth);

protected:
    bool m_absolute = false;
    bool m_unc = false;
};

class PathTextFormatUNIX : public PathTextFormat {
public:
    void SetToAbsolutePath(std::string* out, int32_t depth) override;
    void SetToRelativePath(std::string* out, int32_t depth) override;
    void AppendSeparator(std::string* textInOut) override { *textInOut += '/'; }
    void AppendUpDir(std::string* textInOut, int32_t index, int32_t depth) override { *textInOut += ".."; }
    void Finalize(std::string* textInOut, int32_t depth) override {}
};

class PathTextFormatWin : public PathTextFormat {
public:
    void SetToAbsolutePath(std::string* out, int32_t depth) override;
    void SetToRelativePath(std::string* out, int32_t depth) override;
    void SetToUNCPath(std::string* out, const std::string& unused, int32_t depth) override { out->clear(); }
    void AppendElement(std::string* textInOut, const std::string& name, int32_t index) override;
    void AppendSeparator(std::string* textInOut) override { *textInOut += '\\'; }
    void AppendUpDir(std::string* textInOut, int32_t index, int32_t depth) override { *textInOut += ".."; }
};

class PathTextFormatPlatformIndependent : public PathTextFormatUNIX {
public:
    void SetToAbsolutePath(std::string* out, int32_t depth) override;
    void SetToRelativePath(std::string* out, int32_t depth) override { out->clear(); }
    void AppendElement(std::string* textInOut, const std::string& name, int32_t index) override;
};

// Writes the path's text with the given writer. If `abbreviated` is given, it has a bit for each element, and each
// run of elements whose bits are set is replaced by one abbreviation mark. Returns kArgErr for a path that has no
// text form; `out` is then the text for such paths.
MgErr ToStringNoThrowCore(OrNull<PathItemElement*> item, PathTextFormat* writer, std::string* out,
                          OrNull<const std::vector<bool>*> abbreviated = nullptr);
