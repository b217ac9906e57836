// Addresses in the form that the network transport has for them: \\plant\line\flow, or \\.\line\flow on this machine.
#include "variables/addresses/URL.h"

namespace fq::variable {

using hyx::KavloURL;
using hyx::WString;

static constexpr char16_t kSeparator = u'\\';

KavloURL WSQ_URL::kavloURL(bool explicitHost) const
{
    const WString host = hostText();
    KavloURL address;
    // Only a missing host without explicitHost gives the local form. A host that is written out,
    // even "localhost", gives the network form, with the host as its first segment.
    address.setKind(host.empty() && !explicitHost ? KavloURL::kLocalMachine : KavloURL::kNetwork);
    if (address.getKind() == KavloURL::kNetwork)
        address.appendSegment({host.empty() ? WString(u"localhost") : host, kSeparator});
    std::vector<WString> names;
    pathSegments(&names);
    for (const WString& name : names)
        address.appendSegment({name, kSeparator});
    return address;
}

WString WSQ_URL::kavloURLWStr(bool explicitHost) const { return kavloURL(explicitHost).toWString(); }

std::string WSQ_URL::kavloURLStr(bool explicitHost) const
{
    const hyx::String text(kavloURLWStr(explicitHost));
    return std::string(text.view());
}

std::unique_ptr<URL> WSQ_URL::child(const WString& name, bool explicitHost, JQStatus& status) const
{
    KavloURL address = kavloURL(explicitHost);
    // If the name is refused, the status fails and the call below returns null.
    status.guard([&] { address.appendSegment({name, kSeparator}); });
    // Passing on this address's own scheme gives the child the same class, such as IO_URL for
    // fq.var.io.
    return createURLFromKavlo(address, status, schemeText().c_str());
}

std::unique_ptr<URL> createURLFromKavlo(const KavloURL& address, JQStatus& status, const char16_t* scheme)
{
    if (address.getKind() != KavloURL::kNetwork && address.getKind() != KavloURL::kLocalMachine)
        status.raise(kNotFromARootErr);
    if (status.failed())
        return nullptr;
    std::string text = URLEscape(WString(scheme)) + ':';
    const KavloURL::Segment* segment = address.begin();
    if (address.getKind() == KavloURL::kNetwork && segment != address.end())
        text += "//" + URLEscape((segment++)->getName());
    for (; segment != address.end(); ++segment)
        text += '/' + URLEscape(segment->getName());
    return createURL(text, status);
}

std::unique_ptr<URL> createURLFromKavloText(const std::string& kavloAddress, JQStatus& status, const char16_t* scheme)
{
    // The status is tested first, so after a failure the text isn't parsed and can't cause an
    // exception.
    return status.failed() ? nullptr : createURLFromKavlo(KavloURL(WString(kavloAddress.data(), kavloAddress.size())), status, scheme);
}

}  // namespace fq::variable
