#include "classes/api/ClassAPINames.h"
#include "core/JQExcept.h"

// -- The last part of a name: a byte for the usage, then the member's file name as a Pascal string

std::string UseAndFNameToIdentName(InvokeUsage usage, const std::string& fileNameOrNone)
{
    constexpr size_t kLongestName = 253;  // so that the part, with its two extra bytes, fits in a Pascal string as well
    const std::string name = IsDataUsage(usage) ? "" : fileNameOrNone.substr(0, kLongestName);
    return std::string(1, char(usage)) + char(name.size()) + name;
}

InvokeUsage UsageOfAPI(const LinkIdentity& api)
{
    const std::string& part = api.FileName();
    const uint8_t usage = part.empty() ? uint8_t(kAPI_LASTITEM) : uint8_t(part[0]);
    return usage < kAPI_LASTITEM ? InvokeUsage(usage) : kAPI_LASTITEM;
}

std::string APIIdentToMemberName(const LinkIdentity& api)
{
    const std::string& part = api.FileName();
    return part.size() < 2 || IsDataUsage(UsageOfAPI(api)) ? "" : part.substr(2, uint8_t(part[1]));
}

// -- Identities

static QualifiedName WithPart(QualifiedName name, const std::string& part)
{
    OrThrow(name.InsertPart(part, name.GetNumParts()));
    return name;
}

static QualifiedName WithoutLastPart(const LinkIdentity& identity)
{
    QualifiedName name = identity.GetName();
    name.RemovePart(name.GetNumParts() - 1);
    return name;
}

LinkIdentity ClassAPIIdentity(const LinkIdentity& udClass, InvokeUsage usage, const std::string& fileNameOrNone)
{
    return LinkIdentity::LinkIdentityRenamed(udClass, WithPart(udClass.GetName(), UseAndFNameToIdentName(usage, fileNameOrNone)));
}

LinkIdentity APIIdentToUDClassIdent(const LinkIdentity& api) { return LinkIdentity::LinkIdentityRenamed(api, WithoutLastPart(api)); }

LinkIdentity APIIdentToKQIdent(const LinkIdentity& api)
{
    return LinkIdentity::LinkIdentityOrEmptyPath(WithPart(WithoutLastPart(api), APIIdentToMemberName(api)), api.GetContext(), nullptr);
}

bool APIIdentsHaveSameOwner(const LinkIdentity& a, const LinkIdentity& b) { return WithoutLastPart(a).Compare(WithoutLastPart(b)) == 0; }
