#include "classes/data/ClassPrintNode.h"
#include "classes/data/ClassLevels.h"
#include "classes/objects/OMUDClassMgr.h"
#include "core/Temporarily.h"
#include "types/core/TDHooks.h"
#include <utility>

using TDP::OutputStyle;

static constexpr char kContentsPrefix[] = "(", kContentsSuffix[] = ")", kClassNameSuffix[] = ":", kAbbreviationMark[] = "...", kContentsSeparator[] = " ";

UDClassTDPNode::UDClassTDPNode(const TDR& type, std::string className, std::vector<std::unique_ptr<TDP::Node>> levels)
    : m_type(type), m_className(std::move(className)), m_levels(std::move(levels))
{
    for (const auto& level : m_levels)
        level->SetObserver(this);
}

// Several levels in a row that aren't shown get a single abbreviation mark.
template <class Put> void UDClassTDPNode::Output(Put putTextOrNode) const
{
    if (!m_style)
        return;
    putTextOrNode(kContentsPrefix);
    putTextOrNode(m_className);
    if (!m_levels.empty())
        putTextOrNode(kClassNameSuffix);
    bool isMarked = false;
    for (const auto& level : m_levels) {
        const bool isShown = m_style == TDP::kOutputStyleFull && level->GetCurrentOutputStyle();
        if (isShown || !isMarked)
            putTextOrNode(kContentsSeparator);
        if (isShown)
            putTextOrNode(*level);
        else if (!isMarked)
            putTextOrNode(kAbbreviationMark);
        isMarked = !isShown;
    }
    putTextOrNode(kContentsSuffix);
}

void UDClassTDPNode::AppendSelfAndChildrenToString(std::string* text) const
{
    struct Append {
        void operator()(const std::string& piece) const { *text += piece; }
        void operator()(const TDP::Node& level) const { level.AppendSelfAndChildrenToString(text); }
        std::string* text;
    };
    Output(Append{text});
}

uint32_t UDClassTDPNode::Count() const
{
    struct Add {
        void operator()(const std::string& piece) const { *count += piece.size(); }
        void operator()(const TDP::Node& level) const { *count += level.GetCharacterCountOfSelfAndChildren(); }
        uint32_t* count;
    };
    uint32_t count = 0;
    Output(Add{&count});
    return count;
}

// A value without levels has no abbreviated form, so it goes directly to the full one.
OutputStyle UDClassTDPNode::PromoteOutputStyle()
{
    return SetOutputStyle(m_style == TDP::kOutputStyleNone && !m_levels.empty() ? TDP::kOutputStyleAbbreviated : TDP::kOutputStyleFull);
}

OutputStyle UDClassTDPNode::DemoteOutputStyle()
{
    return SetOutputStyle(m_style == TDP::kOutputStyleFull && !m_levels.empty() ? TDP::kOutputStyleAbbreviated : TDP::kOutputStyleNone);
}

OutputStyle UDClassTDPNode::SetOutputStyle(OutputStyle style)
{
    if (style != m_style)
        Observed([=, this] {
            m_style = style;
            m_count = Count();
        });
    return m_style;
}

void UDClassTDPNode::NotifyOfOutputChange(uint32_t, uint32_t, OutputStyle, OutputStyle)
{
    if (m_style == TDP::kOutputStyleFull)
        Observed([this] { m_count = Count(); });
}

// -- For values

namespace {

class PopulateUDClassTDPNode final : public OMClass::Visitor {
public:
    PopulateUDClassTDPNode(const UDClassInstPtr& value, const TDP::TDPrint* printer) : m_value(value), m_printer(printer) {}
    int32_t PreVisit(OMClass*) override { return true; }
    void PostVisit(OMClass* visited, Bool32) override
    {
        const auto* const cls = static_cast<const OMUDClass*>(visited);
        const ClassLevel level{cls};
        if (cls->IsPrivateDataHidden() || !level.HasData() || !m_value)
            return;
        const Temporarily context(&gCopyDataConvertSourceContextForProbe, cls->GetIdentity().GetContext());
        levels.push_back(m_printer->CreateNode(level.Type(), level.In(m_value.GetData())));
    }
    std::vector<std::unique_ptr<TDP::Node>> levels;

private:
    const UDClassInstPtr& m_value;
    const TDP::TDPrint* const m_printer;
};

}  // namespace

std::unique_ptr<TDP::Node> MakeUDClassNode(const TDR& type, const void* dataToKeep, const TDP::TDPrint* printer)
{
    const auto& value = *static_cast<const UDClassInstPtr*>(dataToKeep);
    FoundClass cls;
    if (AddOrGetClass(type, nullptr, cls.Slot(), kFindClass))
        return std::make_unique<UDClassTDPNode>(type, "???", std::vector<std::unique_ptr<TDP::Node>>());
    OMUDClass* const actual = value ? value.GetClass() : cls.Get();
    PopulateUDClassTDPNode populate(value, printer);
    (void)actual->Accept(&populate);
    return std::make_unique<UDClassTDPNode>(type, actual->GetIdentity().GetDelimitedName(), std::move(populate.levels));
}
