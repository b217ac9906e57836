#include "diagnostics/errors/ErrorTexts.h"
#include "core/memory/MemoryManager.h"
#include "diagnostics/errors/ErrorCodeCache.h"
#include "diagnostics/errors/Language.h"
#include "hyx/jq/ThrowIfJQError.h"
#include "support/DebugLines.h"
#include "support/SettingsServices.h"
#include <filesystem>
#include <fstream>
#include <gmock/gmock.h>
#include <thread>

using testing::ElementsAre;
using testing::Pair;

namespace {

constexpr char kErrors[] = "/c/fq-rt/system/errors/";

PathRef Put(const std::string& path, const std::string& text)
{
    const std::filesystem::path file = RootFolder() + path;
    std::filesystem::create_directories(file.parent_path());
    std::ofstream(file, std::ios::binary) << text;
    return PathRef(path, PathRef::kStringUnix);
}

std::string Document(const std::string& body, const char* lineEnd = "\n")
{
    std::string text = "<?xml version=\"1.0\" encoding=\"x\">\n<fqdocument>\n" + body + "</fqdocument>\n", document;
    for (char c : text)
        c == '\n' ? document += lineEnd : document += c;
    return document;
}
std::string Error(int32_t code, const std::string& text)
{
    return "<fqerror code=\"" + std::to_string(code) + "\">\n" + text + "\n</fqerror>\n";
}
std::string Family(const char* name, const char* displayName)
{
    return std::string("<fqcomment>\nnothing\n<fqfamily \tfamilyname = \"") + name + "\" displayname=\"" + displayName + "\">\n</fqcomment>\n";
}

class ErrorCodes : public testing::Test {
protected:
    ErrorCodeCache::ReadStatus Read(std::initializer_list<std::string> documents)
    {
        std::vector<PathRef> files;
        for (const std::string& document : documents)
            files.push_back(Put("/c/codes" + std::to_string(files.size()), document));
        return m_cache.ReadErrorFiles(files);
    }

    SettingsServices m_services;
    ErrorCodeCache m_cache{"Other", "|", ", "};
};

class ErrorTexts : public testing::Test {
protected:
    ErrorTexts() { EXPECT_EQ(GetJQErrorsService()->Init(), kNoErr); }
    ~ErrorTexts()
    {
        GetJQErrorsService()->Uninit();
        gAddErrorFolders = nullptr;
        SetJQLanguage(0, "English");
    }
    static std::string Text(MgErr code)
    {
        uint8_t text[256];
        GetErrorString(code, text);
        return {text + 1, text + 1 + text[0]};
    }
    static std::string OneCode(MgErr code)
    {
        LStrHandle text = nullptr;
        std::string found = GGetOneErrorCode(code, &text) ? std::string((*text)->str, (*text)->str + (*text)->cnt) : "none";
        DSDisposeHandle(text);
        return found;
    }

    SettingsServices m_services;
    DebugLines m_lines;
};

}  // namespace

TEST_F(ErrorCodes, KeepTheirLinesWhateverEndsThem)
{
    for (const char* lineEnd : {"\n", "\r\n", "\r"}) {
        m_cache.Clear();
        EXPECT_EQ(Read({Document(Error(-7, "  first\n\nsecond  "), lineEnd)}), ErrorCodeCache::kAllRead);
        EXPECT_EQ(m_cache.GetCodeText(-7), "  first\n\nsecond");
    }
}

TEST_F(ErrorCodes, BelongToFamilies)
{
    EXPECT_EQ(Read({Document(Error(1, "mine") + Family("B", "Bees") + Error(5, "bee") + Error(5, "more") + Family("A", "Ants") + Error(5, "ant")),
                    Document(Family("B", "Wasps") + Error(6, "wasp"))}),
              ErrorCodeCache::kAllRead);
    EXPECT_EQ(m_cache.GetCodeText(5), "ant|bee|more");
    EXPECT_EQ(m_cache.CountFamiliesWithCode(5), 2);
    EXPECT_THAT(m_cache.GetFamilyDisplayNames(), ElementsAre("Ants", "Bees, Wasps", "Other"));
    EXPECT_THAT(m_cache.GetCodesInFamily("B"), ElementsAre(Pair(5, "bee|more"), Pair(5, "bee|more"), Pair(6, "wasp")));
    EXPECT_EQ(m_cache.GetFamilyName("Ants"), "A");
}

TEST_F(ErrorCodes, AreFoundBehindWhatIsMalformed)
{
    struct Case {
        const char* name;
        std::string document;
        int32_t status;
        const char* text;
    };
    const std::string good = Error(3, "good");
    for (const Case& c : {Case{"stray line", Document("stray\n" + good), ErrorCodeCache::kMalformed, "good"},
                          Case{"no number", Document("<fqerror code=\"x\">\nbad\n</fqerror>\n" + good), ErrorCodeCache::kMalformed, "good"},
                          Case{"no end", "<?XML Version=\"1.0\">\n<fqdocument>\n" + good + "<fqerror code=\"3\">\nbad", ErrorCodeCache::kMalformed, "good"},
                          Case{"other document", "<?XML Version=\"1.0\">\n<FQDOCUMENT>\n" + good, ErrorCodeCache::kAllRead, ""},
                          Case{"empty", "", ErrorCodeCache::kAllRead, ""}}) {
        m_cache.Clear();
        EXPECT_EQ(Read({c.document}), c.status) << c.name;
        EXPECT_EQ(m_cache.GetCodeText(3), c.text) << c.name;
    }
}

TEST_F(ErrorTexts, ComeFromTheEnginesOwnFile)
{
    Put(std::string(kErrors) + "English/quormex.err", Document(Error(7, "not found") + Error(8, std::string(300, 'x')) + Error(1018, "unspecified")));
    EXPECT_EQ(Text(0), "");
    EXPECT_EQ(Text(7), "not found");
    EXPECT_EQ(Text(9), "unspecified");
    m_lines.Take();
    EXPECT_EQ(Text(8), std::string(255, 'x'));
    EXPECT_EQ(m_lines.Take().size(), 1u);
    EXPECT_EQ(fq::hyx::jq::GetJQErrorText(7), "not found");
}

TEST_F(ErrorTexts, HaveAWordForAllThatFails)
{
    EXPECT_EQ(Text(7), "Unspecified error occurred.");
    EXPECT_EQ(OneCode(7), "none");
    EXPECT_EQ(GValidateErrorCodes(130), 1000);
}

TEST_F(ErrorTexts, OfTheLanguageHideTheEnglishOnes)
{
    SetJQLanguage(3, "German");
    const std::string errors = kErrors;
    Put(errors + "English/pump-errors.txt", Document(Error(5000, "leaks") + Error(5001, "hidden")));
    Put(errors + "German/PUMP-errors.txt", Document(Error(5000, "tropft")));
    Put(errors + "English/valve.err", Document(Error(5002, "stuck")));
    Put(errors + "English/notes.txt", Document(Error(5003, "no such file")));
    EXPECT_EQ(OneCode(5000), "tropft");
    EXPECT_EQ(OneCode(5001), "none");
    EXPECT_EQ(OneCode(5002), "stuck");
    EXPECT_EQ(OneCode(5003), "none");
}

TEST_F(ErrorTexts, ComeFromTheFoldersOfLibrariesToo)
{
    gAddErrorFolders = [](std::vector<PathRef>* folders) {
        folders->insert(folders->end(), {PathRef(), PathRef("/c/lib/errors", PathRef::kStringUnix)});
    };
    Put("/c/lib/errors/pump.err", Document(Error(5000, "leaks")));
    EXPECT_EQ(ErrorFolders().size(), 9u);
    EXPECT_EQ(OneCode(5000), "leaks");
}

TEST_F(ErrorTexts, ComeFromTheHost)
{
    ASSERT_EQ(SetHostErrorTexts({{5000, "leaks"}, {5000, "drips"}}), kNoErr);
    EXPECT_EQ(OneCode(5000), "drips");
}

TEST_F(ErrorTexts, FillTheArraysThatTheCallerMade)
{
    Put(std::string(kErrors) + "a.err", Document(Family("P", "Pumps") + Error(5, "leaks") + Error(-6, "hot")));
    int32_t number = 0;
    ASSERT_EQ(GGetNumErrorFamilies(&number), 1);
    LStrArrayHandle names = nullptr, displayNames = nullptr, texts = nullptr;
    for (LStrArrayHandle* array : {&names, &displayNames})
        ASSERT_EQ(LStrArrayResize(array, 1), kNoErr);
    ASSERT_EQ(GGetAllErrorFamilies(names, displayNames), 1);
    LStrHandle family = (*names)->elements[0];
    EXPECT_EQ(PtrLenStrCmp(LHStrBuf(family), LHStrLen(family), "P", 1), 0);

    GGetNumErrorCodesInFamily(family, &number);
    ASSERT_EQ(number, 2);
    ASSERT_EQ(LStrArrayResize(&texts, 2), kNoErr);
    auto codes = reinterpret_cast<Int32ArrayHandle>(DSNewHClr(12));
    EXPECT_EQ(GGetErrorCodes(family, codes, texts), 0);  // the two arrays have different sizes
    (*codes)->count = 2;
    EXPECT_EQ(GGetErrorCodes(family, codes, texts), 1);
    EXPECT_EQ((*codes)->elements[1], -6);
    EXPECT_EQ(LHStrLen((*texts)->elements[0]), 5);
    DSDisposeHandle(codes);
    for (LStrArrayHandle* array : {&names, &displayNames, &texts})
        EXPECT_EQ(LStrArrayResize(array, 0), kNoErr);
}

TEST_F(ErrorTexts, AreThereForEveryThread)
{
    Put(std::string(kErrors) + "English/quormex.err", Document(Error(7, "not found")));
    std::vector<std::thread> threads;
    for (int32_t i = 0; i < 8; i++)
        threads.emplace_back([i] {
            for (int32_t round = 0; round < 50; round++)
                EXPECT_EQ(i % 2 ? Text(7) : OneCode(7), "not found");
        });
    for (std::thread& thread : threads)
        thread.join();
}
