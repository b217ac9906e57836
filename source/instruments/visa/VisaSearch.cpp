#include "instruments/visa/VisaSearch.h"
#include "core/JQExcept.h"
#include "instruments/visa/VisaLibrary.h"
#include "text/strings/StringUtils.h"
#include <utility>

using Names = std::vector<std::string>;
struct FoundName {
    char text[257] = {};  // one byte longer than the library may write, so the text always ends
};

// Finds all instruments. If the search fails on the way, the names found so far count.
static int32_t FindAll(const std::string& expression, Names* names)
{
    uint32_t list = 0, count = 0;
    FoundName name;
    int32_t status = CallVisa(&VisaCalls::viFindRsrc, gDefaultRMSesn.load(), expression.c_str(), &list, &count, name.text);
    const MgErr err = CodeOf([&] {
        for (uint32_t i = 0; !status && i < count; i++) {
            names->push_back(name.text);
            if (i + 1 < count)
                status = CallVisa(&VisaCalls::viFindNext, list, name.text);
        }
    });
    if (list)
        (void)CloseVisaObject(list);
    return err ? err : status;
}

// Searches in one mode. The mode is set for the whole resource manager, so searches in other modes wait.
static int32_t FindInMode(const std::string& expression, uint32_t mode, Names* names)
{
    const VisaCallScope scope(kVisaServesAll);  // keeps the lock from being deleted
    if (!scope.IsLetIn())
        return kVisaNoLibrary;
    const ThMutexHolder hold(gFindRsrcRights);
    uint32_t modeBefore = 0;
    const bool restores = !CallVisa(&VisaCalls::viGetAttribute, gDefaultRMSesn.load(), uint32_t(kVisaFindMode), static_cast<void*>(&modeBefore));
    const auto setMode = [](uint32_t value) { (void)CallVisa(&VisaCalls::viSetAttribute, gDefaultRMSesn.load(), uint32_t(kVisaFindMode), value); };
    setMode(mode);
    const int32_t status = FindAll(expression, names);
    if (restores)
        setMode(modeBefore);
    return status;
}

static MgErr Fill(LStrArrayHandle* list, const Names& names)
{
    MgErr err = LStrArrayResize(list, int32_t(names.size()));
    for (size_t i = 0; !err && i < names.size(); i++)
        err = ConvertStdStringToLStr(names[i], &(**list)->elements[i]);
    return err;
}

int32_t VisaFindRsrc(OrNull<LStrHandle> expression, OrNull<LStrArrayHandle*> list, OrNull<uint32_t*> count, uint32_t findMode)
{
    if (!list && !count)
        return kNoErr;
    if (const int32_t status = VisaNeedRM())
        return status;
    Names names;
    const int32_t status = FindInMode(LHStrLen(expression) > 0 ? StdStringFromLStr(expression) : "?*", findMode, &names);
    if (count)
        *count = uint32_t(names.size());
    const MgErr err = list ? Fill(list, names) : kNoErr;
    return status ? status : err;
}

// -- For the lists of names

static struct : ITagResources {
    int32_t OpenTagSession(uint32_t* managerSession) override
    {
        const int32_t status = VisaInitTagRM();
        *managerSession = gVISATagRMSesn;
        const bool canSearch = gVisaLib.viFindRsrc && gVisaLib.viFindNext && gVisaLib.viClose && gVisaLib.viSetAttribute && gVisaLib.viGetAttribute;
        return gDefaultRMSesn && !canSearch ? -2 : status;
    }
    int32_t GetAttribute(uint32_t session, uint32_t attribute, void* value) override
    {
        const int32_t status = CallVisa(&VisaCalls::viGetAttribute, session, attribute, value);
        if (status >= 0 || attribute != kVisaNeedsSearch)
            return status;
        *static_cast<uint16_t*>(value) = 0;  // a library that can't answer is taken to have no news
        return kNoErr;
    }
    int32_t SetAttribute(uint32_t session, uint32_t attribute, uint32_t value) override
    {
        return CallVisa(&VisaCalls::viSetAttribute, session, attribute, value);
    }
    int32_t FindRsrc(uint32_t managerSession, const char* expression, uint32_t* foundSession, uint32_t* count, char* name) override
    {
        return CallVisa(&VisaCalls::viFindRsrc, managerSession, expression, foundSession, count, name);
    }
    int32_t FindNext(uint32_t foundSession, char* name) override { return CallVisa(&VisaCalls::viFindNext, foundSession, name); }
    int32_t Close(uint32_t foundSession) override { return CloseVisaObject(foundSession); }
} gVisaTagResources;

ITagResources* GetVisaTagResources() { return &gVisaTagResources; }
