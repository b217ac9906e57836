#include "services/queues/ProbeText.h"
#include "core/JQExcept.h"
#include "files/resources/ResourceManager.h"
#include "services/queues/MechCalls.h"
#include "services/queues/QueuesAndNotifiersService.h"
#include "text/strings/StringUtils.h"
#include "types/core/TDHooks.h"
#include <cstdio>

enum ProbeTextNumber : int32_t { kNoName = 13000, kNoRefnum, kInvalidRefnum, kRefnumOfOthers, kElementCount, kWaiterCount };

static std::string TextOf(ProbeTextNumber number)
{
    uint8_t text[256] = {};
    (void)RGetStringToPStr(gRsrcFiles[0], number, text);  // the text is empty after an error
    return {reinterpret_cast<const char*>(text + 1), text[0]};
}

// Tells how many elements a queue holds, or how many clumps wait for a notifier.
static std::string CountText(const TDR& type, const MechStatus& status)
{
    constexpr std::string_view kNumber = "%d";
    std::string text = TextOf(type.IsQueueRef() ? kElementCount : kWaiterCount);
    if (const size_t at = text.find(kNumber); at != std::string::npos)
        text.replace(at, kNumber.size(), std::to_string(type.IsQueueRef() ? status.count : status.pendingRemove));
    return text;
}

static MgErr StatusOf(const TDR& type, OrNull<const JQContext*> context, uint32_t refnum, std::string* name, OrNull<MechStatus*> status)
{
    MechFactory* const factory = type.IsQueueRef() ? static_cast<MechFactory*>(g_QMF) : type.IsNotifierRef() ? g_NMF : nullptr;
    LStrHandle text = nullptr;
    const MgErr err = WithFactory(factory, refnum, [&](MechFactory& units) {
        return units.GetStatusOfMech(const_cast<JQContext*>(context), refnum, &text, status, GNullTD(), nullptr);
    });
    return err ? err : ConvertLStrToStdString(text, name, true);
}

static std::string Describe(const TDR& type, OrNull<const JQContext*> context, uint32_t refnum, bool withCount)
{
    if (!refnum)
        return TextOf(kNoRefnum);
    std::string text, count;
    MechStatus status;
    switch (StatusOf(type, context, refnum, &text, &status)) {
    case kNoErr:
        if (withCount)
            count = CountText(type, status);
        break;
    case kQueueContextErr:
    case kNotifierContextErr: text = TextOf(kRefnumOfOthers); break;
    default: text = TextOf(kInvalidRefnum);
    }
    char number[16];
    std::snprintf(number, sizeof number, " - 0x%x", unsigned(refnum));
    return (text.empty() ? TextOf(kNoName) : text) + count + number;
}

MgErr CopyDSMechToStringForProbe(const TDR& type, OrNull<const JQContext*> context, const void* value, void* string)
{
    if (!value || !string)
        return kArgErr;
    return CodeOf([&] { return ConvertStdStringToLStr(Describe(type, context, *static_cast<const uint32_t*>(value), false), static_cast<LStrHandle*>(string)); });
}

namespace {

class MechNode final : public TDP::BaseScalarNode {
public:
    MechNode(const TDR& type, const void* refnum)
        : BaseScalarNode(type), m_refnum(*static_cast<const uint32_t*>(refnum)), m_context(gCopyDataConvertSourceContextForProbe)
    {
    }

private:
    void PopulateCachedStringCore(std::string* text) const override { *text = Describe(Type(), m_context, m_refnum, true); }

    const uint32_t m_refnum;
    const JQContext* const m_context;
};

}  // namespace

std::unique_ptr<TDP::Node> MakeMechNode(const TDR& type, const void* value, const TDP::TDPrint*) { return std::make_unique<MechNode>(type, value); }
