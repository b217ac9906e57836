// Documents for tests, and short texts that show their items.
#pragma once
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/ProjectItem.h"
#include "libraries/project/ProjectText.h"
#include "libraries/project/ProjectWriter.h"
#include <gtest/gtest.h>

using ItemPtr = InterfacePtr<IjqProjectDataItem5>;

// The temporary string lives until the end of the full expression, long enough for its characters
// to be copied into the result.
inline std::string Narrow(const char16_t* text) { return fq::hyx::String(text).c_str(); }

struct PathLayer {
    PathLayer() { EXPECT_EQ(PathManager_Service::Instance()->Init(), kNoErr); }
    ~PathLayer() { EXPECT_EQ(PathManager_Service::Instance()->Uninit(), kNoErr); }
};

class ProjectTest : public testing::Test {
protected:
    ProjectTest() { EXPECT_EQ(CreateProjectData(m_document.Out()), kYesResult); }

    // The cast holds because the documents here come from CreateProjectData. Code that puts
    // another implementation into m_document would break it.
    CProjectData& Data() { return *static_cast<CProjectData*>(m_document.Get()); }
    ItemPtr Root() { return As(Data().Root()); }
    static ItemPtr As(IjqProjectDataItem* item) { return ItemPtr::Ask(item, IID_IjqProjectDataItem5); }
    static CProjectDataItem* Of(const ItemPtr& item) { return static_cast<CProjectDataItem*>(item.Get()); }

    ItemPtr NewItem(const char16_t* label, const char16_t* type = u"KQ") { return NewItemOf(m_document.Get(), label, type); }
    static ItemPtr NewItemOf(IjqProjectData* document, const char16_t* label, const char16_t* type)
    {
        InterfacePtr<IjqProjectDataItem> item;
        EXPECT_EQ(document->CreateItem(type, label, item.Out()), kYesResult);
        return As(item.Get());
    }
    // An item is created loose and becomes part of the tree only by being appended. The returned
    // pointer and the tree then refer to the same item.
    ItemPtr Add(const ItemPtr& parent, const char16_t* label, const char16_t* type = u"KQ")
    {
        ItemPtr item = NewItem(label, type);
        EXPECT_EQ(parent->AppendChild(item.Get(), nullptr), kYesResult);
        return item;
    }

    static std::string Label(IjqProjectDataItem* item)
    {
        OwnedText label;
        EXPECT_EQ(item->GetLabel(label.Out()), kYesResult);
        return Narrow(label.Get());
    }
    static std::string PathOf(const ItemPtr& item)
    {
        OwnedText path;
        EXPECT_EQ(item->GetPersistentID(path.Out()), kYesResult);
        return Narrow(path.Get());
    }
    // Shows the items as "a b(c d)", and checks that each knows its place.
    static std::string Tree(const CProjectDataItem& item)
    {
        std::string text;
        for (size_t i = 0; i < item.Children().size(); ++i) {
            CProjectDataItem* child = item.Children()[i];
            // Neither an index nor a likely "not found" value, so a call that leaves it unset
            // can't pass the check below.
            int32_t index = -2;
            child->GetParentIndex(&index);
            EXPECT_TRUE(child->Parent() == &item && index == int32_t(i)) << Narrow(child->Label().c_str());
            text += (i ? " " : "") + Narrow(child->Label().c_str());
            if (!child->Children().empty())
                text += "(" + Tree(*child) + ")";
        }
        return text;
    }
    std::string Tree() { return Tree(*Data().Root()); }
    // Joins the labels without anything between them: items "a" and "b" give "ab". Labels of one
    // letter keep the result clear.
    static std::string ListText(IjqProjectDataItemList* list)
    {
        std::string text;
        int32_t size = 0;
        EXPECT_EQ(list->GetSize(&size), kYesResult);
        for (int32_t i = 0; i < size; ++i) {
            InterfacePtr<IjqProjectDataItem> item;
            EXPECT_EQ(list->GetNode(i, item.Out()), kYesResult);
            text += Label(item.Get());
        }
        return text;
    }

    // The size is passed along, so a text with zero bytes in it is handed over whole.
    int32_t Load(const std::string& xml) { return m_document->LoadFromBuffer(xml.data(), uint32_t(xml.size()), 0); }
    std::string Xml(uint32_t version = 0x10008000) { return WriteProjectXml(Data(), version); }
    bool IsDirty()
    {
        int32_t dirty = 0;
        m_document->IsDirty(&dirty);
        return dirty;
    }

    // Must stay above m_document: the path layer is then ready before the document is created in
    // the constructor, and shut down only after the document pointer has been released.
    PathLayer m_paths;
    InterfacePtr<IjqProjectData> m_document;
};

// Counts the events that it is told of.
struct CountingObserver : IjqProjectDataObserver {
    int32_t QueryInterface(const _GUID&, void**) override { return kNoInterfaceResult; }
    uint32_t AddRef() override { return 1; }
    uint32_t Release() override { return 1; }
    int32_t OnDocumentEvent(ProjectDocumentEvent event, IjqProjectData*) override { return ++m_events[event], kYesResult; }
    // Indexed by the event itself, so event values must stay within 0 to 3.
    int32_t m_events[4] = {};
};
