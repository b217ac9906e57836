#pragma once
#include "core/memory/AutoDeletor.h"
#include "loading/containers/ZipContainer.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JQDataOptions.h"
#include <map>
#include <optional>

// The file of a packed library: a resource file that holds its members in a zip. If other programs may use a member,
// the comment of its zip entry is the member's whole name without that of the library.
class PackedContainer final : public ZipContainer {
public:
    explicit PackedContainer(const PathRef& file);
    ~PackedContainer() override;

    MgErr GetInfo(const PathRef& inside, CFInfoRec* info) override;
    PathRef PathOfItem(const std::string& qualifiedName) const override;  // prefers the exact name to one that differs only in case
    bool Exports(const std::string& qualifiedName) const;  // the exact name, except that the library's own part may differ in case
    const std::vector<ZipEntry>& Entries() const { return m_zip.Entries(); }
    int32_t Refnum() const { return m_file; }
    // Returns null if the library has the name that it was built with. Throws the error from reading a member.
    std::shared_ptr<const RenamedLibrary> Renamed();

private:
    struct Close { void operator()(int32_t refnum) const; };
    struct Less { bool operator()(const std::string& a, const std::string& b) const { return StdStringCompareNoCase(a, b) < 0; } };

    using Items = std::multimap<std::string, std::string, Less>;  // the comments of the zip entries, with the entries' names
    const Items::value_type* FindItem(const std::string& qualifiedName) const;
    std::string NameInMembers();

    AutoDeletor<int32_t, Close> m_file;
    Items m_items;
    std::optional<std::shared_ptr<const RenamedLibrary>> m_renamed;  // empty until the first call of Renamed
};
