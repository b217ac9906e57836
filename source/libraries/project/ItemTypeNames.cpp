/*
 * Turns the type name of a project item into its GUID. The table is generated from the list in the
 * header, then copied and sorted once, so that a name is found by binary search. A name that isn't
 * in the table is tried as an older name, which leads to a second search, and at last as a GUID in
 * braces.
 */
#include "libraries/project/ItemTypeNames.h"
#include "libraries/project/WideText.h"
#include <algorithm>
#include <array>

using fq::hyx::WString;
using fq::hyx::osdep::CompareNoCase;

namespace {

struct TypeAlias {
    const char16_t* name;
    const _GUID* guid;
};

// The text comes first here, although it is the second column of the list.
#define FQ_ALIAS(Name, text, guid) {text, &Name},
constexpr TypeAlias s_TypeAliasMap[] = {FQ_PROJECT_ITEM_TYPES(FQ_ALIAS)};
#undef FQ_ALIAS
static_assert(std::size(s_TypeAliasMap) == 32);

struct OlderName {
    const char16_t* name;
    const char16_t* current;
};
constexpr OlderName kOlderNames[] = {
    {u"Localhost", u"My Computer"},
    {u"Deploy", u"System Definition"},
    {u"User-defined Control", u"Wiglet"},
    {u"User-defined Class", u"JQClass"},
};

// The names of item types, sorted without regard to case.
class CAliasMaps {
public:
    CAliasMaps()
    {
        std::copy(std::begin(s_TypeAliasMap), std::end(s_TypeAliasMap), m_types.begin());
        std::sort(m_types.begin(), m_types.end(), [](auto& a, auto& b) { return CompareNoCase(a.name, b.name) < 0; });
    }
    const _GUID* Find(const char16_t* name) const
    {
        // The search must compare in the same way as the sort, without regard to case; otherwise
        // it could miss names that are in the table.
        auto found = std::lower_bound(m_types.begin(), m_types.end(), name,
                                      [](const TypeAlias& type, const char16_t* text) { return CompareNoCase(type.name, text) < 0; });
        // lower_bound returns the first name that isn't less than the text, which may be a
        // different name or the end.
        return found != m_types.end() && CompareNoCase(found->name, name) == 0 ? found->guid : nullptr;
    }

private:
    std::array<TypeAlias, std::size(s_TypeAliasMap)> m_types;
};

const CAliasMaps& GAliases()
{
    // Built at the first call, and shared by all later ones.
    static const CAliasMaps aliases;
    return aliases;
}

// Reads a GUID only if it is in braces, because an ordinary name may also have 38 characters.
_GUID ReadBracedGUID(const char16_t* name)
{
    _GUID guid;
    return name[0] == u'{' && ReadGUID(name, &guid) ? guid : gNullJQGuid;
}

}  // namespace

void TypeNameToGUID(OrNull<const char16_t*> name, _GUID* guid)
{
    name = fq::hyx::EmptyIfNull(name);
    const _GUID* found = GAliases().Find(name);
    // For example, "user-defined class" isn't in the table, but matches an older name whose
    // current name is "JQClass", so the result is ProjectUDClassLibItemID.
    for (const OlderName& older : kOlderNames)
        if (!found && CompareNoCase(older.name, name) == 0)
            found = GAliases().Find(older.current);
    *guid = found ? *found : ReadBracedGUID(name);
}
