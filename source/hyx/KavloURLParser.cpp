/*
 * Checks an address by recursive descent and, if asked, collects its names as tokens. Address
 * counts the leading backslashes to choose between a relative path, a rooted path and a machine,
 * and a machine leads on to the process and then the path. The methods share one position that
 * only moves forward, and each returns the first fault it meets. Since kComplete is 0, a result
 * can be tested directly as a condition. Tokens are views into the text, which must outlive them.
 */
#include "hyx/KavloURLParser.h"
#include "core/Types.h"
#include <algorithm>

namespace fq::hyx::kurlparse {

namespace {

class Parser {
public:
    Parser(std::u16string_view text, OrNull<std::vector<Token>*> tokens) : m_text(text), m_tokens(tokens) {}

    Result Address()
    {
        if (!Skip(kSlash))
            return Relative();
        if (!Skip(kSlash))
            return Rooted();
        if (AtEnd())
            return kNoMachine;
        return At(kSlash) ? kThreeSlashes : Machine();
    }

private:
    Result Machine()
    {
        if (!Skip(kDot)) {  // a single dot means this machine, and adds no segment
            // Unlike other names, a machine name may contain dots, so \\a.b\p has the machine a.b.
            size_t length = std::min(Rest().find_first_of(u"\\'\r\n/ \t"), Rest().size());
            if (!length)
                return kBadMachine;
            Take(length);
        }
        if (AtEnd())
            return kNoProcess;
        if (!Skip(kSlash))
            return kBadMachineEnd;
        return AtEnd() ? kNoProcess : Process();
    }

    Result Process()
    {
        if (Result wrong = Name())
            return wrong;
        if (AtEnd())
            return kNoItems;
        // Only a backslash may follow the process; a dot is accepted as a separator only within
        // the path.
        return Skip(kSlash) ? Path() : kBadProcessEnd;
    }

    Result Rooted()
    {
        // A rooted path may start with a single "..", a relative one with several.
        if (!AtParent())
            return Path();
        Result wrong = Parent();
        return wrong ? wrong : Path();
    }

    Result Relative()
    {
        while (AtParent()) {
            if (Result wrong = Parent())
                return wrong;
        }
        return Path();
    }

    Result Parent()
    {
        Take(2);
        return Skip(kSlash) ? kComplete : kBadEnd;
    }

    Result Path()
    {
        if (AtEnd())
            return kNoItems;
        for (;;) {
            if (Result wrong = Name())
                return wrong;
            // Must come before the separator test, which would take the final dot as a separator
            // and then fail for lack of a name. In a.b. the last name is "b.".
            if (Rest() == u".")
                ExtendLastToken();
            if (AtEnd())
                return kComplete;
            if (!Skip(kSlash) && !Skip(kDot))
                return kBadEnd;
        }
    }

    Result Name()
    {
        if (At(kSlash) || At(kDot))
            return m_position ? kTwoSeparators : kNoName;
        // The minimum turns npos into the remaining length when no special character follows, so
        // npos below can only mean an open quote.
        size_t length = At(kQuote) ? QuotedLength() : std::min(Rest().find_first_of(kSpecial), Rest().size());
        if (length == std::u16string_view::npos)
            return kOpenQuote;
        if (!length)
            return kNoName;
        Take(length);
        return kComplete;
    }

    size_t QuotedLength() const  // returns npos if the closing quote is missing
    {
        size_t end = Rest().find(kQuote, 1);
        // A quote followed by another is part of the name. For 'it''s' the search passes the pair
        // at 3 and 4, stops at 6 and returns 7.
        while (end != std::u16string_view::npos && Rest().substr(end + 1).starts_with(kQuote))
            end = Rest().find(kQuote, end + 2);
        return end == std::u16string_view::npos ? end : end + 1;
    }

    std::u16string_view Rest() const { return m_text.substr(m_position); }
    bool AtEnd() const { return m_position == m_text.size(); }
    bool At(char16_t c) const { return Rest().starts_with(c); }
    bool AtParent() const { return Rest().starts_with(u".."); }
    bool Skip(char16_t c)
    {
        bool found = At(c);
        m_position += found;
        return found;
    }
    void Take(size_t length)
    {
        // The vector must be empty at the start, because its being empty marks the first token,
        // which has no separator.
        if (m_tokens)
            m_tokens->push_back({Rest().substr(0, length), m_tokens->empty() ? u'\0' : m_text[m_position - 1]});
        m_position += length;
    }
    void ExtendLastToken()  // a dot at the end of the address is part of the name
    {
        ++m_position;
        if (m_tokens) {
            std::u16string_view& name = m_tokens->back().text;
            name = std::u16string_view(name.data(), name.size() + 1);
        }
    }

    std::u16string_view m_text;
    std::vector<Token>* m_tokens;
    size_t m_position = 0;
};

}  // namespace

Result Parse(std::u16string_view text, OrNull<std::vector<Token>*> tokens) { return Parser(text, tokens).Address(); }

}  // namespace fq::hyx::kurlparse
