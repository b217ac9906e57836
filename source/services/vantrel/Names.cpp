/*
 * Turns the names that programs pass, as a string or an array of strings, into the object paths by
 * which the module finds groups and channels, and turns such paths back into names. The module
 * builds and splits the paths itself; the code here supplies defaults and copies the texts. The
 * default text, gUntitledName, is shared by these functions, and names made before
 * ReadVantrelUntitledName has run use the built-in word.
 */
#include "services/vantrel/Names.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "core/memory/MemoryManager.h"
#include "core/MGAppInterface.h"
#include "files/resources/ResourceManager.h"
#include "services/vantrel/ArrayData.h"
#include "services/vantrel/VantrelLibrary.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/containers/StridedData.h"
#include <cstring>

static std::string gUntitledName = "Untitled";

void ReadVantrelUntitledName()
{
    constexpr int32_t kUnitNames = 301, kUntitled = 2;
    std::string name;
    // The built-in text stays if there is no application, the resource can't be read or its text
    // is empty. So a default name is never empty.
    if (gMGApp && !RGetIndStringToStdString(gMGApp->GetJQRsrcFileRefNum(), &name, kUnitNames, kUntitled) && !name.empty())
        gUntitledName = name;
}

std::string MakeVantrelDefaultName(uint32_t index) { return index ? gUntitledName + " " + std::to_string(index) : gUntitledName; }

std::string VantrelName(OrNull<LStrHandle> name) { return name && !DSCheckHandle(name) ? StdStringFromLStr(name) : std::string(); }

// -- Lists of names

static bool IsNameList(const TDR& type)
{
    const TDRArrayBase list(type);
    // The test for an array comes first, as only an array has dimensions and an element type to
    // ask for.
    return (type.IsArrayOnly() || type.IsSubArrayOnly()) && list.GetNumDims() == 1 && list.GetEltTD().IsStringOnly();
}

// Steps by the array's own stride rather than the size of a handle, since the elements of a
// subarray may lie apart. The caller must check the index.
static LStrHandle NameIn(const StridedData& list, uint32_t index) { return *reinterpret_cast<const LStrHandle*>(list.data + index * list.dims[0].stride); }

std::string ChnNameFromArray(OrNull<const void*> names, const TDR& namesTypeOrNone, uint32_t index)
{
    // Decided before the type is looked at, so without names the type may be missing too.
    if (!names)
        return MakeVantrelDefaultName(index);
    if (!namesTypeOrNone.IsStringOnly() && !IsNameList(namesTypeOrNone)) {
        DBG_REPORT(kDWarn, "Invalid data type in ChnNameFromArray (vntFileIO)");
        throw vntException(kArgErr);
    }
    std::string text;
    if (namesTypeOrNone.IsStringOnly()) {
        // A single string names only the first channel. With "A", index 0 gives "A" and index 1
        // falls through to "Untitled 1".
        if (index == 0)
            text = VantrelName(*static_cast<const LStrHandle*>(names));
    } else if (const StridedData list(*TDRArrayBase(namesTypeOrNone).Imp(), names); index < uint32_t(list.CountFrom(0))) {
        text = VantrelName(NameIn(list, index));
    }
    // An array may be too short or have gaps: with "A" and "", index 0 gives "A", index 1
    // "Untitled 1" and index 2 "Untitled 2".
    return text.empty() ? MakeVantrelDefaultName(index) : text;
}

// Unlike ChnNameFromArray, this keeps empty names as they are, so that positions still match the
// program's array, and returns an empty list for other types instead of throwing.
std::vector<std::string> ListVantrelNames(OrNull<const void*> names, const TDR& namesTypeOrNone)
{
    std::vector<std::string> list;
    if (names && namesTypeOrNone.IsStringOnly()) {
        list.push_back(VantrelName(*static_cast<const LStrHandle*>(names)));
    } else if (names && IsNameList(namesTypeOrNone)) {
        const StridedData texts(*TDRArrayBase(namesTypeOrNone).Imp(), names);
        for (int32_t i = 0; i < texts.CountFrom(0); i++)
            list.push_back(VantrelName(NameIn(texts, i)));
    }
    return list;
}

// -- Paths

std::string MakeVantrelObjPath(const std::string& groupOrNone, const std::string& channelOrNone)
{
    // The module isn't told the size of this buffer, so the formula must cover the longest path it
    // can write. The names "ab" and "c" get 3 * 2 + 7 = 13 bytes.
    std::string path((groupOrNone.size() + channelOrNone.size()) * 2 + 7, '\0');
    const auto textOf = [](const std::string& name) { return name.empty() ? nullptr : name.data(); };
    gVantrel.VntCreateObjPathEx(path.data(), textOf(groupOrNone), int32_t(groupOrNone.size()), textOf(channelOrNone), int32_t(channelOrNone.size()));
    // Cuts off the unused zeros, which would otherwise count as part of the string.
    path.resize(std::strlen(path.c_str()));
    return path;
}

std::string MakeVantrelObjPathWithDefaults(const std::string& groupOrDefault, const std::string& channelOrDefault)
{
    return MakeVantrelObjPath(groupOrDefault.empty() ? gUntitledName : groupOrDefault, channelOrDefault.empty() ? gUntitledName : channelOrDefault);
}

std::string MakeVantrelChannelObjPath(const std::string& groupOrDefault, OrNull<const void*> names, uint32_t index, const TDR& namesTypeOrNone)
{
    return MakeVantrelObjPathWithDefaults(groupOrDefault, ChnNameFromArray(names, namesTypeOrNone, index));
}

int32_t EnsureVantrelObject(const std::string& objectPath, VntObjectKind kind, VntFile file)
{
    int32_t object = -1;
    gVantrel.VntObjCreateOrGetExA(objectPath.c_str(), kind, file, &object);
    return object;
}

int32_t EnsureVantrelGroup(const std::string& groupOrDefault, VntFile file)
{
    // The channel stays empty here. MakeVantrelObjPathWithDefaults would give it a default name
    // and so return the path of a channel.
    return EnsureVantrelObject(MakeVantrelObjPath(groupOrDefault.empty() ? gUntitledName : groupOrDefault, ""), kVntGroup, file);
}

// -- Names that the module gives

static std::string TextOf(const VntText& text) { return text.Get() ? text.Get() : ""; }

std::string GroupOfVantrelPath(const char* objectPath)
{
    // If the module gives no text, the result is an empty string. ListAll relies on this to
    // recognize the file itself.
    VntText name;
    gVantrel.VntGroupNameFromObjPathA(name.Slot(), objectPath);
    return TextOf(name);
}

std::string ChannelOfVantrelPath(const char* objectPath)
{
    VntText name;
    gVantrel.VntChannelNameFromObjPathA(name.Slot(), objectPath);
    return TextOf(name);
}

static std::string PathOf(int32_t file, int32_t object)
{
    VntText path;
    gVantrel.VntFileBufGetObjPathA(path.Slot(), file, object);
    return TextOf(path);
}

// The string from PathOf lives until the whole expression is done, so the pointer stays valid
// during the call.
std::string VantrelGroupName(VntFile file, VntObject object) { return GroupOfVantrelPath(PathOf(file, object).c_str()); }
std::string VantrelChannelName(VntFile file, VntObject object) { return ChannelOfVantrelPath(PathOf(file, object).c_str()); }

void StoreVantrelText(const std::string& text, LStrHandle* to) { OrThrow(SetLStrHandleText(to, text.data(), int32_t(text.size()))); }

void GetVantrelChannelNames(OrNull<LStrHandle*> group, OrNull<void*> names, const TDR& namesTypeOrNone, VntFile file)
{
    const std::vector<int32_t> channels = ListVantrelChannels(file);
    if (channels.empty())
        return;
    // Only the first channel's group is returned, even if the channels listed below belong to
    // several groups.
    if (group)
        StoreVantrelText(VantrelGroupName(file, channels.front()), group);
    if (names && namesTypeOrNone.IsStringOnly()) {
        StoreVantrelText(VantrelChannelName(file, channels.front()), static_cast<LStrHandle*>(names));
    } else if (names && namesTypeOrNone.IsArrayOnly() && IsNameList(namesTypeOrNone)) {
        // IsNameList also accepts subarrays, so the condition asks for a real array as well,
        // because the output gets resized here.
        auto* const texts = ResizeVantrelOutput<LStrHandle>(names, TDRArray(namesTypeOrNone), channels.size());
        for (size_t i = 0; i < channels.size(); i++)
            StoreVantrelText(VantrelChannelName(file, channels[i]), &texts[i]);
    }
}
