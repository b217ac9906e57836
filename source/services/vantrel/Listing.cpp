/*
 * Gives programs the names in an open file. The call runs its work through CallVantrelFile and
 * takes one of two routes: ListAll walks the file's own list of objects, while ListGroup sets a
 * filter on the file's buffer, reads the matching objects and asks for their names. Both collect
 * plain strings first and resize the program's arrays once the number of names is known.
 */
#include "services/vantrel/Listing.h"
#include "core/memory/MemoryManager.h"
#include "services/vantrel/ArrayData.h"
#include "services/vantrel/CallFrame.h"
#include "services/vantrel/Names.h"
#include "types/catalogue/BuiltInTDs.h"
#include <set>

using Texts = std::vector<std::string>;

// Writes to consecutive handles from `to` on, so the caller must have sized the array for all
// texts.
static void StoreTexts(const Texts& texts, LStrHandle* to)
{
    for (const std::string& text : texts)
        StoreVantrelText(text, to++);
}

static void StoreList(const Texts& texts, void* array)
{
    StoreTexts(texts, ResizeVantrelOutput<LStrHandle>(array, TDRArray(GetStr1DTD()), texts.size()));
}

static void ListAll(OrNull<void*> groups, OrNull<void*> contents, int32_t file)
{
    int32_t count = 0;
    gVantrel.VntFileGetObjCnt(&count, file);
    Texts groupNames, groupOfEach, channelOfEach;
    std::set<std::string> known;
    for (int32_t i = 0; i < count; i++) {
        VntText path;
        gVantrel.VntFileGetObjPathA(path.Slot(), file, i);
        const std::string group = GroupOfVantrelPath(path.Get());
        if (group.empty())
            continue;  // skips the file itself
        groupOfEach.push_back(group);
        channelOfEach.push_back(ChannelOfVantrelPath(path.Get()));
        // A group turns up again with each of its channels. The set lets its name into groupNames
        // only the first time, in the order of the module's list.
        if (known.insert(group).second)
            groupNames.push_back(group);
    }
    if (contents) {
        auto* const first = static_cast<LStrHandle*>(ResizeVantrelOutput2D(contents, TDRArray(GetStr2DTD()), 2, groupOfEach.size()));
        // The table lies in memory row by row: with 3 objects, elements 0 to 2 take the groups and
        // 3 to 5 the channels.
        StoreTexts(groupOfEach, first);
        StoreTexts(channelOfEach, first + groupOfEach.size());
    }
    if (groups)
        StoreList(groupNames, groups);
}

static void ListGroup(const std::string& group, void* contents, int32_t file)
{
    uint32_t flags = 0;
    gVantrel.VntFileBufIteratorSet(0, nullptr, file);
    // Cleared before the new filter is added, so that the result doesn't depend on filters set
    // earlier.
    gVantrel.VntFileBufFilterClear(file);
    gVantrel.VntFileBufFilterAddA(group.c_str(), kVntChannelsOfGroup, file);
    gVantrel.VntFileBufRead(kVntReadObjects, &flags, file);
    Texts channels;
    for (const int32_t object : ListVantrelObjects(file))
        channels.push_back(VantrelChannelName(file, object));
    StoreList(channels, contents);
}

MgErr VNTFileListContents(uint32_t refnum, OrNull<LStrHandle> group, OrNull<void*> groups, OrNull<void*> contents)
{
    return CallVantrelFile(refnum, FileBuffer::kEndsReading, [=](int32_t file) {
        // This comparison must come first: kVntAllGroups is the marker value -1, not a handle that
        // DSCheckHandle or VantrelName could look into. A null or invalid group ends in the last
        // branch and gives an empty list.
        if (group == kVntAllGroups)
            ListAll(groups, contents, file);
        else if (contents && group && !DSCheckHandle(group))
            ListGroup(VantrelName(group), contents, file);
        else if (contents)
            StoreList({}, contents);
    });
}
