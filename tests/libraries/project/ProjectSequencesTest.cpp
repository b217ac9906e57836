// Two applications have the same project open, each as its own document. Items are added, moved, copied, renamed and deleted, and the
// documents are saved and read again, in random order, and compared with a tree of plain values. The file may be missing or damaged.
// Sometimes memory is short, or the disk fails: then a call returns an error, and has changed nothing.
#include "libraries/project/ProjectTesting.h"
#include "support/Disturbance.h"
#include "support/OpenFiles.h"
#include "support/PackedFile.h"
#include "support/TempRoot.h"
#include <list>
#include <map>
#include <optional>

namespace {

// The expected state of an item. The list keeps the addresses of nodes when others are added or
// moved, which Place relies on, and the sorted map fixes the order in which values are shown.
struct Node {
    std::u16string label;
    std::map<std::u16string, int32_t> values;
    std::list<Node> children;
};

class ProjectSequences : public ProjectTest {
protected:
    ProjectSequences() { EXPECT_EQ(CreateProjectData(m_otherDocument.Out()), kYesResult); }

    static constexpr const char16_t *kLabels[] = {u"a", u"b <&>", u"c/d", u"\u00e4"}, *kNames[] = {u"x", u"Scope", u"long name"};

    // A node of the plain tree together with the item that should match it. Its pointers hold only
    // until the node is deleted or the tree is replaced. The text tells the way down by child
    // numbers, such as "root/0/2", since labels may repeat.
    struct Place {
        Node* node;
        ItemPtr item;
        Node* parent;  // null for the root
        std::string text;
    };
    // Walks both trees in step, pairing children by position. It stops at a node for which the
    // document has no item.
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
    // A node holds itself too, so moving an item into itself counts as impossible just like moving
    // it into one of its descendants.
    static bool Holds(const Node& node, const Node* other)
    {
        return &node == other || std::ranges::any_of(node.children, [=](const Node& child) { return Holds(child, other); });
    }
    // Searches by address, as siblings may be equal in label and values. The place must have a
    // parent, so callers rule out the root first.
    static auto Where(const Place& place) { return std::ranges::find_if(place.parent->children, [&](const Node& node) { return &node == place.node; }); }

    // Has to give exactly the form that Seen gives for the document, as the two strings are
    // compared. A node "a" with x = 3 and no children becomes "a[x=3 ]()".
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
    // Odd values are stored as integers, and even ones as texts.
    static std::string ValueOf(IjqProjectPropertyBag* bag, const char16_t* name)
    {
        int32_t value = 0;
        OwnedText text;
        if (Succeeded(bag->GetIntegerProperty(name, &value)))
            return std::to_string(value);
        return Succeeded(bag->GetStringProperty(name, text.Out())) ? Narrow(text.Get()) : "nothing";
    }
    std::string Seen(const ItemPtr& item, bool isRoot)
    {
        std::string text = (isRoot ? "" : Label(item.Get())) + "[";
        const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(item.Get(), IID_IjqProjectPropertyBag);
        // Brings the names into the order of Node::values: "Scope", "long name", "x", as capitals
        // come before small letters. In the order of kNames the texts would differ although the
        // values agree.
        const std::map<std::u16string, int32_t> sorted{{kNames[0], 0}, {kNames[1], 0}, {kNames[2], 0}};
        for (const auto& [name, none] : sorted)
            if (bag->HasProperty(name.c_str()) == kYesResult)
                text += Narrow(name.c_str()) + "=" + ValueOf(bag.Get(), name.c_str()) + " ";
        text += "](";
        if (!isRoot) {
            // Looking up an item's ID must lead back to that very item. This would fail if a copy
            // kept the ID of its source.
            EXPECT_EQ(Data().FindItemByID(Of(item)->ID()), Of(item)) << Label(item.Get());
        }
        InterfacePtr<IjqProjectDataItem> child;
        for (int32_t result = item->GetFirstChild(child.Out()); result == kYesResult && child;) {
            text += Seen(As(child.Get()), false);
            InterfacePtr<IjqProjectDataItem> next;
            result = child->GetNextSibling(next.Out());
            child = std::move(next);
        }
        return text + ")";
    }

    // Running out of memory may show as an exception or as an error code. Both count as not done.
    template <class Call> static bool IsDone(Call call)
    {
        try {
            return Succeeded(call());
        } catch (const std::bad_alloc&) {
            return false;
        }
    }
    // Repeats the call with one failing allocation after the other, until none fails any more.
    template <class Call> bool TryWithoutMemory(Sequence& sequence, Call call)
    {
        // The first calls fail at each allocation in turn. From 8 on, the gaps grow at random:
        // after 80 the next is 1 to 11 further. That keeps long operations affordable.
        for (int32_t after = 0;; after += 1 + int32_t(sequence.Below(1 + uint32_t(after) / 8))) {
            bool hasDone = false, wasShort = false;
            {
                // The inner block ends the shortage before the trees are compared, because the
                // comparison needs memory itself.
                const FailingAllocation failing(after);
                hasDone = IsDone(call);
                wasShort = FailingAllocation::HasFailed();
            }
            // A failure without any shortage is a real refusal, which repeating wouldn't change.
            // Try then judges whether it was right.
            if (hasDone || !wasShort || HasFailure())
                return hasDone;
            if (Data().Root()) {  // a document that couldn't be read has no root
                EXPECT_EQ(Seen(Root(), true), Text(m_root)) << "no memory after " << after;
            }
        }
    }
    // Impossible calls have to be refused. Possible ones may fail only if memory or the disk was disturbed.
    template <class Call> bool Try(Sequence& sequence, bool canBe, Call call)
    {
        bool hasDone = false, mayFail = false;
        // The call may run many times here, so it has to start anew each time. A failure can't be
        // excused by memory afterwards, since the last attempt had enough, and mayFail stays
        // false.
        if (m_triesEachAllocation) {
            hasDone = TryWithoutMemory(sequence, call);
        } else {
            const Disturbance disturbance(sequence);
            hasDone = IsDone(call);
            mayFail = disturbance.HasHappened();
        }
        EXPECT_TRUE(hasDone == canBe || (canBe && mayFail)) << "the operation has " << (hasDone ? "" : "not ") << "been done, against expectation";
        return hasDone;
    }

    // Document and plain tree must be swapped together. m_saved stays, because both applications
    // use the same file.
    void TurnToOther()
    {
        std::swap(m_document, m_otherDocument);
        std::swap(m_root, m_otherRoot);
    }
    void Step(Sequence& sequence)
    {
        if (sequence.OneIn(4)) {
            sequence.Note("the other application:");
            TurnToOther();
        }
        const Place place = AnyPlace(sequence);
        const char16_t* const name = sequence.OneOf(kNames);
        const auto bag = InterfacePtr<IjqProjectPropertyBag>::Ask(place.item.Get(), IID_IjqProjectPropertyBag);
        // Adding has two chances in eleven and the other operations one each, with SetValue taking
        // the number 10.
        switch (sequence.Below(11)) {
        case 0:
        case 1: return AddItem(sequence, place, sequence.OneOf(kLabels));
        case 2: return Move(sequence, place, AnyPlace(sequence));
        case 3: return Copy(sequence, place, AnyPlace(sequence));
        case 4:
            sequence.Note("delete " + place.text);
            // The root can't be deleted. Its parent is null, which makes the call an impossible
            // one, and the line below is reached only for other items.
            if (Try(sequence, place.parent, [&] { return place.item->Delete(); }))
                place.parent->children.erase(Where(place));
            return;
        case 5:
            sequence.Note("rename " + place.text);
            // The root accepts a label as well, but Seen leaves it out, so the plain tree doesn't
            // record it.
            if (Try(sequence, true, [&] { return place.item->SetLabel(name); }) && place.parent)
                place.node->label = name;
            return;
        case 6:
            sequence.Note(place.text + " loses " + Narrow(name));
            if (Try(sequence, place.node->values.contains(name), [&] { return bag->DeleteProperty(name); }))
                place.node->values.erase(name);
            return;
        case 7:
            sequence.Note("save");
            // Saving fails while a folder has the file's name. Otherwise the file now holds the
            // tree of whichever application is active.
            if (Try(sequence, !m_isFolder, [&] { return m_document->Save(nullptr); }))
                m_saved = m_root;
            return;
        case 8: return ReadAgain(sequence);
        case 9: return ChangeFile(sequence);
        default: return SetValue(sequence, place, bag.Get(), name);
        }
    }
    void AddItem(Sequence& sequence, const Place& place, const char16_t* label)
    {
        sequence.Note("add " + Narrow(label) + " to " + place.text);
        // Creating the item is part of the call, so each repeated attempt appends a new item and
        // not one left from a failed attempt.
        const bool isAdded = Try(sequence, true, [&] {
            InterfacePtr<IjqProjectDataItem> item;
            const int32_t result = m_document->CreateItem(u"KQ", label, item.Out());
            return Succeeded(result) ? place.item->AppendChild(item.Get(), nullptr) : result;
        });
        if (isAdded)
            place.node->children.push_back({label, {}, {}});
    }
    void SetValue(Sequence& sequence, const Place& place, IjqProjectPropertyBag* bag, const char16_t* name)
    {
        const int32_t value = int32_t(sequence.Below(1000)) - 500;
        sequence.Note(place.text + " has " + Narrow(name) + " " + std::to_string(value));
        const std::string digits = std::to_string(value);
        const std::u16string text(digits.begin(), digits.end());
        // The remainder of a negative odd number is -1, which also counts as true: -3 is stored as
        // an integer, -4 as the text "-4".
        if (Try(sequence, true, [&] { return value % 2 ? bag->SetIntegerProperty(name, value, 1) : bag->SetStringProperty(name, text.c_str(), 1); }))
            place.node->values[name] = value;
    }
    // Reading a file replaces the whole document. If that fails, the document is empty, and there is nothing to save.
    void ReadAgain(Sequence& sequence)
    {
        sequence.Note("read again");
        const auto read = [this] { return m_document->LoadFromURL(kFile, 0); };
        // If a good file couldn't be read because of a disturbance, it is read once more without
        // one. Only a missing or damaged file leads to the lines below.
        if (Try(sequence, m_saved.has_value(), read) || (m_saved && IsDone(read))) {
            m_root = *m_saved;
            return;
        }
        EXPECT_FALSE(m_saved);
        EXPECT_FALSE(Data().Root());
        EXPECT_FALSE(Succeeded(m_document->Save(nullptr)));
        Begin();
    }
    // Puts an empty project beside an empty plain tree. The URL is set after loading, so that a
    // later save without a name has a target.
    void Begin()
    {
        m_root = {};
        ASSERT_EQ(Load("<Project JQVersion='10008000'/>"), kYesResult);
        ASSERT_EQ(m_document->SetUrl(kFile), kYesResult);
    }
    // Damages or replaces the file, as other programs might.
    void ChangeFile(Sequence& sequence)
    {
        const std::string file = RootFolder() + Narrow(kFile);
        // Cutting needs a whole file, so without one there are just the two ways that remove it.
        const uint32_t how = sequence.Below(m_saved ? 4 : 2);
        if (how > 1) {
            const std::string text = PackedFile::BytesOf(file);
            // The length stays below the position of the last '>', so the closing tag is never
            // complete. If that is at 100, 0 to 99 bytes remain.
            const uint32_t length = sequence.Below(uint32_t(text.rfind('>')));
            sequence.Note("the file is cut off after " + std::to_string(length) + " bytes");
            std::filesystem::resize_file(file, length);
        } else {
            sequence.Note(how ? "a folder takes the file's place" : "the file goes");
            std::filesystem::remove_all(file);
            // Becomes true only if the folder was made. Removing the file alone sets it back to
            // false.
            m_isFolder = how && std::filesystem::create_directory(file);
        }
        m_saved.reset();
    }
    void Move(Sequence& sequence, const Place& from, const Place& to)
    {
        if (!from.parent)
            return;
        const bool isBeside = to.parent && sequence.Below(2);
        sequence.Note("move " + from.text + (isBeside ? " before " : " into ") + to.text);
        const bool staysThere = from.node == to.node && isBeside;
        // What counts is the new parent: the target itself, or the target's parent when moving
        // beside it. So root/0 can go neither into root/0/1 nor before it.
        const bool canBe = staysThere || !Holds(*from.node, isBeside ? to.parent : to.node);
        const bool hasMoved = Try(sequence, canBe, [&] {
            return isBeside ? to.item->InsertSiblingBefore(from.item.Get(), nullptr) : to.item->AppendChild(from.item.Get(), nullptr);
        });
        if (!hasMoved || staysThere)
            return;
        std::list<Node>& target = isBeside ? to.parent->children : to.node->children;
        // Splicing moves the node with all below it and without copying. It also works when both
        // places are in the same list.
        target.splice(isBeside ? Where(to) : target.end(), from.parent->children, Where(from));
    }
    void Copy(Sequence& sequence, const Place& from, const Place& to)
    {
        // The limit counts attempts of both applications together. Copying an item into its own
        // descendants is possible, so without it the tree could grow very fast.
        if (!from.parent || ++m_copies > 8)
            return;
        sequence.Note("copy " + from.text + " into " + to.text);
        const bool isCopied = Try(sequence, true, [&] {
            InterfacePtr<IjqProjectDataItem> copy;
            const int32_t result = from.item->Clone(1, copy.Out());
            return Succeeded(result) ? to.item->AppendChild(copy.Get(), nullptr) : result;
        });
        // The copy is complete before it is added. This matters when the target lies within the
        // source, as the copy must not contain itself.
        if (isCopied)
            to.node->children.push_back(Node(*from.node));
    }

    void Run(Sequence& sequence, int32_t steps)
    {
        std::filesystem::remove_all(RootFolder() + Narrow(kFile));
        m_saved.reset();
        m_isFolder = false;
        m_copies = 0;
        // Two turns start both documents afresh and end with the one that was active before.
        for (int32_t i = 0; i < 2; i++) {
            TurnToOther();
            Begin();
        }
        for (int32_t i = 0; i < steps && !HasFailure(); i++) {
            Step(sequence);
            ASSERT_TRUE(Data().Root());
            // Only the active document is compared. The other one is checked when a later step
            // turns to it.
            EXPECT_EQ(Seen(Root(), true), Text(m_root));
        }
    }

    static constexpr const char16_t* kFile = u"/c/a.jqproj";
    TempRoot m_disk;
    OpenFilesCheck m_files;
    Node m_root, m_otherRoot;
    InterfacePtr<IjqProjectData> m_otherDocument;
    std::optional<Node> m_saved;  // nothing if there is no file, or a damaged one
    bool m_isFolder = false;
    bool m_triesEachAllocation = false;
    int32_t m_copies = 0;
};

TEST_F(ProjectSequences, HoldWhatWasPutInThem)
{
    RunSequences(30, [this](Sequence& sequence) { Run(sequence, 60); });
}

TEST_F(ProjectSequences, HoldItWithoutMemory)
{
    // Each operation is now repeated for many allocations, so fewer and shorter sequences have to
    // do.
    m_triesEachAllocation = true;
    RunSequences(4, [this](Sequence& sequence) { Run(sequence, 40); });
}

}  // namespace
