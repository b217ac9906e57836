/*
 * Lets outside callers handle addresses as C texts and handles. Splitting parses the text through
 * createURL and so accepts only what the parser accepts, while joining strings the escaped parts
 * together without parsing the result. The call for an object's address finds the object by its
 * refnum and has ObjectURLText write the text.
 */
#include "variables/addresses/AddressCalls.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "hyx/jq/LStrText.h"
#include "hyx/osdep/LocalHost.h"
#include "text/strings/StringUtils.h"
#include "variables/addresses/URL.h"
#include "variables/objects/CallbackStatus.h"

using namespace fq::variable;
using fq::hyx::WString;

void dynamic::ObjectURLText(const IObject& object, LStrHandle* text, JQStatus& status, bool keepHost)
{
    // A failed status, or an object that gives no address, leaves text as it was.
    const URL* const url = status.failed() ? nullptr : object.url(status);
    if (!url)
        return;
    if (keepHost || !url->isLocalHost()) {
        StdStringToLStr(url->normalizedURLStr(true), text);
        return;
    }
    // Unlike the normalized text above, this one keeps the spelling of scheme, port and path; only
    // the host is new.
    WString host;
    fq::hyx::osdep::GetLocalIPAddress(host);
    if (const std::unique_ptr<URL> reachable = url->cloneWithNewHost(host, status))
        fq::hyx::jq::WideStringToLStr(reachable->text(), text);
}

void fq_variable_dynamic_SplitURL(const char* address, LStrHandle* scheme, LStrHandle* host, LStrHandle* port, LStrArrayHandle* path)
{
    const MgErr err = CodeOf([&] {
        JQStatus status;
        const std::unique_ptr<URL> url = createURL(std::string(address ? address : ""), status);
        // Returning without an exception skips the cleanup below, so the caller's parts keep their
        // contents.
        if (!url)
            return;
        fq::hyx::jq::WideStringToLStr(url->schemeText(), scheme);
        fq::hyx::jq::WideStringToLStr(url->hostText(), host);
        fq::hyx::jq::WideStringToLStr(url->portText(), port);
        std::vector<WString> segments;
        url->pathSegments(&segments);
        OrThrow(LStrArrayResize(path, int32_t(segments.size())));
        for (size_t i = 0; i < segments.size(); i++)
            fq::hyx::jq::WideStringToLStr(segments[i], &(**path)->elements[i]);
    });
    if (!err)
        return;
    // The failure may have come between two parts, so all are emptied. The exchange sets the
    // caller's handle to null before the old one is disposed of.
    for (LStrHandle* const part : {scheme, host, port})
        DSDisposeHandle(std::exchange(*part, nullptr));
    (void)LStrArrayResize(path, 0);  // can't fail: it only frees memory
}

static std::string Escaped(const char* text) { return URLEscape(WString(text)); }

void fq_variable_dynamic_JoinURL(OrNull<const char*> schemeOrNone, OrNull<const char*> hostOrNone, OrNull<const char*> portOrNone, OrNull<const LStrArrayHandle*> path,
                                 LStrHandle* address)
{
    (void)CodeOf([&] {
        std::string text;
        if (schemeOrNone && *schemeOrNone)
            text += Escaped(schemeOrNone) + ":";
        if (hostOrNone && *hostOrNone)
            text += "//" + Escaped(hostOrNone) + (portOrNone && *portOrNone ? ":" + Escaped(portOrNone) : "");
        for (int32_t i = 0; path && *path && i < (**path)->count; i++)
            text += "/" + URLEscape(fq::hyx::jq::WideStringFromLStr((**path)->elements[i]));
        StdStringToLStr(text, address);
    });
}

LStrHandle fq_variable_dynamic_GetURL(uint32_t refnum, OrNull<const uint8_t*> keepHost)
{
    // Made before the search, so that an unknown refnum still gives an empty text.
    AutoDSHandle<LStrHandle> text(NewHandleOf<LStr>());
    (void)dynamic::StatusOf([&](JQStatus& status) {
        if (const auto object = dynamic::gRefnumMap.Find(refnum))
            dynamic::ObjectURLText(*object, text.Slot(), status, keepHost && *keepHost);
    });
    return text.Detach();
}
