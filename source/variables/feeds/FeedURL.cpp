/*
 * Separates the engine's own options from feed URLs and turns names of shared variables into
 * network addresses. ParseFeedlinkURLOptions walks through the options after the question mark and
 * offers each to TakeOption; what that declines goes back into the stripped URL for the module.
 * NormalizeWSQName works independently of this: it parses a name, builds a second URL from its
 * segments, and falls back to the given text.
 */
#include "variables/feeds/FeedURL.h"
#include "core/memory/AutoDeletor.h"
#include "hyx/KavloURL.h"
#include "net/MachineAliases.h"
#include "text/strings/StringUtils.h"
#include <charconv>
#include <utility>

static bool IsText(std::string_view text, std::string_view other)
{
    return text.size() == other.size() && !PtrLenStrCaseCmp(text.data(), int32_t(text.size()), other.data(), int32_t(other.size()));
}

static void ReadPositive(std::string_view text, int32_t* value)
{
    int32_t number = 0;
    const auto [end, err] = std::from_chars(text.data(), text.data() + text.size(), number);
    // The whole text must be a positive number that fits. "12x", "0" and "-5" leave the default in
    // place.
    if (err == std::errc() && end == text.data() + text.size() && number > 0)
        *value = number;
}

static bool TakeOption(FeedURL& url, std::string_view option)
{
    const size_t equals = option.find('=');
    if (equals == option.npos)
        return false;
    const std::string_view name = option.substr(0, equals), value = option.substr(equals + 1);
    const bool isTrue = IsText(value, "true");
    // Naming a limit turns buffering on even if its number is unusable, so "maxbytes=abc" buffers
    // with the default limit.
    if (IsText(name, "maxbytes"))
        ReadPositive(value, &url.maxBytes), url.isBuffered = true;
    else if (IsText(name, "maxpackets"))
        ReadPositive(value, &url.maxPackets), url.isBuffered = true;
    else if (IsText(name, "diag"))
        url.diagnostics = isTrue;
    else if (IsText(name, "noblock"))
        url.noBlock = isTrue;
    else
        return false;
    return true;
}

FeedURL ParseFeedlinkURLOptions(std::string_view text)
{
    FeedURL url;
    const size_t question = text.find('?');
    url.stripped = text.substr(0, question);
    char separator = '?';
    // "a?x=1&diag=true&y=2" sets diagnostics and leaves "a?x=1&y=2". The first option kept gets
    // the question mark, later ones an ampersand, and empty options vanish.
    for (size_t at = question; at != text.npos;) {
        const size_t begin = at + 1, end = text.find('&', begin);
        const std::string_view option = text.substr(begin, end == text.npos ? end : end - begin);
        if (!option.empty() && !TakeOption(url, option))
            (url.stripped += std::exchange(separator, '&')) += option;
        at = end;
    }
    return url;
}

using namespace fq::hyx;

static WString MachineOf(const WString& name)
{
    AutoDSHandle<LStrHandle> address;
    return FindMachineAddress(name, address.Slot()) && LHStrLen(address)
               ? WString(reinterpret_cast<const char*>(LHStrBuf(address)), size_t(LHStrLen(address)))
               : name;
}

std::string NormalizeWSQName(const std::string& name)
{
    try {
        const KavloURL given{WString(name.data(), name.size())};
        KavloURL url;
        url.setKind(KavloURL::kNetwork);
        // A single segment that is no network address names a variable on this engine.
        if (given.size() == 1 && given.getKind() != KavloURL::kNetwork) {
            url.appendSegment({u"localhost", 0});
            url.appendSegment({u"Quormex", u'\\'});
            url.appendSegment({given.at(0).getName(), u'\\'});
        } else if (given.getKind() == KavloURL::kNetwork && given.size()) {
            url.appendSegment({MachineOf(given.at(0).getName()), 0});
            // Only the first segment is a machine; the others keep their names and separators.
            for (const KavloURL::Segment* segment = given.begin() + 1; segment != given.end(); ++segment)
                url.appendSegment(*segment);
        } else {
            return name;
        }
        const String text(url.toWString());
        return {text.c_str(), text.size()};
    } catch (const std::bad_alloc&) {
        // Lack of memory must reach the caller as an error. Any other exception only means that
        // the text can't be converted.
        throw;
    } catch (...) {
        return name;
    }
}
