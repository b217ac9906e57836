// Cuts path texts into a kind and element names. What ".." and the empty name mean is settled where the
// names are appended. Every text is some path: only a lack of memory makes reading fail.
#pragma once
#include "files/paths/PathRef.h"

namespace WidePathFormat {

// An element's place in the text.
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
    // The name, in the text as it stands or, where it is changed, in room.
    virtual std::string_view Extract(ElementCursor at, std::string* room) const;
    bool HasMore(ElementCursor at) const { return at.start < m_text->size(); }

protected:
    const std::string& Text() const { return *m_text; }
    void SetText(const std::string& textToKeep) { m_text = &textToKeep; }
    size_t EndOfElement(size_t at) const;  // the next separator, or the end of the text
    bool StartsWithSeparators(size_t count) const;
    ElementCursor ElementAt(size_t start) const;  // up to the next separator

private:
    const std::string* m_text;
    char m_separator;
};

// Passes over "." and empty elements, and knows "..".
class PathFormatReaderDotted : public PathFormatReader {
public:
    using PathFormatReader::PathFormatReader;
    ElementCursor FirstElement() const override;
    ElementCursor GetNext(ElementCursor at) const override;
    std::string_view Extract(ElementCursor at, std::string* room) const override;

protected:
    ElementCursor SkipToNextIfNeeded(ElementCursor at) const;
};

// "/c/a", "../a"; "~" and "~name" at the start are the default folder.
class PathFormatReaderUnix final : public PathFormatReaderDotted {
public:
    explicit PathFormatReaderUnix(const std::string& textToKeep);
    PathRef::PathType PathBase() const override;

private:
    std::string m_expanded;
};

// As above without "~", and "//host/share/a", whose first element is \\host\share.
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

// "C:\a", "\a" on drive C, "a\b", "\\host\share\a".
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

// "Disk:a", ":a"; an empty element steps up.
class PathFormatReaderMac final : public PathFormatReader {
public:
    explicit PathFormatReaderMac(const std::string& textToKeep) : PathFormatReader(textToKeep, ':') {}
    PathRef::PathType PathBase() const override;
};

}  // namespace WidePathFormat
