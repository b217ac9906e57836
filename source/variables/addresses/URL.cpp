/*
 * Splits addresses into ranges over one stored text, and copies, changes and compares them through
 * those ranges. Both forms of createURL hand a copy of the text to TakeURL, which finds the
 * scheme, makes an object of the matching class and calls its init to split the rest. Splitting
 * works on the undecoded text, so an escaped delimiter never ends a part; decoding waits until a
 * part is asked for. Changing the scheme or host builds a new text and parses it again, whereas
 * parent shortens a clone in place.
 */
#include "variables/addresses/URL.h"
#include "core/Types.h"
#include "hyx/osdep/Compare.h"
#include "hyx/osdep/LocalHost.h"
#include "variables/addresses/CharacterSet.h"
#include <algorithm>
#include <span>

namespace fq::variable {

using hyx::WString;
using WideView = std::u16string_view;

// Keeps the first error: once the status has failed, later calls change nothing. The default
// argument is evaluated at the call, so the recorded place is the line that found the error.
static void Fail(JQStatus& status, VariableErr err, std::source_location where = std::source_location::current())
{
    if (status.failed())
        return;
    status.raise(err, where);
    status.setSource("libobx_variables", where.file_name(), int32_t(where.line()));
}

// Turns every empty range into 0 and 0, so that testing end alone tells whether a part exists.
// begin may lie past end, as it does for the port of an authority without a colon.
static URL::Range Between(size_t begin, size_t end) { return begin < end ? URL::Range{uint32_t(begin), uint32_t(end)} : URL::Range(); }
static bool Has(WideView text, char16_t character) { return text.find(character) != text.npos; }
static WString Whole(WideView text) { return WString(text.data(), text.size()); }

// -- Making

static constexpr CharacterSet kDelimiters(URL::genDelim), kNotInSegments(URL::illegalPathSegChars), kNotInSchemes(u"_~!$&'()*,;=:/?#[]@"),
    kQueryOrFragment(u"?#");

void URL::init(WString& textGivenAway, Range scheme, Range rest, JQStatus& status)
{
    if (status.failed())
        return;
    m_text.swap(textGivenAway);
    m_scheme = scheme;
    m_rest = rest;
    const WideView behindScheme = Part(m_rest);
    size_t pathBegin = m_rest.begin;
    if (behindScheme.starts_with(u"//")) {
        const size_t slash = behindScheme.find(u'/', 2), end = slash == behindScheme.npos ? behindScheme.size() : slash;
        if (end == 2)
            return Fail(status, kNoAuthorityErr);
        m_authority = Between(m_rest.begin + 2, m_rest.begin + end);
        pathBegin += end;
    }
    m_path = Between(pathBegin, m_rest.end);
    SplitAuthority(status);
    SplitPath(status);
}

void URL::SplitAuthority(JQStatus& status)
{
    const WideView authority = Part(m_authority);
    if (Has(authority, u'@'))
        return Fail(status, kUserInfoErr);
    // Splits at the first colon. "plant:80" gives both parts, and "plant" or "plant:" an empty
    // port. In "a:1:2" the port would be "1:2", which the check below refuses; "[::1]" fails
    // because its host would be "[".
    const size_t colon = std::min(authority.find(u':'), authority.size());
    m_host = Between(m_authority.begin, m_authority.begin + colon);
    m_port = Between(m_authority.begin + colon + 1, m_authority.end);
    if (kDelimiters.HasAnyOf(Part(m_host)))
        return Fail(status, kBadHostErr);
    if (kDelimiters.HasAnyOf(Part(m_port)))
        Fail(status, kBadPortErr);
}

void URL::SplitPath(JQStatus& status)
{
    const WideView path = Part(m_path), separators = pathSeparators();
    const bool startsWithOne = !path.empty() && separators.find(path[0]) != separators.npos;
    m_segments.reserve(size_t(std::ranges::count(path, u'/')) + 1);
    // A lone separator counts as no path: "/" gives kNoPath, "/line" kAbsolutePath and "line"
    // kRelativePath.
    m_pathKind = startsWithOne ? path.size() > 1 ? kAbsolutePath : kNoPath : path.empty() ? kNoPath : kRelativePath;
    // Starts behind a leading separator. A single separator at the end adds no segment, so
    // "/line/" has one, but "/line//flow" has an empty segment in the middle and fails.
    for (size_t at = startsWithOne; m_pathKind != kNoPath && at < path.size() && !status.failed();) {
        const size_t end = std::min(path.find_first_of(separators, at), path.size());
        const WideView segment = path.substr(at, end - at);
        if (segment.empty() || segment == u"." || segment == u"..")
            Fail(status, kBadSegmentErr);
        else if (kNotInSegments.HasAnyOf(segment))
            Fail(status, kSegmentCharacterErr);
        m_segments.push_back(Between(m_path.begin + at, m_path.begin + end));
        at = end + 1;
    }
}

void WSQ_URL::init(WString& textGivenAway, Range scheme, Range rest, JQStatus& status)
{
    // The checks below read the ranges that this call sets.
    URL::init(textGivenAway, scheme, rest, status);
    if (status.failed())
        return;
    // HostHas also looks at the decoded host, so a backslash written as %5C is refused too.
    if (hasPort())
        Fail(status, kPortNotAllowedErr);
    else if (pathKind() == kRelativePath)
        Fail(status, kRelativePathErr);
    else if (HostHas(u'\\'))  // the transport would take a backslash for the beginning of another step
        Fail(status, kBadHostErr);
}

template <class Kind> static std::unique_ptr<URL> Make() { return std::make_unique<Kind>(); }

// Folds only the letters A to Z of text, so scheme must be given in lower case.
static bool IsScheme(WideView text, WideView scheme)
{
    return std::ranges::equal(text, scheme, [](char16_t a, char16_t b) { return (a >= u'A' && a <= u'Z' ? a + (u'a' - u'A') : a) == b; });
}

// A scheme without a row here, or no scheme, gives a plain URL, which names no feature pack. A new
// class needs its row to be made at all.
static std::unique_ptr<URL> MakeOfScheme(WideView scheme)
{
    static constexpr struct {
        const char16_t* scheme;
        std::unique_ptr<URL> (*make)();
    } kKinds[] = {{GlobalURL::scheme, Make<GlobalURL>}, {WSQ_URL::scheme, Make<WSQ_URL>}, {NetworkURL::scheme, Make<NetworkURL>},
                  {IO_URL::scheme, Make<IO_URL>}, {FileURL::scheme, Make<FileURL>}};
    const auto* const kind = std::ranges::find_if(kKinds, [&](const auto& row) { return IsScheme(scheme, row.scheme); });
    return kind == std::end(kKinds) ? Make<URL>() : kind->make();
}

// Makes a URL of the text, and takes over the text's contents.
static std::unique_ptr<URL> TakeURL(WString& text, JQStatus& status, OrNull<const char16_t*> defaultScheme)
{
    if (status.failed())
        return nullptr;
    if (text.empty() || kQueryOrFragment.HasAnyOf(text.view())) {
        Fail(status, text.empty() ? kEmptyURLErr : kQueryOrFragmentErr);
        return nullptr;
    }
    const size_t colon = text.view().find(u':');
    // In "//plant:80/line" the slashes come first, so there is no scheme. Without slashes a colon
    // does end a scheme: "plant:80" has the scheme "plant". If there is no colon, its position is
    // npos, which is never less.
    const bool hasScheme = colon < text.view().find(u"//");  // otherwise the colon belongs to a port
    // Passing no default the second time keeps this from repeating.
    if (!hasScheme && defaultScheme)
        return createURL(WString(defaultScheme) + WString(u":") + text, status, nullptr);
    const URL::Range scheme = hasScheme ? Between(0, colon) : URL::Range(), rest = Between(hasScheme ? colon + 1 : 0, text.size());
    const WideView schemeText = text.view().substr(0, scheme.end);
    if (kNotInSchemes.HasAnyOf(schemeText)) {
        Fail(status, kBadSchemeErr);
        return nullptr;
    }
    std::unique_ptr<URL> url = MakeOfScheme(schemeText);
    // init swaps the text away, so schemeText must not be used after this call.
    url->init(text, scheme, rest, status);
    // A half-split object is dropped here. The move is needed because the conditional expression
    // would otherwise copy url.
    return status.failed() ? nullptr : std::move(url);
}

std::unique_ptr<URL> createURL(const WString& address, JQStatus& status, OrNull<const char16_t*> defaultScheme)
{
    WString copy(address);
    return TakeURL(copy, status, defaultScheme);
}

std::unique_ptr<URL> createURL(const std::string& address, JQStatus& status, OrNull<const char*> defaultScheme)
{
    WString wide(address.data(), address.size());
    // The temporary wide scheme lives until TakeURL has returned, so its pointer stays valid for
    // the call.
    return TakeURL(wide, status, defaultScheme ? WString(defaultScheme).c_str() : nullptr);
}

std::unique_ptr<URL> buildURL(const WString& schemeOrNone, const WString& hostOrNone, const WString& portOrNone, const std::vector<WString>& segmentsOrNone,
                              JQStatus& status)
{
    std::string text = schemeOrNone.empty() ? "" : URLEscape(schemeOrNone) + ':';
    // A port without a host gets "localhost": port "80" alone gives //localhost:80.
    if (!hostOrNone.empty() || !portOrNone.empty())
        text += "//" + (hostOrNone.empty() ? "localhost" : URLEscape(hostOrNone)) + (portOrNone.empty() ? "" : ':' + URLEscape(portOrNone));
    for (const WString& segment : segmentsOrNone)
        text += '/' + URLEscape(segment);
    return createURL(text, status);
}

// -- Copies

std::unique_ptr<URL> URL::clone() const { return std::make_unique<URL>(*this); }
// Each class overrides clone, because the inherited one would return an object of the base class,
// with the wrong feature pack and checks.
std::unique_ptr<URL> GlobalURL::clone() const { return std::make_unique<GlobalURL>(*this); }
std::unique_ptr<URL> FileURL::clone() const { return std::make_unique<FileURL>(*this); }
std::unique_ptr<URL> WSQ_URL::clone() const { return std::make_unique<WSQ_URL>(*this); }
std::unique_ptr<URL> NetworkURL::clone() const { return std::make_unique<NetworkURL>(*this); }
std::unique_ptr<URL> IO_URL::clone() const { return std::make_unique<IO_URL>(*this); }

std::unique_ptr<URL> URL::cloneWithNewScheme(OrNull<const char16_t*> scheme, JQStatus& status) const
{
    // The new scheme may select a class with stricter rules; an address with a port, for example,
    // fails as fq.var.net. A null scheme returns null without setting an error.
    return scheme ? createURL(WString(scheme) + WString(u":") + Whole(Part(m_rest)), status) : nullptr;
}

std::unique_ptr<URL> URL::cloneWithNewHost(const WString& host, JQStatus& status) const
{
    // Escaping lets a host with delimiters pass the parser: a colon becomes %3A and isn't taken
    // for the start of a port.
    const std::string escapedHost = URLEscape(host);
    // For "fq.var.net:" the rest is empty, so its begin is 0 and would cut off the scheme.
    const size_t schemeEnd = m_rest.end ? m_rest.begin : m_text.size();  // an address may end after its scheme
    WString text = Whole(m_text.view().substr(0, schemeEnd)) + WString(u"//") + WString(escapedHost.data(), escapedHost.size());
    if (m_port.end)
        text.append(1, u':').append(Whole(Part(m_port)));
    // Without the slash, host "plant" and path "line" would run together as "plantline".
    if (m_pathKind == kRelativePath)
        text.append(1, u'/');
    return createURL(text.append(Whole(Part(m_path))), status);
}

std::unique_ptr<URL> URL::parent() const
{
    if (m_segments.empty())
        return nullptr;
    std::unique_ptr<URL> url = clone();
    url->m_segments.pop_back();
    const bool isRoot = url->m_segments.empty();
    const size_t end = isRoot ? m_path.begin : url->m_segments.back().end;
    url->m_text.erase(end);
    url->m_rest = Between(m_rest.begin, end);
    url->m_path = isRoot ? Range() : Between(m_path.begin, end);
    if (isRoot)
        url->m_pathKind = kNoPath;
    return url;
}

std::unique_ptr<URL> URL::withoutPath() const
{
    std::unique_ptr<URL> url = clone();
    // Ends when parent finds no segment left and returns null.
    while (std::unique_ptr<URL> above = url->parent())
        url = std::move(above);
    return url;
}

// -- Parts

static WString Decoded(WideView text) { return Has(text, u'%') ? URLUnescape(Whole(text)) : Whole(text); }

static WString InLowerCase(WString text)
{
    hyx::osdep::ToLower(text);
    return text;
}

// Decoding comes first, because an escape may stand for a capital letter: %41 becomes "A" and then
// "a".
WString URL::schemeText() const { return InLowerCase(Decoded(Part(m_scheme))); }
WString URL::hostText() const { return InLowerCase(Decoded(Part(m_host))); }
WString URL::portText() const { return InLowerCase(Decoded(Part(m_port))); }
WString URL::lastSegment() const { return m_segments.empty() ? WString() : Decoded(Part(m_segments.back())); }

void URL::pathSegments(std::vector<WString>* segments) const
{
    for (const Range& segment : m_segments)
        segments->push_back(Decoded(Part(segment)));
}

// An empty host means this machine and needs no lookup.
bool URL::isLocalHost() const { return !m_host.end || hyx::osdep::IsLocalHost(Decoded(Part(m_host))); }

bool URL::HostHas(char16_t character) const
{
    const WideView host = Part(m_host);
    return Has(host, character) || (Has(host, u'%') && Has(hostText().view(), character));
}

// -- Comparisons

bool URL::arePathSegmentsEqual(const WString& a, const WString& b) const { return a.equalsNoCase(b); }

bool URL::isSchemeAndAuthorityEqual(const URL& other) const
{
    // The names are compared first, so hosts are looked up only if they differ.
    return schemeText().equalsNoCase(other.schemeText()) && portText().equalsNoCase(other.portText()) &&
           (hostText().equalsNoCase(other.hostText()) || (isLocalHost() && other.isLocalHost()));
}

// Returns 0 if both addresses are equal, and 1 if this one isn't below the other. If it is, returns the number of steps between them as a
// negative number.
int32_t URL::ComparePath(const URL& other) const
{
    constexpr int32_t kElsewhere = 1;
    std::vector<WString> own, its;
    pathSegments(&own);
    other.pathSegments(&its);
    // The size test must come first: first() may not ask for more elements than own has. Comparing
    // line/flow with line gives 1 - 2 = -1, a direct child; equal paths give 0.
    const bool isBelow = own.size() >= its.size() && isSchemeAndAuthorityEqual(other) &&
                         std::ranges::equal(its, std::span(own).first(its.size()), [&](const WString& a, const WString& b) { return arePathSegmentsEqual(a, b); });
    return isBelow ? int32_t(its.size()) - int32_t(own.size()) : kElsewhere;
}

bool URL::isEqual(const URL& other) const { return ComparePath(other) == 0; }
bool URL::isChild(const URL& other) const { return ComparePath(other) == -1; }
// An address isn't its own descendant, since equal paths give 0.
bool URL::isDescendant(const URL& other) const { return ComparePath(other) < 0; }

}  // namespace fq::variable
