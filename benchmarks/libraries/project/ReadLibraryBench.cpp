// A library file of 5,000 items, read into a document and walked, beside the parser alone.
#include "files/paths/PathFunctions.h"
#include "libraries/project/ProjectDocument.h"
#include "libraries/project/ProjectItemList.h"
#include <benchmark/benchmark.h>
#include <expat.h>

static constexpr int32_t kItems = 5000;

static std::string LibraryText()
{
    std::string text = "<?xml version='1.0' encoding='UTF-8'?>\n<Library JQVersion=\"10008000\">\n"
                       "\t<Property Name=\"FQ.Lib.Version\" Type=\"Str\">1.0.0.0</Property>\n";
    for (int32_t i = 0; i < kItems; ++i) {
        // Item 7, for example, is "Read Channel 7.kq" with the URL "../private/Read Channel 7.kq".
        const std::string name = "Read Channel " + std::to_string(i) + ".kq";
        text += "\t<Item Name=\"" + name + "\" Type=\"KQ\" URL=\"../private/" + name + "\">\n"
                "\t\t<Property Name=\"FQ.LibItem.Scope\" Type=\"Int\">2</Property>\n\t</Item>\n";
    }
    return text + "</Library>\n";
}

static void ReadLibrary_ours(benchmark::State& state)
{
    const std::string text = LibraryText();
    if (PathManager_Service::Instance()->Init())
        abort();
    for (auto _ : state) {
        // Each round starts with a new document, so creating it is part of the time.
        InterfacePtr<IjqProjectData> document;
        CreateProjectData(document.Out());
        // The two calls report success differently: SetUrl by zero, LoadFromBuffer by kYesResult.
        if (document->SetUrl(u"/c/libraries/Channels.jqlib") || document->LoadFromBuffer(text.data(), text.size(), 0) != kYesResult)
            abort();
        InterfacePtr<IjqProjectDataItem> root, child;
        document->GetRoot(root.Out());
        int32_t found = 0;
        // Next() both fetches the child and tells whether there was one, so the loop needs no step
        // of its own.
        for (ChildItemIterator children(root.Get()); children.Next(child.Out());) {
            _GUID id;
            InterfacePtr<IjqProjectDataItem> same;
            child->GetID(&id);
            // Each child is looked up again by its own id and adds 1 when found. The sum has to be
            // 5,000, which proves that all items were read and can be reached both ways.
            found += document->GetItemByID(id, same.Out()) == kYesResult;
        }
        if (found != kItems)
            abort();
    }
}

static void ReadLibrary_peer(benchmark::State& state)
{
    const std::string text = LibraryText();
    for (auto _ : state) {
        // An expat parser that has finished a document takes no other without a reset, so each
        // round makes a new one.
        XML_Parser parser = XML_ParserCreate("utf-8");
        // The handlers do nothing, but with them set expat has to report each element and text, as
        // it would to a real reader.
        XML_SetElementHandler(parser, [](void*, const XML_Char*, const XML_Char**) {}, [](void*, const XML_Char*) {});
        XML_SetCharacterDataHandler(parser, [](void*, const XML_Char*, int) {});
        // The last argument marks the buffer as the end of the document, so an element left open
        // would count as an error.
        if (XML_Parse(parser, text.data(), text.size(), true) != XML_STATUS_OK)
            abort();
        XML_ParserFree(parser);
    }
}
BENCHMARK(ReadLibrary_ours)->Name("ReadLibrary/ours");
BENCHMARK(ReadLibrary_peer)->Name("ReadLibrary/peer");
