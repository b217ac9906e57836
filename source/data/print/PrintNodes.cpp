/*
 * Implements the nodes of the printed tree: scalars, arrays, clusters and their named fields. A
 * node creates its children when they are first asked for and becomes their observer. Changes of
 * style run through Observed, which compares length and style before and after and tells the
 * parent. Lists add these differences to their counters, so they know their length without
 * building the text or visiting the children. That works only if the count and the appended text
 * of a node agree, so the two must be changed together.
 */
#include "data/print/PrintNodes.h"
#include "data/print/TDPrint.h"
#include "text/strings/CPStr.h"
#include "text/strings/StringUtils.h"
#include "types/kinds/containers/StridedData.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"

namespace TDP {

static constexpr char kMark[] = "...", kSeparator[] = ", ", kKeyValueSeparator[] = " => ";
// The sizes leave out the terminating zero: 3 for the mark and 2 for the separator.
static constexpr uint32_t kMarkSize = sizeof kMark - 1, kSeparatorSize = sizeof kSeparator - 1;

// Scalars

const std::string& BaseScalarNode::Text() const
{
    // The flag is separate from the text because a finished text may be empty.
    if (!m_hasText)
        PopulateCachedStringCore(&m_text);
    m_hasText = true;
    return m_text;
}

void BaseScalarNode::AppendSelfAndChildrenToString(std::string* text) const
{
    if (m_style)
        *text += Text();
}

// A scalar goes from hidden to full in one step. Observed asks for the length again after the
// change, and this is what first builds the text. A step that changes nothing doesn't notify the
// parent.
OutputStyle BaseScalarNode::SetOutputStyle(OutputStyle style)
{
    if (style != m_style)
        Observed([=, this] { m_style = style; });
    return m_style;
}

namespace {

class UnknownNode final : public BaseScalarNode {
public:
    UnknownNode(const TDR& type, const void* data, const TDPrint* printer) : BaseScalarNode(type), m_data(data), m_printer(printer) {}

private:
    void PopulateCachedStringCore(std::string* text) const override { m_printer->AppendUnknown(Type(), m_data, text); }

    const void* m_data;
    const TDPrint* m_printer;
};

// Copies its value when it is created, unlike the nodes around it, which keep a pointer to the
// data.
class BooleanNode final : public BaseScalarNode {
public:
    BooleanNode(const TDR& type, const void* data, const TDPrint* printer)
        : BaseScalarNode(type), m_value(*static_cast<const uint8_t*>(data)), m_printer(printer)
    {
    }
    // Must be called before the text is first built, because the cached text isn't replaced.
    // ArrayNode calls it right after creating the child.
    void SetIsArrayElement() override { m_isElement = true; }

private:
    void PopulateCachedStringCore(std::string* text) const override
    {
        const BooleanTexts& texts = m_printer->GetBooleanTexts();
        *text = m_isElement ? (m_value ? texts.elementTruth : texts.elementFalsehood) : m_value ? texts.truth : texts.falsehood;
    }

    bool m_value;
    bool m_isElement = false;
    const TDPrint* m_printer;
};

// A fixed-point number, written as the nearest floating-point number.
class FixedPointNode final : public BaseScalarNode {
public:
    FixedPointNode(const TDR& type, const void* data, const TDPrint* printer) : BaseScalarNode(type), m_data(data), m_printer(printer) {}

private:
    void PopulateCachedStringCore(std::string* text) const override
    {
        const double value = TDRFixedPoint(Type()).Imp()->Value(m_data).ToFloat64();
        // The handler for unknown types also serves here, with a floating-point type in place of
        // the real one. The value is a local variable, so its address is valid only during this
        // call.
        m_printer->AppendUnknown(GetfD(), &value, text);
    }

    const void* m_data;
    const TDPrint* m_printer;
};

}  // namespace

std::unique_ptr<Node> MakeUnknownNode(const TDR& type, const void* dataToKeep, const TDPrint* printer)
{
    return std::make_unique<UnknownNode>(type, dataToKeep, printer);
}

std::unique_ptr<Node> MakeBooleanNode(const TDR& type, const void* dataToKeep, const TDPrint* printer)
{
    return std::make_unique<BooleanNode>(type, dataToKeep, printer);
}

std::unique_ptr<Node> MakeFixedPointNode(const TDR& type, const void* dataToKeep, const TDPrint* printer)
{
    return std::make_unique<FixedPointNode>(type, dataToKeep, printer);
}

// Lists

uint32_t ListNode::GetCharacterCountOfSelfAndChildren() const
{
    // Abbreviated lists take 5 characters, as in "[...]", even if they are empty. Full style can
    // therefore be shorter: an empty list becomes "[]".
    if (m_style != kOutputStyleFull)
        return m_style ? 2 + kMarkSize : 0;
    // The hidden children count as one entry, the mark. For "[1, 22, ...]" there are 2 shown
    // children with 3 characters, so 3 entries: 2 + 3 + 3 + 2 * 2 = 12.
    const uint32_t entries = m_shown + (m_hidden > 0);
    return 2 + m_shownChars + (m_hidden ? kMarkSize : 0) + (entries ? (entries - 1) * kSeparatorSize : 0);
}

void ListNode::AppendSelfAndChildrenToString(std::string* text) const
{
    if (m_style == kOutputStyleNone)
        return;
    *text += m_brackets[0];
    // Stays empty until a child has been written, so nothing precedes the first child, or the mark
    // if it stands alone.
    const char* separator = "";
    for (const auto& child : m_children)
        if (m_style == kOutputStyleFull && child->GetCurrentOutputStyle()) {
            *text += std::exchange(separator, kSeparator);
            child->AppendSelfAndChildrenToString(text);
        }
    if (m_hidden || m_style != kOutputStyleFull)
        (*text += separator) += kMark;
    *text += m_brackets[1];
}

Node* ListNode::GetChild(uint32_t position)
{
    // The sum is the number of all children and stays constant, since a child only moves from one
    // counter to the other. A position beyond the next one gives null, which is why children must
    // be requested in order. A new child has no text yet and is already included in m_hidden.
    if (position == m_children.size() && position < m_shown + m_hidden) {
        std::unique_ptr<Node> child = MakeChild(position);
        if (!child)
            return nullptr;
        child->SetObserver(this);
        m_children.push_back(std::move(child));
    }
    return position < m_children.size() ? m_children[position].get() : nullptr;
}

// A list that is shown in full shows at least its first child.
OutputStyle ListNode::SetOutputStyle(OutputStyle style)
{
    if (style != m_style)
        Observed([=, this] {
            // The first child is expanded while m_style still has its old value.
            // NotifyOfOutputChange then updates the counters without telling the parent, and the
            // Observed around this reports both changes as one. With m_style set first, the parent
            // would count the child's characters twice.
            Node* const first = style == kOutputStyleFull ? GetChild(0) : nullptr;
            if (first && !first->GetCurrentOutputStyle())
                first->BorrowPromotion();
            m_style = style;
        });
    return m_style;
}

void ListNode::NotifyOfOutputChange(uint32_t oldCount, uint32_t newCount, OutputStyle oldStyle, OutputStyle newStyle)
{
    const auto change = [=, this] {
        // This is 1 if the child appears, -1 if it disappears and 0 if it stays visible. The
        // counters are unsigned, but negative differences still give the right result, because the
        // arithmetic wraps around.
        const int32_t shown = bool(newStyle) - bool(oldStyle);
        m_shown += shown;
        m_hidden -= shown;
        m_shownChars += newCount - oldCount;
    };
    // The text of a list that isn't full doesn't depend on its children, so there is nothing to
    // report. The counters are kept up to date all the same for when the list becomes full.
    if (m_style == kOutputStyleFull)
        Observed(change);
    else
        change();
}

// Arrays, whose elements lie in rows

namespace {

// Copies the dimensions, because MakeArrayNode passes a temporary StridedData. The elements
// themselves stay where they are.
class ArrayNode final : public ListNode {
public:
    ArrayNode(const TDR& type, const StridedData& array, const TDPrint* printer)
        : ListNode(type, "[]", array.CountFrom(0)), m_element(TDRArrayBase(type).GetEltTD()), m_first(array.data),
          m_dims(array.dims, array.dims + array.numDims), m_printer(printer)
    {
    }

private:
    std::unique_ptr<Node> MakeChild(uint32_t index) override
    {
        // Elements without data get no nodes. They remain hidden, so the list shows just the mark.
        if (!m_element.DataSize())
            return nullptr;
        const uint8_t* at = m_first;
        // Splits the position into one index per dimension, the last one running fastest. With
        // sizes 2 and 3, position 4 gives 4 % 3 = 1 in the last dimension, then 4 / 3 = 1 in the
        // first. The cast keeps the offset signed in case a stride is negative.
        for (auto dimension = m_dims.rbegin(); dimension != m_dims.rend(); ++dimension) {
            at += int32_t(index % dimension->size) * dimension->stride;
            index /= dimension->size;
        }
        auto child = m_printer->CreateNode(m_element, at);
        child->SetIsArrayElement();
        return child;
    }

    TDR m_element;
    const uint8_t* m_first;
    std::vector<StridedDimension> m_dims;
    const TDPrint* m_printer;
};

// A field with its name. Until its value is shown in full, the text is first the field's position and then
// its name.
class ContentOfClusterNode final : public Node {
public:
    ContentOfClusterNode(uint32_t place, std::unique_ptr<Node> field) : m_place(std::to_string(place)), m_field(std::move(field))
    {
        m_field->SetObserver(this);
    }

    // The field goes first and the name last. A scalar goes from nothing to "0 => 5" and then to
    // "count => 5"; a list takes two steps for its value before the name replaces the position.
    OutputStyle PromoteOutputStyle() override
    {
        if (m_field->GetCurrentOutputStyle() == kOutputStyleFull)
            ShowName(true);
        else
            m_field->PromoteOutputStyle();
        return GetCurrentOutputStyle();
    }
    OutputStyle DemoteOutputStyle() override
    {
        // Steps back in reverse order, so the name is shown only while the field is full.
        if (m_showsName)
            ShowName(false);
        else
            m_field->DemoteOutputStyle();
        return GetCurrentOutputStyle();
    }
    OutputStyle GetCurrentOutputStyle() const override { return Reported(m_field->GetCurrentOutputStyle()); }
    void AppendSelfAndChildrenToString(std::string* text) const override
    {
        if (m_field->GetCurrentOutputStyle())
            (*text += Key()) += kKeyValueSeparator;
        m_field->AppendSelfAndChildrenToString(text);
    }
    uint32_t GetCharacterCountOfSelfAndChildren() const override
    {
        return KeySize(m_field->GetCurrentOutputStyle()) + m_field->GetCharacterCountOfSelfAndChildren();
    }
    TDRName GetName() const override { return m_field->GetName(); }
    // The field's children are handed out directly, so this wrapper doesn't add a level to the
    // tree.
    Node* GetChild(uint32_t position) override { return m_field->GetChild(position); }

private:
    // A full field without its name is reported as abbreviated; otherwise a caller that stops at
    // kOutputStyleFull would never reach the step that shows the name.
    OutputStyle Reported(OutputStyle style) const { return style == kOutputStyleFull && !m_showsName ? kOutputStyleAbbreviated : style; }
    std::string Key() const { return m_showsName ? StdStringFromPStr(m_field->GetName().GetLabel()) : m_place; }
    // A hidden field has no key either. Position "0" takes 1 + 4 characters, the name "count" 5 +
    // 4.
    uint32_t KeySize(OutputStyle style) const { return style ? Key().size() + sizeof kKeyValueSeparator - 1 : 0; }

    void ShowName(bool show)
    {
        if (show != m_showsName)
            Observed([=, this] { m_showsName = show; });
    }
    void NotifyOfOutputChange(uint32_t oldCount, uint32_t newCount, OutputStyle oldStyle, OutputStyle newStyle) override
    {
        // Adds the key to what the field reports. If the field 0 goes from hidden to the text "5",
        // its change from 0 to 1 characters is passed on as 0 to 6, for "0 => 5".
        Notify(oldCount + KeySize(oldStyle), newCount + KeySize(newStyle), Reported(oldStyle), Reported(newStyle));
    }

    std::string m_place;
    std::unique_ptr<Node> m_field;
    bool m_showsName = false;
};

// Wraps each field in a ContentOfClusterNode, with the field's index as the position to show. The
// list observes the wrapper, and the wrapper observes the field.
class ClusterNode final : public ListNode {
public:
    ClusterNode(const TDRCluster& type, const void* data, const TDPrint* printer)
        : ListNode(type, "{}", type.GetNumElts()), m_type(type), m_data(data), m_printer(printer)
    {
    }

private:
    std::unique_ptr<Node> MakeChild(uint32_t index) override
    {
        return std::make_unique<ContentOfClusterNode>(index, m_printer->CreateNode(m_type.GetEltTD(index), m_type.GetEltDataPtr(index, m_data)));
    }

    TDRCluster m_type;
    const void* m_data;
    const TDPrint* m_printer;
};

}  // namespace

std::unique_ptr<Node> MakeArrayNode(const TDR& type, OrNull<const void*> dataToKeep, const TDPrint* printer)
{
    return std::make_unique<ArrayNode>(type, StridedData(static_cast<const TDArrayBaseImp&>(*type.GetTDImpPtr()), dataToKeep), printer);
}

std::unique_ptr<Node> MakeClusterNode(const TDR& type, const void* dataToKeep, const TDPrint* printer)
{
    return std::make_unique<ClusterNode>(TDRCluster(type), dataToKeep, printer);
}

}  // namespace TDP
