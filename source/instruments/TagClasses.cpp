#include "instruments/TagClasses.h"
#include "core/DebugStream.h"
#include "core/memory/AutoDeletor.h"
#include "types/core/variants/JqVariantInterface.h"
#include "types/kinds/refnums/TDTag.h"

constexpr int32_t kGenericTag = 5;

static constexpr struct {
    int32_t tagType;
    const char* name;  // a Pascal string
} kClasses[] = {
    {kVISATag, "\4VISA"},
    {kIVITag, "\3IVI"},
    {kOldDaqTag, "\6OldDAQ"},
    {kSampraTaskTag, "\12SampraTask"},
    {kSampraChannelTag, "\15SampraChannel"},
    {kSampraScaleTag, "\13SampraScale"},
    {kSampraDeviceTag, "\14SampraDevice"},
    {kTerminalTag, "\12kvTerminal"},
    {kSampraPhysChanTag, "\16SampraPhysChan"},
    {kSampraTriggerTag, "\15SampraTrigger"},
    {kSampraSwitchTag, "\14SampraSwitch"},
    {17, "\14SampraSignal"},
    {kPlotwellTag, "\10Plotwell"},
    {kMotionTag, "\6Motion"},
    {19, "\7CANTask"},
    {20, "\14CANInterface"},
    {21, "\12CANChannel"},
    {kVISAOpenSessionsTag, "\20VISAOpenSessions"},
    {kIVIOpenSessionsTag, "\17IVIOpenSessions"},
};

static ConstPStr PStrOf(const char* name) { return reinterpret_cast<ConstPStr>(name); }

ConstPStr GetTagClass(int32_t tagType, const TDR& typeOrNone)
{
    if (tagType == kGenericTag)
        return TDRUserDefinedTag(typeOrNone).GetTagClass();
    if (tagType == 1)
        return PStrOf("\3HYX");
    for (const auto& known : kClasses)
        if (known.tagType == tagType)
            return PStrOf(known.name);
    DBG_REPORT(kDWarn, "GetTagClass: Tag type (" << tagType << ") not supported");
    return nullptr;
}

TagType GetTagType(OrNull<ConstPStr> tagClass)
{
    if (!tagClass)
        return TagType(0);
    for (const auto& known : kClasses)
        if (PStrCmp(PStrOf(known.name), tagClass) == 0)
            return TagType(known.tagType);
    if (PStrCmp(PStrOf("\14GenericClass"), tagClass))
        DBG_REPORT(kDPrintf, "GetTagType : tagClass '" << DbgFmtPStr(tagClass) << "' assigned tagType of kGenClassTagType");
    return TagType(kGenericTag);
}

int32_t IsVISATagClass(OrNull<ConstPStr> tagClass)
{
    return tagClass && (!PStrCmp(tagClass, PStrOf("\4VISA")) || !PStrCmp(tagClass, PStrOf("\20VISAOpenSessions")));
}

// Reads a text attribute. Leaves *index unchanged if the tag has no such attribute.
static MgErr ReadText(JqVariant* tag, const char* name, int32_t* index)
{
    AutoDSHandle<LStrHandle> text;
    const MgErr err = JqVariantCStrGetStringAttr(&tag, name, text.Slot());
    if (!err && text)
        *index = InternTagString({reinterpret_cast<const char*>(LHStrBuf(text)), size_t(LHStrLen(text))});
    return err == kNoAttributeErr ? kNoErr : err;
}

MgErr BuildCompatibilityTagInfo(OrNull<const JqVariant*> tag, CompatibilityTagInfo* info, OrNull<ConstPStr> tagClass, int32_t flags)
{
    CompatibilityTagInfo read;
    if (tag) {
        JqVariant* variant = const_cast<JqVariant*>(tag);  // reading doesn't change an existing variant
        if (JqVariantCStrGetUI32Attr(&variant, "displayFilter", &read.displayFilter))
            read.displayFilter = 0;
        (void)ReadText(variant, "typeClass", &read.typeClass);  // an attribute that can't be read is ignored
        (void)ReadText(variant, "subTypeClass", &read.subTypeClass);
        if (const MgErr err = ReadText(variant, "device", &read.device))
            return err;
    }
    read.tagType = GetTagType(tagClass);
    read.forceRefresh = flags & 1;
    *info = read;
    return kNoErr;
}
