// Splits path texts into a kind of path and the names of its elements. The code that appends the names handles
// ".." and empty names. Each text is a valid path, so reading fails only if memory runs out.
#pragma once
#include "files/paths/PathRef.h"

namespace WidePathFormat {

// Position of an element in the text.
struct ElementCursor {
    size_t start = std::string::npos;
    size_t length = 0;
};

class PathFormatReader {
public:
    // The text must outlive the reader.
    PathFormatReader(const std::string& textToKeep, char separator) : m_text(&textToKeep), m_separator(separator) {}
    virtual ~PathFormatReader() = default;
    PathFormatReader(const PathFormatReader&) = delete;
    PathFormatReader& operator=(const PathFormatReader&) = delete;

    virtual PathRef::PathType PathBase() const = 0;
    virtual ElementCursor FirstElement() const;
    virtual ElementCursor GetNext(ElementCursor at) const;
    // Returns the element's name. If it differs from the text, it is stored in *room.
    virtual std::string_view Extract(ElementCursor at, std::string* room) const;
    bool HasMore(ElementCursor at) const { return at.start < m_text->size(); }

protected:
    const std::string& Text() const { return *m_text; }
    void SetText(const std::string& textToKeep) { m_text = &textToKeep; }
    size_t EndOfElement(size_t at) const;  // position of the next separator, or of the end of the text
    bool StartsWithSeparators(size_t count) const;
    ElementCursor ElementAt(size_t start) const;  // ends at the next separator

private:
    const std::string* m_text;
    char m_separator;
};

// Skips "." and empty elements, and recognises "..".
class PathFormatReaderDotted : public PathFormatReader {
public:
    using PathFormatReader::PathFormatReader;
    ElementCursor FirstElement() const override;
    ElementCursor GetNext(ElementCursor at) const override;
    std::string_view Extract(ElementCursor at, std::string* room) const override;

protected:
    ElementCursor SkipToNextIfNeeded(ElementCursor at) const;
};

// Reads "/c/a" and "../a". "~" or "~name" at the start stands for the default folder.
class PathFormatReaderUnix final : public PathFormatReaderDotted {
public:
    explicit PathFormatReaderUnix(const std::string& textToKeep);
    PathRef::PathType PathBase() const override;

private:
    std::string m_expanded;
};

// Reads "/c/a" and "../a", but gives "~" no special meaning. Also reads "//host/share/a", whose first element is
// \\host\share.
class PathFormatReaderPlatformIndependent : public PathFormatReaderDotted {
public:
    explicit PathFormatReaderPlatformIndependent(const std::string& textToKeep, char separator = '/')
        : PathFormatReaderDotted(textToKeep, separator)
    {
    }
    PathRef::PathType PathBase() const override;
    ElementCursor FirstElement() const override;
    std::string_view Extract(ElementCursor at, std::string* room) const override;
};

// Reads "C:\a", "\a" (on drive C), "a\b" and "\\host\share\a".
class PathFormatReaderWin final : public PathFormatReaderPlatformIndependent {
public:
    explicit PathFormatReaderWin(const std::string& textToKeep);
    PathRef::PathType PathBase() const override { return m_base; }
    ElementCursor FirstElement() const override;
    ElementCursor GetNext(ElementCursor at) const override;
    std::string_view Extract(ElementCursor at, std::string* room) const override;

private:
    PathRef::PathType m_base;
};

// Reads "Disk:a" and ":a". An empty element means one folder up.
class PathFormatReaderMac final : public PathFormatReader {
public:
    explicit PathFormatReaderMac(const std::string& textToKeep) : PathFormatReader(textToKeep, ':') {}
    PathRef::PathType PathBase() const override;
};

}  // namespace WidePathFormat
