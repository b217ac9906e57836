// Libraries on the test's disk, and short ways to look into them.
#pragma once
#include "libraries/JQLibrary.h"
#include "libraries/LibraryComponent.h"
#include "libraries/LibraryDataItem.h"
#include "libraries/LibraryDocItems.h"
#include "libraries/LibraryLoader.h"
#include "libraries/project/ProjectTesting.h"
#include "links/items/LinkBlock.h"
#include "support/FileMeanings.h"
#include "support/TempRoot.h"
#include <fstream>

class LibraryTest : public LinkBlocks {
protected:
    LibraryTest()
    {
        SetMeaningsOfFiles({{"LIBR", "jqlib"}, {"JQIN", "kq"}, {"LIBP", "jqlibp"}});
        RegisterLinkRefKinds(LibraryLinkRefKinds());
        Component<IJQLibrary>::Provide(GetJQLibraryInterface());
    }
    ~LibraryTest() override { Component<IJQLibrary>::Provide(nullptr); }

    static std::string File(const std::string& contents, const std::string& version = "10008000")
    {
        return "<?xml version='1.0' encoding='UTF-8'?><Library JQVersion='" + version + "'>" + contents + "</Library>";
    }
    static std::string Property(const std::string& name, const std::string& text, const char* type = "Str")
    {
        return "<Property Name='" + name + "' Type='" + type + "'>" + text + "</Property>";
    }
    // The URL is relative to the library's file, as if that were a folder.
    static std::string Item(const std::string& name, const std::string& type, const std::string& contents = "", const std::string& url = "")
    {
        return "<Item Name='" + name + "' Type='" + type + "'" + (url.empty() ? "" : " URL='" + url + "'") + ">" + contents + "</Item>";
    }
    static std::string Unit(const std::string& name, const std::string& contents = "") { return Item(name, "KQ", contents, "../" + name); }

    static void Put(const std::string& path, const std::string& bytes) { std::ofstream(RootFolder() + path) << bytes; }

    JQLibrary* Load(const std::string& name, const std::string& path)
    {
        return static_cast<JQLibrary*>(LoadLibraryForRef(&m_err, Ident(name, path), m_load.Get()));
    }
    JQLibrary* LoadFile(const std::string& contents)
    {
        Put("/c/Lib.jqlib", contents);
        return Load("Lib.jqlib", "/c/Lib.jqlib");
    }
    MgErr ReadAgain(JQLibrary* library, const std::string& contents)
    {
        InterfacePtr<IjqProjectData> document;
        InterfacePtr<IjqProjectDataItem> root;
        EXPECT_EQ(OpenProjectDataFromBuffer(document.Out(), library->GetPath(), contents.data(), contents.size()), kNoErr);
        EXPECT_EQ(document->GetRoot(root.Out()), kYesResult);
        return library->Load(root.Get(), true, m_load.Get(), nullptr);
    }
    static std::string Tree(const LibraryFolder& folder)
    {
        std::string text;
        for (const auto& child : folder.Children()) {
            text += (text.empty() ? "" : " ") + child->GetSimpleName();
            if (child->InheritsFrom(LibraryFolder::kType))
                text += "(" + Tree(static_cast<const LibraryFolder&>(*child)) + ")";
        }
        return text;
    }

    DebugLines m_lines;  // takes the reports of libraries that they have no context
    ScopedLoadState m_load{LinkIdentity::GetEmptyLinkIdentity(), LoadStateFlags::kNoSearch, true, 1, nullptr};
    MgErr m_err = 9;
};
