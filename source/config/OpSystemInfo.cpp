#include "config/OpSystemInfo.h"
#include "platform/Host.h"
#include <iterator>

const char* GetOSCodeName(JQAppOSTarget os)
{
    static constexpr const char* kNames[] = {
        "invalid OS target", "Mac OS", "Windows 3.1", "Windows 95/NT", "Solaris 1", "Solaris 2", "HP-UX", "PowerMAX",
        "Linux", "Irix", "Rhapsody", "BeOS", "AIX", "OSF1", "VxWorks", "PharLap", "Carbon", "RTX", "Windows x64",
        "Linux x64"};
    return size_t(os) < std::size(kNames) ? kNames[os] : "<unknown value>";
}

namespace {

// The target tells its name and its version's text, nothing more.
class DefOpSystemInfo : public OpSystemInfo {
public:
    JQAppOSTarget OS() const override { return kOSVxWorks; }
    const std::string& Name() const override { return m_name; }
    const std::string& DetailedName() const override { return m_empty; }
    const std::string& VersionStr() const override { return m_version; }
    const std::string& BuildNumberStr() const override { return m_empty; }
    uint32_t Major() const override { return 0; }
    uint32_t Minor() const override { return 0; }
    uint32_t Bugfix() const override { return 0; }
    uint16_t ServicePackMajor() const override { return 0; }
    uint16_t ServicePackMinor() const override { return 0; }
    OpSystemFeatureFlags Features() const override { return OpSystemFeatureFlags::kNone; }

private:
    const std::string m_name = GetOSCodeName(kOSVxWorks);
    const std::string m_version = getOSVersionString();
    const std::string m_empty;
};

}  // namespace

const OpSystemInfo* GetDefOpSystemInfo()
{
    static const DefOpSystemInfo info;
    return &info;
}
