/*
 * Checks the two stores behind ConfigOperationsInterface, one on an INI file and one on a map in
 * memory, first with the same calls and then for what is particular to each. Both hand texts
 * through as they are, so quotes come back as they were written. Calls that name no section use
 * the default one, which can be changed later. The file cases also compare the text on the disk,
 * because the store has to notice changes made by others and must not write without need.
 */
#include "config/ConfigOperations.h"
#include "ConfigServices.h"
#include "support/DebugLines.h"
#include <gmock/gmock.h>

using testing::ElementsAre;
using testing::IsEmpty;

namespace {

class ConfigOperations : public ConfigServices {
protected:
    // Each call makes a new store, so what is read through it has to come from the disk and not
    // from an earlier store.
    static std::unique_ptr<ConfigOperationsInterface> OnFile(const std::string& path = "/c/fq-rt.ini")
    {
        return std::make_unique<FQINIConfigOperations>(PathRef(path, PathRef::kStringUnix), "jqrt");
    }

    // Returns the error and the key's text, or "" if there is no such key.
    static std::string Read(ConfigOperationsInterface& store, const std::string& key)
    {
        std::string text;
        const MgErr err = store.ReadKey(key, &text);
        // The two parts are simply put together: "02" is error 0 with the text 2, and "53" is
        // error 53 with no text.
        return err == kConfigNotSetErr ? "" : std::to_string(err) + text;
    }
};

TEST_F(ConfigOperations, BothStoresDoTheSame)
{
    const std::unique_ptr<ConfigOperationsInterface> stores[] = {OnFile(),
                                                                 std::make_unique<MemoryMapConfigOperations>("jqrt")};
    for (const auto& store : stores) {
        EXPECT_EQ(Read(*store, "b"), "");
        EXPECT_EQ(store->WriteKey("b", "1"), kNoErr);
        EXPECT_EQ(store->WriteKey("a.x", "\"two words\""), kNoErr);
        EXPECT_EQ(store->WriteKey("other", "b", "3"), kNoErr);
        EXPECT_EQ(store->WriteKey("b", "2"), kNoErr);
        EXPECT_EQ(Read(*store, "b"), "02");
        EXPECT_EQ(Read(*store, "a.x"), "0\"two words\"");
        EXPECT_TRUE(store->KeyExists("other", "b"));
        EXPECT_FALSE(store->KeyExists("other", "a.x"));

        std::vector<std::string> names;
        EXPECT_EQ(store->GetKeyNames(&names), kNoErr);
        // The order is left open because the stores differ: the map sorts its names, while the
        // file keeps the order in which they were written.
        EXPECT_THAT(names, testing::UnorderedElementsAre("b", "a.x"));
        store->SetDefaultSectionName("other");
        // The plain name "b" now means the one in "other", so the removal below has to name
        // "jqrt".
        EXPECT_EQ(Read(*store, "b"), "03");
        EXPECT_EQ(store->RemoveKey("jqrt", "b"), kNoErr);
        EXPECT_FALSE(store->KeyExists("jqrt", "b"));

        std::string text;
        EXPECT_EQ(store->ReadKey("s", "", &text), kArgErr);
        EXPECT_EQ(store->ReadKey("s", "k", nullptr), kArgErr);
        EXPECT_EQ(store->WriteKey("s", "", "x"), kArgErr);
        EXPECT_EQ(store->RemoveKey("s", ""), kArgErr);
        EXPECT_EQ(store->GetKeyNames("s", nullptr), kArgErr);
        EXPECT_EQ(store->GetSectionNames(nullptr), kArgErr);
    }
}

TEST_F(ConfigOperations, SectionsInMemoryArePartsOfNames)
{
    // With an empty default section, names are stored as they are given, and the part before the
    // dot serves as the section: key "a" in "S" is the same entry as "S.a".
    MemoryMapConfigOperations memory("");
    ConfigOperationsInterface& store = memory;
    for (const char* key : {"b", "a"})
        EXPECT_EQ(store.WriteKey("S", key, key), kNoErr);
    EXPECT_EQ(store.WriteKey("T", "c", ""), kNoErr);
    EXPECT_EQ(store.WriteKey("bare", ""), kNoErr);
    std::vector<std::string> sections, keys, all;
    EXPECT_EQ(store.GetSectionNames(&sections), kNoErr);
    EXPECT_EQ(store.GetKeyNames("S", &keys), kNoErr);
    EXPECT_EQ(store.GetKeyNames(&all), kNoErr);
    // Sections are listed once for each key, so "S" comes twice for its two keys. "bare" has no
    // dot and adds none.
    EXPECT_THAT(sections, ElementsAre("S", "S", "T"));
    EXPECT_THAT(keys, ElementsAre("a", "b"));
    EXPECT_THAT(all, ElementsAre("S.a", "S.b", "T.c", "bare"));
    EXPECT_EQ(Read(store, "S.a"), "0a");
    // A missing key is an error here, whereas the file store reports success for it.
    EXPECT_EQ(store.RemoveKey("S.c"), kConfigNotSetErr);
}

TEST_F(ConfigOperations, FollowsTheFile)
{
    const auto store = OnFile();
    // The old entry shows further down that a successful call replaces what the vector held.
    std::vector<std::string> names{"old"};
    // Listing and removing need a file, and say so if there is none.
    EXPECT_EQ(store->GetKeyNames(&names), kNotFoundErr);
    EXPECT_EQ(store->RemoveKey("a"), kNotFoundErr);
    PutPrefs("[jqrt]\na=1\n");
    EXPECT_EQ(Read(*store, "a"), "01");
    PutPrefs("[jqrt]\na=2\n");  // the file's time may stay the same: it counts whole seconds
    EXPECT_EQ(Read(*store, "a"), "02");
    // Nothing changes, so nothing is written. A write would have turned the LF into CRLF.
    EXPECT_EQ(store->RemoveKey("b"), kNoErr);
    EXPECT_EQ(GetPrefs(), "[jqrt]\na=2\n");  // the file has not been written again
    EXPECT_EQ(store->GetSectionNames(&names), kNoErr);
    EXPECT_THAT(names, ElementsAre("jqrt"));

    std::filesystem::remove(PrefFile());
    EXPECT_EQ(Read(*store, "a"), "");
    // The read above goes by the missing file, but the store still has the contents it loaded
    // last. The write therefore brings a=2 back together with b=3.
    EXPECT_EQ(store->WriteKey("b", "3"), kNoErr);
    EXPECT_EQ(GetPrefs(), "[jqrt]\r\na=2\r\nb=3\r\n");
}

TEST_F(ConfigOperations, GivesKeysWithoutASectionItsOwn)
{
    PutPrefs("; mine\na=1\n");
    // Even this read writes to the file: keys that stand before any section are moved into the
    // default section, and the result is saved.
    EXPECT_EQ(Read(*OnFile(), "a"), "01");
    EXPECT_EQ(GetPrefs(), "[jqrt]\r\n; mine\r\na=1\r\n\r\n");
    // Once the file has a section of its own, loose keys stay where they are. They aren't found,
    // and the file isn't touched.
    PutPrefs("a=1\n[other]\nb=2\n");
    EXPECT_EQ(Read(*OnFile(), "a"), "");
    EXPECT_EQ(GetPrefs(), "a=1\n[other]\nb=2\n");
}

TEST_F(ConfigOperations, MakesTheFolders)
{
    EXPECT_EQ(OnFile("/c/new/deep/prefs.ini")->WriteKey("a", ""), kNoErr);
    // An empty text is stored as a pair of quotes, and this store returns the quotes too.
    EXPECT_EQ(Read(*OnFile("/c/new/deep/prefs.ini"), "a"), "0\"\"");
}

TEST_F(ConfigOperations, ReportsWhatFailsAndLosesNothing)
{
    DebugLines lines;
    const auto store = OnFile();
    PutPrefs("[jqrt]\na=1\n");
    EXPECT_EQ(store->WriteKey("b", "1\nRTTarget.ApplicationPath=/c/evil"), kArgErr);
    // The length is given so that the zero byte becomes part of the value, which makes it unfit
    // for the file.
    EXPECT_EQ(store->WriteKey("b", std::string("1\0", 2) + "2"), kArgErr);
    EXPECT_EQ(store->WriteKey("b=c", "1"), kArgErr);

    std::filesystem::permissions(PrefFile(), std::filesystem::perms::owner_read);
    EXPECT_EQ(store->WriteKey("a", "2"), kPermissionErr);
    // The refused value must not stay in the store's copy. Otherwise 2 would be read here although
    // the file has 1.
    EXPECT_EQ(Read(*store, "a"), "01");
    EXPECT_EQ(store->RemoveKey("a"), kPermissionErr);
    EXPECT_EQ(Read(*store, "a"), "01");
    EXPECT_EQ(GetPrefs(), "[jqrt]\na=1\n");
    EXPECT_THAT(lines.Take(), IsEmpty());

    std::filesystem::permissions(PrefFile(), std::filesystem::perms::owner_all);
    // The file now starts with the byte order mark of UTF-16, which the store doesn't read.
    PutPrefs("\xFF\xFE[");
    for (int i = 0; i < 2; i++) {  // the second reading doesn't report the error again
        EXPECT_EQ(Read(*store, "a"), "53");
        // Writing is refused as well, since it would replace contents that the store couldn't
        // load.
        EXPECT_EQ(store->WriteKey("a", "2"), kNotSupportedErr);
    }
    EXPECT_THAT(lines.Take(), ElementsAre(DebugLine{kDWarnInternal, "Cannot read the settings in /c/fq-rt.ini: error 53"}));
    EXPECT_EQ(GetPrefs(), "\xFF\xFE[");
}

}  // namespace
