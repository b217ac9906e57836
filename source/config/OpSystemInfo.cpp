/*
 * Gives operating systems their display names and describes this machine as VxWorks through one
 * shared object.
 */
#include "config/OpSystemInfo.h"
#include "platform/Host.h"
#include <iterator>

const char* GetOSCodeName(JQAppOSTarget os)
{
    // Must keep the order of JQAppOSTarget.
    static constexpr const char* kNames[] = {
        "invalid OS target", "Mac OS", "Windows 3.1", "Windows 95/NT", "Solaris 1", "Solaris 2", "HP-UX", "PowerMAX",
        "Linux", "Irix", "Rhapsody", "BeOS", "AIX", "OSF1", "VxWorks", "PharLap", "Carbon", "RTX", "Windows x64",
        "Linux x64"};
    // The cast makes a negative number huge, so one comparison rejects both ends.
    return size_t(os) < std::size(kNames) ? kNames[os] : "<unknown value>";
}

const OpSystemInfo* GetDefOpSystemInfo()
{
    static const NamedOpSystemInfo info(kOSVxWorks, GetOSCodeName(kOSVxWorks), getOSVersionString());
    return &info;
}
