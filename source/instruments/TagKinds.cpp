// The lists of each type of tag. Types without a list of instruments have menus with the fixed items only, because nothing on this target
// finds names for them.
#include "instruments/SessionTagLists.h"

namespace {

// The base of the lists below: it gives their menus the same fixed first items.
class DriverTagList : public TagList {
public:
    using TagList::TagList;

protected:
    std::span<const int32_t> BeginItems() const override
    {
        // Static, because the returned span only points at the items.
        static constexpr int32_t kItems[] = {2, -1};
        return kItems;
    }
};

class SAMPRATagList : public DriverTagList {
public:
    using DriverTagList::DriverTagList;

    int32_t GetGlyph(const TagRec& record, int32_t tagType) const override
    {
        // Only unavailable records get a glyph other than 0: 1082 for tasks and channels, 2 for
        // the other types.
        if (record.flags & kTagAvailable)
            return 0;
        return tagType == kSampraTaskTag || tagType == kSampraChannelTag ? 1082 : 2;
    }
};

class SAMPRAPhysChanTagList : public SAMPRATagList {
public:
    using SAMPRATagList::SAMPRATagList;

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const override
    {
        constexpr uint32_t kKinds = 0x001FF000, kDirections = 0xFFE00000;
        // The record and the request must share a bit in each mask, that is, one of bits 12 to 20
        // and one of bits 21 to 31. Sharing 0x00201000 is enough; sharing 0x00001000 alone is not.
        // Classes aren't compared.
        const uint32_t shared = record.flags & info.displayFilter;
        return record.flags & kTagFitsAlways || (FitsDevice(record, info) && (includeAll || record.flags & kTagAvailable) &&
                                                 shared & kKinds && shared & kDirections);
    }
};

class SAMPRASwitchTagList : public SAMPRATagList {
public:
    using SAMPRATagList::SAMPRATagList;

protected:
    bool FitsDevice(const TagRec& record, const CompatibilityTagInfo& info) const override
    {
        if (TagList::FitsDevice(record, info))
            return true;
        const std::string devices = GetTagString(record.device), wanted = GetTagString(info.device);
        // A record may belong to several devices, separated by commas. The added commas make whole
        // names match: Dev1 isn't found in ",Dev10,Dev2,", but Dev2 is. A request that itself has
        // a comma is left to the exact comparison above.
        return wanted.find(',') == wanted.npos && ("," + devices + ",").find("," + wanted + ",") != devices.npos;
    }
};

class OldDaqTagList : public DriverTagList {
public:
    using DriverTagList::DriverTagList;

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const override
    {
        // Unlike the base class, ignores the subclass and the categories.
        return !(info.displayFilter & kFilterTypeClass && record.typeClass != info.typeClass) && FitsDevice(record, info) &&
               (includeAll || record.flags & kTagAvailable);
    }
};

class PWTagList : public DriverTagList {
public:
    using DriverTagList::DriverTagList;

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool) const override
    {
        // Ignores includeAll, so unavailable names are listed too.
        return FitsClasses(record, info) && FitsDevice(record, info);
    }
};

class MotionTagList : public DriverTagList {
public:
    using DriverTagList::DriverTagList;
    // As a result, UpdateForRemote reports the list as new at each request, and marks all peers
    // stale.
    int32_t Master_Update(const CompatibilityTagInfo&) override { return 1; }  // always 1, because changes can't be detected

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool) const override
    {
        return !(info.displayFilter & kFilterTypeClass) || record.typeClass == info.typeClass;
    }
};

// Wraps a constructor in a plain function, since a constructor has no address to put in kKinds.
template <class List> std::unique_ptr<TagList> Make(const CompatibilityTagInfo& info, ConstPStr ownerName)
{
    return std::make_unique<List>(info, ownerName);
}

}  // namespace

std::unique_ptr<TagList> NewTagList(const CompatibilityTagInfo& info, ConstPStr ownerNameOrNone)
{
    // One class may serve several types; GetGlyph then tells them apart by the tag type. A type
    // that isn't here gets null, which GetList passes on without storing a list.
    static constexpr struct {
        TagType tagType;
        std::unique_ptr<TagList> (*make)(const CompatibilityTagInfo&, ConstPStr);
    } kKinds[] = {
        {kOldDaqTag, Make<OldDaqTagList>},
        {kIVITag, Make<IVITagList>},
        {kVISATag, Make<VISATagList>},
        {kPlotwellTag, Make<PWTagList>},
        {kMotionTag, Make<MotionTagList>},
        {kSampraTaskTag, Make<SAMPRATagList>},
        {kSampraChannelTag, Make<SAMPRATagList>},
        {kSampraScaleTag, Make<SAMPRATagList>},
        {kSampraDeviceTag, Make<SAMPRATagList>},
        {kTerminalTag, Make<SAMPRATagList>},
        {kSampraPhysChanTag, Make<SAMPRAPhysChanTagList>},
        {kSampraTriggerTag, Make<SAMPRATagList>},
        {kSampraSwitchTag, Make<SAMPRASwitchTagList>},
        {kVISAOpenSessionsTag, Make<SessionTagList>},
        {kIVIOpenSessionsTag, Make<SessionTagList>},
    };
    for (const auto& kind : kKinds)
        if (kind.tagType == info.tagType)
            return kind.make(info, ownerNameOrNone);
    return nullptr;
}
