// Addresses of items on the network transport. There are four kinds: \\machine\process\item.item,
// \\.\process\item on this machine, \item from the root of the process, and item relative to another address.
#pragma once
#include "hyx/StringBase.h"
#include "hyx/Vector.h"

namespace fq::hyx {

class KavloURL {
public:
    enum Kind : int32_t { kNetwork = 1, kLocalMachine = 2, kRooted = 3, kRelative = 4 };

    // One step of an address: a name or "..", with the separator before it. Throws exception::SyntaxError for
    // an invalid separator, name or step.
    class Segment {
    public:
        // The separator before the step is \ or a dot, or 0 for the first step. Throws exception::SyntaxError
        // for any other.
        Segment(const WString& name, char16_t separator);
        explicit Segment(char16_t separator);      // makes the step "..", one level up

        const WString& getName() const;  // call only if isParent() is false
        char16_t getSeparator() const { return m_separator; }
        bool isParent() const { return m_parent; }
        bool isFirst() const { return m_first; }
        // Marks the step as the first one or not. A step that is no longer the first gets the separator \ if
        // it has none.
        void setFirst(bool first);

    private:
        friend class KavloURL;

        WString m_name;
        char16_t m_separator;
        bool m_parent;
        bool m_first;
    };

    KavloURL() = default;
    KavloURL(OrNull<const char16_t*> textOrNone);  // throws exception::SyntaxError if the text isn't an address
    KavloURL(const WString& textOrNone);
    KavloURL(const Segment* first, const Segment* last, Kind kind);
    void swap(KavloURL& other) noexcept;

    Kind getKind() const { return m_kind; }
    void setKind(Kind kind);  // throws exception::InvalidArgument for 0

    size_t size() const { return m_segments.size(); }
    const Segment* begin() const { return m_segments.begin(); }
    const Segment* end() const { return m_segments.end(); }
    const Segment& at(size_t index) const { return m_segments.at(index); }  // throws exception::OutOfRange
    void removeLast();
    // Throws exception::SyntaxError for "..", and for a first step if the address already has steps.
    void appendSegment(const Segment& segment);
    // Appends a relative address, with the separator before its first step.
    void append(const KavloURL& relative, char16_t separator);

    WString toWString() const;

    static Kind KindOf(const char16_t* text);
    static const char16_t* KindToString(Kind kind);  // returns the prefix of addresses of this kind

private:
    bool GoUp();

    Vector<Segment> m_segments;
    Kind m_kind = kRelative;
};

// Also returns true for an address that ends before its process or its items.
bool IsValidKavloURL(const WString& text);

// Puts single quotes around a name that contains a \, a dot, a quote or a line end, and doubles the quotes
// inside.
WString QuoteKavloName(const WString& name, bool addQuotes);
WString UnquoteKavloName(const char16_t* first, const char16_t* last);

}  // namespace fq::hyx
