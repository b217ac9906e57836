/*
 * Keeps the shared table of tag texts, the mutex that guards it, and the small sets in which a
 * list remembers requests and peers. InternTagString turns a text into its index in the table, and
 * GetTagString turns the index back. Texts are only appended, so an index stays valid until
 * DisposeTagStrings. The sets don't lock anything themselves.
 */
#include "instruments/TagRequests.h"
#include "core/JQExcept.h"
#include "text/strings/CString.h"
#include "text/strings/StringUtils.h"
#include <algorithm>
#include <atomic>

static constinit std::atomic<ThMutex> gTagRights = nullptr;
static std::vector<std::string> gTagStringTable;

ThMutex TagRights()
{
    if (ThMutex rights = gTagRights)
        return rights;
    ThMutex made = nullptr, first = nullptr;
    OrThrow(ThMutexCreate(&made, "gTagRights"));
    // Two threads may both get here with a new mutex. The exchange lets one win; for the other it
    // fails and stores the winner's mutex in `first`, so the loser destroys its own and both use
    // the same one.
    if (gTagRights.compare_exchange_strong(first, made))
        return made;
    ThMutexDestroy(made);
    return first;
}

int32_t InternTagString(std::string_view textOrNone)
{
    // Without a zero character find returns npos, and the minimum is 255.
    textOrNone = textOrNone.substr(0, std::min(textOrNone.find('\0'), size_t(255)));
    if (textOrNone.empty())
        return kNoTagString;
    int32_t index = kNoTagString;
    (void)CodeOf([&] {
        const std::string wanted(textOrNone);
        ThMutexHolder held(TagRights());
        const auto found = std::find_if(gTagStringTable.begin(), gTagStringTable.end(),
                                        [&](const std::string& one) { return StrCaseCmp(one.c_str(), wanted.c_str()) == 0; });
        const int32_t at = int32_t(found - gTagStringTable.begin());
        if (found == gTagStringTable.end())
            gTagStringTable.push_back(wanted);
        // Set only after the append has succeeded, so a throw leaves kNoTagString.
        index = at;
    });
    return index;
}

std::string GetTagString(int32_t indexOrNone)
{
    ThMutexHolder held(TagRights());
    return indexOrNone >= 0 && size_t(indexOrNone) < gTagStringTable.size() ? gTagStringTable[indexOrNone] : std::string();
}

void DisposeTagStrings()
{
    // Call it when no thread uses tags: the mutex is destroyed and all earlier indices lose their
    // meaning.
    gTagStringTable = {};
    ThMutexDestroy(gTagRights.exchange(nullptr));
}

bool TagInfoSet::Contains(const CompatibilityTagInfo& info) const
{
    return std::find(m_infos.begin(), m_infos.end(), info) != m_infos.end();
}

bool TagInfoSet::AddIfAbsent(const CompatibilityTagInfo& info)
{
    if (Contains(info))
        return false;
    (void)CodeOf([&] { m_infos.push_back(info); });
    return true;
}

bool TagPeerList::NoteCurrent(ConstPStr address, int32_t port)
{
    const Peer peer{StdStringFromPStr(address), port};
    if (std::find(m_current.begin(), m_current.end(), peer) != m_current.end())
        return false;
    (void)CodeOf([&] { m_current.push_back(peer); });
    return true;
}

void TagPeerList::MarkStale(ConstPStr address, int32_t portOrNone) { std::erase(m_current, Peer{StdStringFromPStr(address), portOrNone}); }
