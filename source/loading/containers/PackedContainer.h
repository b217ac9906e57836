#pragma once
#include "core/memory/AutoDeletor.h"
#include "loading/containers/ZipContainer.h"
#include "text/strings/StringUtils.h"
#include "types/core/variants/JQDataOptions.h"
#include <map>
#include <optional>

// The file of a packed library: a resource file with a zip of the members. An entry's comment is the rest of the member's
// whole name if other programs may use it.
class PackedContainer final : public ZipContainer {
public:
    explicit PackedContainer(const PathRef& file);
    ~PackedContainer() override;

    MgErr GetInfo(const PathRef& inside, CFInfoRec* info) override;
    PathRef PathOfItem(const std::string& qualifiedName) const override;  // of just that name, else of one that differs by its case
    bool Exports(const std::string& qualifiedName) const;                 // just that name; only the library's own matches in any case
    const std::vector<ZipEntry>& Entries() const { return m_zip.Entries(); }
    int32_t Refnum() const { return m_file; }
    std::shared_ptr<const RenamedLibrary> Renamed();  // null: it is called as it was when it was built. Throws what reading a member met

private:
    struct Close { void operator()(int32_t refnum) const; };
    struct Less { bool operator()(const std::string& a, const std::string& b) const { return StdStringCompareNoCase(a, b) < 0; } };

    using Items = std::multimap<std::string, std::string, Less>;  // names behind the library's own, and those of their entries
    const Items::value_type* FindItem(const std::string& qualifiedName) const;
    std::string NameInMembers();

    AutoDeletor<int32_t, Close> m_file;
    Items m_items;
    std::optional<std::shared_ptr<const RenamedLibrary>> m_renamed;  // once somebody has asked
};
