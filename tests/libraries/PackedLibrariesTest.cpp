// Packed libraries: files that contain a library with all its members.
#include "libraries/LibraryTesting.h"
#include "loading/containers/ArchiveComponent.h"
#include "loading/containers/ArchiveEdit.h"
#include "loading/containers/ContainerPaths.h"
#include "loading/containers/PackedLibraryAccess.h"
#include "loading/containers/PackedLibraryFile.h"
#include "loading/containers/PackedLibraryPaths.h"
#include "support/DamagedBytes.h"
#include "support/PackedFile.h"

namespace {

class PackedLibraries : public LibraryTest {
protected:
    PackedLibraries() { EXPECT_EQ(StartArchives(), kNoErr); }
    ~PackedLibraries() override
    {
        for (const LinkObjWatcher& object : WatchLinkObjs(kLinkBaseType))
            if (object.Get())
                (void)object.Get()->RemoveNoRecurse();
        StopArchives();
    }

    static void PutPacked(const std::string& path, const ZipImage& zip, char os = 14) { Put(path, PackedFile{zip, "", os}.Bytes()); }

private:
    const ContainerPaths m_paths;
};

TEST_F(PackedLibraries, Load)
{
    PutPacked("/c/Motor.jqlibp",
              ZipImage()
                  .Add(kEmbeddedDescription, File(Property("FQ.Lib.Description", "packed") + Item("Sub.kq", "KQ", "", "Drivers/Sub.kq") +
                                                  Item("In.jqlib", "Library", "", "Deep/In.jqlib")))
                  .Add("Drivers/Sub.kq", "no unit", ":Sub.kq")
                  .Add("Deep/In.jqlib", File(Property("FQ.Lib.ContainingLib", "Motor.jqlibp") + Item("x.txt", "Document", "", "../x.txt")), ":In.jqlib"));
    JQLibrary* const library = Load("Motor.jqlibp", "/c/Motor.jqlibp");
    ASSERT_TRUE(library) << m_err;
    EXPECT_TRUE(library->IsJQLibp());
    EXPECT_EQ(library->Description(), "packed");
    const auto* const unit = static_cast<const LibraryDocItem*>(library->FindKQItem(Ident("Motor.jqlibp:Sub.kq")));
    ASSERT_TRUE(unit);
    EXPECT_EQ(unit->GetIdentity().GetPath()->ToString(PathRef::kStringUnix), "/c/Motor.jqlibp/Drivers/Sub.kq");
    EXPECT_FALSE(unit->GetLinkRef()->ConsentsToPurgeRefee());
    EXPECT_TRUE(unit->GetLinkRef()->HasFlags(kRefLoadTried)) << "a packed library must load its members at once";
    LinkObj* const inner = LinkObjFindByName(Ident("Motor.jqlibp:In.jqlib"), JQLibrary::kType);
    ASSERT_TRUE(inner);
    EXPECT_FALSE(inner->IsJQLibp());
    EXPECT_EQ(FindLoadedPackedLibrary("Motor.jqlibp", nullptr), library);
}

// Loading a library inside a packed one loads the packed library first.
TEST_F(PackedLibraries, ComeWithWhatLiesInThem)
{
    PutPacked("/c/Motor.jqlibp", ZipImage()
                                     .Add(kEmbeddedDescription, File(Item("In.jqlib", "Library", "", "Deep/In.jqlib")))
                                     .Add("Deep/In.jqlib", File(Property("FQ.Lib.ContainingLib", "Motor.jqlibp")), ":In.jqlib"));
    JQLibrary* const inner = Load("Motor.jqlibp:In.jqlib", "/c/Motor.jqlibp/Deep/In.jqlib");
    ASSERT_TRUE(inner) << m_err;
    JQLibrary* container = nullptr;
    EXPECT_EQ(inner->CheckContainingLibrary(LinkObj::kNearestLibrary, &container, nullptr), LinkObj::kInLibrary);
    ASSERT_TRUE(container);
    EXPECT_TRUE(container->IsJQLibp());
    EXPECT_EQ(Load("Motor.jqlibp:None.jqlib", "/c/Motor.jqlibp/Deep/None.jqlib"), nullptr);
    EXPECT_EQ(m_err, kNotFoundErr);

    EXPECT_EQ(container->RemoveRecurse(), kNoErr);
    EXPECT_EQ(Load("Motor.jqlibp:None.jqlib", "/c/Motor.jqlibp/Deep/None.jqlib"), nullptr);
    EXPECT_EQ(FindLoadedPackedLibrary("Motor.jqlibp", nullptr), nullptr) << "the packed library wasn't unloaded after the failure";
}

TEST_F(PackedLibraries, RefuseWhatIsNotForHere)
{
    PutPacked("/c/Other.jqlibp", ZipImage().Add(kEmbeddedDescription, File("")), 16);
    EXPECT_EQ(Load("Other.jqlibp", "/c/Other.jqlibp"), nullptr);
    EXPECT_EQ(m_err, kOtherPlatformErr);
    PutPacked("/c/Old.jqlibp", ZipImage().Add(kEmbeddedDescription, File("", "10007000")));
    EXPECT_EQ(Load("Old.jqlibp", "/c/Old.jqlibp"), nullptr);
    EXPECT_EQ(m_err, kOlderPackedLibraryErr);
    Put("/c/Bad.jqlibp", File(""));
    EXPECT_EQ(Load("Bad.jqlibp", "/c/Bad.jqlibp"), nullptr);
    EXPECT_NE(m_err, kNoErr);
}

// A damaged file gives an error, or a library that can be closed again. Afterwards, the sound file is still loaded completely.
TEST_F(PackedLibraries, AreRefusedOrWholeWhenTheirFilesAreDamaged)
{
    const std::string sound = PackedFile{ZipImage()
                                             .Add(kEmbeddedDescription, File(Item("Sub.kq", "KQ", "", "Drivers/Sub.kq") + Item("In.jqlib", "Library", "", "Deep/In.jqlib")))
                                             .Add("Drivers/Sub.kq", "no unit", ":Sub.kq")
                                             .Add("Deep/In.jqlib", File(Property("FQ.Lib.ContainingLib", "Motor.jqlibp")), ":In.jqlib"),
                                         ""}
                                  .Bytes();
    const size_t before = WatchLinkObjs(kLinkBaseType).size();
    const auto load = [&](const std::string& bytes) {
        m_load.Get()->failedFiles.Clear();
        Put("/c/Motor.jqlibp", bytes);
        JQLibrary* const library = Load("Motor.jqlibp", "/c/Motor.jqlibp");
        EXPECT_NE(library == nullptr, m_err == kNoErr);
        const bool isLoaded = library, hasAll = library && WatchLinkObjs(kLinkBaseType).size() == before + 2;
        if (library) {
            EXPECT_EQ(library->RemoveRecurse(), kNoErr);
        }
        EXPECT_EQ(WatchLinkObjs(kLinkBaseType).size(), before);
        m_lines.Take();
        return std::pair(isLoaded, hasAll);
    };
    int32_t tried = 0;
    ForEachDamage(sound, [&](const std::string& damaged, Damage damage) {
        EXPECT_FALSE(load(damaged).first && damage == Damage::kCutOff);
        if (++tried % 20 == 0) {
            EXPECT_TRUE(load(sound).second);
        }
    });
}

}  // namespace
