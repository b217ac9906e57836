// Addresses of items on the network transport: \\machine\process\item.item, \\.\process\item on this
// machine, \item from its root, or item relative to another address.
#pragma once
#include "hyx/StringBase.h"
#include "hyx/Vector.h"

namespace fq::hyx {

class KavloURL {
public:
    enum Kind : int32_t { kNetwork = 1, kLocalMachine = 2, kRooted = 3, kRelative = 4 };

    // One step of the way. What is wrong with a separator, a name or a step throws exception::SyntaxError.
    class Segment {
    public:
        // separator: what stands before a step: 0 for the first one, else \ or a dot. Any other is a SyntaxError.
        Segment(const WString& name, char16_t separator);  // separator: 0 for the first step, else \ or .
        explicit Segment(char16_t separator);      // "..", one level up

        const WString& getName() const;  // not of ".."
        char16_t getSeparator() const { return m_separator; }
        bool isParent() const { return m_parent; }
        bool isFirst() const { return m_first; }
        void setFirst(bool first);  // a step that becomes another than the first gets a \ if it has nothing

    private:
        friend class KavloURL;

        WString m_name;
        char16_t m_separator;
        bool m_parent;
        bool m_first;
    };

    KavloURL() = default;
    KavloURL(OrNull<const char16_t*> textOrNone);  // exception::SyntaxError: not an address
    KavloURL(const WString& textOrNone);
    KavloURL(const Segment* first, const Segment* last, Kind kind);
    void swap(KavloURL& other) noexcept;

    Kind getKind() const { return m_kind; }
    void setKind(Kind kind);  // exception::InvalidArgument: 0

    size_t size() const { return m_segments.size(); }
    const Segment* begin() const { return m_segments.begin(); }
    const Segment* end() const { return m_segments.end(); }
    const Segment& at(size_t index) const { return m_segments.at(index); }  // exception::OutOfRange
    void removeLast();
    void appendSegment(const Segment& segment);  // exception::SyntaxError: "..", or a first step behind others
    // Follows a relative address from here; the separator stands before its first step.
    void append(const KavloURL& relative, char16_t separator);

    WString toWString() const;

    static Kind KindOf(const char16_t* text);
    static const char16_t* KindToString(Kind kind);  // what such addresses begin with

private:
    bool GoUp();

    Vector<Segment> m_segments;
    Kind m_kind = kRelative;
};

// Also true for an address that ends before its process or its items.
bool IsValidKavloURL(const WString& text);

// Names with a \, a dot, a quote or a line end stand between single quotes, which are doubled inside.
WString QuoteKavloName(const WString& name, bool addQuotes);
WString UnquoteKavloName(const char16_t* first, const char16_t* last);

}  // namespace fq::hyx
