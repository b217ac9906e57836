// Project documents whose items are added, moved, copied, renamed and deleted, saved and read again, in random order, beside a tree
// of plain values.
#include "libraries/project/ProjectTesting.h"
#include "support/Sequences.h"
#include <list>
#include <map>

namespace {

struct Node {
    std::u16string label;
    std::map<std::u16string, int32_t> values;
    std::list<Node> children;
};

class ProjectSequences : public ProjectTest {
protected:
    static constexpr const char16_t *kLabels[] = {u"a", u"b <&>", u"c/d", u"\u00e4"}, *kNames[] = {u"x", u"Scope", u"long name"};

    struct Place {
        Node* node;
        ItemPtr item;
        Node* parent;  // null: the root
        std::string text;
    };
    static void AddPlaces(Node& node, const ItemPtr& item, Node* parent, const std::string& text, std::vector<Place>* places)
    {
        places->push_back({&node, item, parent, text});
        InterfacePtr<IjqProjectDataItem> child;
        (void)item->GetFirstChild(child.Out());
        int32_t i = 0;
        for (Node& below : node.children) {
            ASSERT_TRUE(child);
            AddPlaces(below, As(child.Get()), &node, text + "/" + std::to_string(i++), places);
            InterfacePtr<IjqProjectDataItem> next;
            (void)child->GetNextSibling(next.Out());
            child = std::move(next);
        }
    }
    Place AnyPlace(Sequence& sequence)
    {
        std::vector<Place> places;
        AddPlaces(m_root, Root(), nullptr, "root", &places);
        return places[sequence.Below(uint32_t(places.size()))];
    }
    static bool Holds(const Node& node, const Node* other)
    {
        return &node == other || std::ranges::any_of(node.children, [=](const Node& child) { return Holds(child, other); });
    }
    static auto Where(const Place& place) { return std::ranges::find_if(place.parent->children, [&](const Node& node) { return &node == place.node; }); }

    static std::string Text(const Node& node)
    {
        std::string text = Narrow(node.label.c_str()) + "[";
        for (const auto& [name, value] : node.values)
            text += Narrow(name.c_str()) + "=" + std::to_string(value) + " ";
        text += "](";
        for (const Node& child : node.children)
            text += Text(child);
        return text + ")";
    }
    static std::string Seen(IjqProjectDataItem* item, bool isRoot)
    {
        std::string text = (isRoot ? "" : Label(item)) + "[";
        const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(item, IID_IjqProjectPropertyBag);
        const std::map<std::u16string, int32_t> sorted{{kNames[0], 0}, {kNames[1], 0}, {kNames[2], 0}};
        for (const auto& [name, none] : sorted)
            if (int32_t value = 0; bag->GetIntegerProperty(name.c_str(), &value) == kYesResult)
                text += Narrow(name.c_str()) + "=" + std::to_string(value) + " ";
        text += "](";
        InterfacePtr<IjqProjectDataItem> child;
        for (int32_t result = item->GetFirstChild(child.Out()); result == kYesResult && child;) {
            text += Seen(child.Get(), false);
            InterfacePtr<IjqProjectDataItem> next;
            result = child->GetNextSibling(next.Out());
            child = std::move(next);
        }
        return text + ")";
    }

    void Step(Sequence& sequence)
    {
        const Place place = AnyPlace(sequence);
        const char16_t* const name = sequence.OneOf(kNames);
        const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(place.item.Get(), IID_IjqProjectPropertyBag);
        switch (sequence.Below(9)) {
        case 0:
        case 1: {
            const char16_t* const label = sequence.OneOf(kLabels);
            sequence.Note("add " + Narrow(label) + " to " + place.text);
            (void)Add(place.item, label);
            place.node->children.push_back({label, {}, {}});
            return;
        }
        case 2: return Move(sequence, place, AnyPlace(sequence));
        case 3: return Copy(sequence, place, AnyPlace(sequence));
        case 4:
            sequence.Note("delete " + place.text);
            EXPECT_EQ(place.item->Delete() == kYesResult, place.parent != nullptr);
            if (place.parent)
                place.parent->children.erase(Where(place));
            return;
        case 5:
            sequence.Note("rename " + place.text);
            EXPECT_EQ(place.item->SetLabel(name), kYesResult);
            if (place.parent)
                place.node->label = name;
            return;
        case 6:
            sequence.Note(place.text + " loses " + Narrow(name));
            (void)bag->DeleteProperty(name);
            place.node->values.erase(name);
            return;
        case 7: {
            sequence.Note("save and read again");
            ASSERT_EQ(Load(Xml()), kYesResult);
            return;
        }
        default: {
            const int32_t value = int32_t(sequence.Below(1000)) - 500;
            sequence.Note(place.text + " has " + Narrow(name) + " " + std::to_string(value));
            EXPECT_EQ(bag->SetIntegerProperty(name, value, 1), kYesResult);
            place.node->values[name] = value;
        }
        }
    }
    void Move(Sequence& sequence, const Place& from, const Place& to)
    {
        if (!from.parent)
            return;
        const bool isBeside = to.parent && sequence.Below(2);
        sequence.Note("move " + from.text + (isBeside ? " before " : " into ") + to.text);
        const bool isInside = Holds(*from.node, isBeside ? to.parent : to.node);
        const int32_t result = isBeside ? to.item->InsertSiblingBefore(from.item.Get(), nullptr) : to.item->AppendChild(from.item.Get(), nullptr);
        if (from.node == to.node && isBeside)
            return;  // it stays where it is
        EXPECT_EQ(Succeeded(result), !isInside);
        if (isInside)
            return;
        std::list<Node>& target = isBeside ? to.parent->children : to.node->children;
        target.splice(isBeside ? Where(to) : target.end(), from.parent->children, Where(from));
    }
    void Copy(Sequence& sequence, const Place& from, const Place& to)
    {
        if (!from.parent || ++m_copies > 8)
            return;
        sequence.Note("copy " + from.text + " into " + to.text);
        InterfacePtr<IjqProjectDataItem> copy;
        ASSERT_EQ(from.item->Clone(1, copy.Out()), kYesResult);
        ASSERT_EQ(to.item->AppendChild(copy.Get(), nullptr), kYesResult);
        to.node->children.push_back(Node(*from.node));
    }

    Node m_root;
    int32_t m_copies = 0;
};

TEST_F(ProjectSequences, HoldWhatWasPutInThem)
{
    RunSequences(30, [this](Sequence& sequence) {
        m_root = {};
        m_copies = 0;
        ASSERT_EQ(Load("<Project JQVersion='10008000'/>"), kYesResult);
        for (int32_t i = 0; i < 60 && !HasFailure(); i++) {
            Step(sequence);
            EXPECT_EQ(Seen(Root().Get(), true), Text(m_root));
        }
    });
}

}  // namespace
