/*
 * Checks the resource files on three levels: JQResFile above a store, ResFile objects made by
 * ResFileFactory, and the functions that go by refnum and handle. HandMade builds a file byte by
 * byte and Contents turns an open file into a line of text, so a test can change, damage or
 * interrupt a file and compare the outcome with a string. A DiskStore only refers to its Disk, so
 * the bytes can be opened again with ContentsOf after a save. Sums such as 60 + 52 + 28 are
 * offsets into the bytes of HandMade and have to change with it.
 */
#include "core/memory/MemoryManager.h"
#include "files/resources/JQResFile.h"
#include "files/paths/PathFunctions.h"
#include "files/resources/RFReader.h"
#include "files/resources/ResFile.h"
#include "platform/FileSystem.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "support/Texts.h"
#include <gtest/gtest.h>
#include <sys/stat.h>
#include <cstdlib>
#include <cstring>
#include <random>

namespace {

constexpr QuadChar kType = MakeQuadChar("TYPE"), kOther = MakeQuadChar("OTHR"), kStrings = MakeQuadChar("STR#");

class ResourceManagerRuns : public testing::Environment {
    void SetUp() override { ASSERT_EQ(ResourceManagerService()->Init(), kNoErr); }
};
// The variable exists only so that the registration runs before main. Googletest owns the
// environment and deletes it.
const auto* const gRuns = testing::AddGlobalTestEnvironment(new ResourceManagerRuns);

// A file in memory. Its writes stop at some point, as in a power cut.
struct Disk {
    std::string bytes;
    // Write and SetSize each use one up and fail once none is left. INT32_MAX stands for a disk
    // that doesn't stop.
    int writesLeft = INT32_MAX;
};

// Holds a reference to the disk, which therefore has to outlive the store and the file that owns
// the store.
class DiskStore : public ResFileStore {
public:
    explicit DiskStore(Disk& disk, bool readOnly = false) : m_disk(disk) { isReadOnly = readOnly; }
    uint32_t Size() override { return uint32_t(m_disk.bytes.size()); }
    MgErr Read(uint32_t offset, void* to, uint32_t count) override
    {
        // Compares without adding, because offset + count can wrap around in 32 bits: 0xFFFFFFF0 +
        // 0x20 would be 0x10 and pass.
        if (offset > Size() || count > Size() - offset)
            return kNotResourceFileErr;
        std::memcpy(to, m_disk.bytes.data() + offset, count);
        return kNoErr;
    }
    MgErr Write(uint32_t offset, const void* from, uint32_t count) override
    {
        // A refused write changes nothing, so a cut falls between two writes and not inside one.
        if (m_disk.writesLeft-- <= 0)
            return kDiskFullErr;
        // A write may reach beyond the end. The file then grows, with zeros in a gap.
        if (offset + count > Size())
            m_disk.bytes.resize(offset + count);
        std::memcpy(&m_disk.bytes[offset], from, count);
        return kNoErr;
    }
    MgErr SetSize(uint32_t size) override
    {
        if (m_disk.writesLeft-- <= 0)
            return kDiskFullErr;
        m_disk.bytes.resize(size);
        return kNoErr;
    }
    // Neither Flush nor Close counts as a write, so a cut can't happen there.
    MgErr Flush() override { return kNoErr; }
    MgErr Close() override { return kNoErr; }
    MgErr GetModDate(uint32_t* date, int32_t*) override { return *date = 0, kNoErr; }

private:
    Disk& m_disk;
};

// The words keep the byte order of the machine, since their bytes are copied as they lie in
// memory.
std::string Words(std::initializer_list<uint32_t> words)
{
    std::string bytes;
    for (uint32_t word : words)
        bytes.append(reinterpret_cast<const char*>(&word), 4);
    return bytes;
}

// A resource file with two types, three resources and two names, written byte by byte.
std::string HandMade()
{
    // The header has 32 bytes: 6 of signature, 2 of version, 8 for type and creator, then offset
    // and size of the map and offset and size of the data. The data starts at 32 and takes 28
    // bytes, so the map starts at 60.
    std::string header = "RSRC\r\n" + std::string("\0\3", 2) + "FILEMADE" + Words({32 + 28, 52 + 28 + 60 + 9, 32, 28});
    // Each piece of data has its length in front and is filled up to a multiple of 4, which the
    // length doesn't count. This gives 8, 8 and 12 bytes, so the pieces start at 0, 8 and 16.
    std::string data = Words({3}) + std::string("one\0", 4) + Words({4}) + "four" + Words({5}) + std::string("fives\0\0\0", 8);
    // The map repeats the header and holds the offsets of the type list, 52, and of the names,
    // 140. Counts are stored less one: 1 stands for two types. An entry has five words, among them
    // the id first, the offset of its name second, with 0xFFFFFFFF for no name, and the offset of
    // its data fourth. The first list of entries starts at 28, the next one two entries of 20
    // bytes later, at 68.
    std::string map = header + Words({0, 0, 0, 52, 52 + 28 + 60}) + Words({1, kType, 1, 28, kOther, 0, 28 + 40}) +
                      Words({uint32_t(-7), 0, 0, 0, 0}) + Words({300, 0xFFFFFFFF, 8, 8, 0}) + Words({1, 4, 0, 16, 0}) + "\3abc\4wxyz";
    return header + data + map;
}

std::string DataOf(Resource* resource) { return std::string(reinterpret_cast<const char*>(resource->GetData()), size_t(resource->GetSize())); }

// Goes through types and resources by index, both from 1, and stops at the first resource that
// can't be read, so the text shows how far it got.
std::string Contents(ResFile& file)
{
    std::string text;
    int32_t types = 0, count = 0, id = 0;
    QuadChar type = 0;
    // Room for a length byte and the 255 characters that it can count at most. The name starts
    // behind that byte.
    uint8_t name[256];
    file.RCountTypes(&types);
    for (int32_t t = 1; t <= types; t++) {
        file.RGetIndType(&type, t);
        file.RCount(type, &count);
        for (int32_t i = 1; i <= count; i++) {
            Resource* resource = nullptr;
            if (file.RGetInd(type, i, &resource))
                return text + "<damaged>";
            resource->RGetInfo(&id, nullptr, name);
            text += std::string(reinterpret_cast<char*>(&type), 4) + std::to_string(id) + std::string(reinterpret_cast<char*>(name + 1), name[0]) + "=" + DataOf(resource) + ";";
        }
    }
    return text;
}

// Opens the bytes read-only through a store of its own, as a later program run would find them,
// and gives an error as text, so that one comparison covers both outcomes.
std::string ContentsOf(Disk& disk)
{
    JQResFile file(std::make_unique<DiskStore>(disk, true));
    MgErr err = file.Open();
    return err ? "error " + std::to_string(err) : Contents(file);
}

constexpr char kHandMadeContents[] = "TYPE-7abc=one;TYPE300=four;OTHR1wxyz=fives;";

}  // namespace

TEST(ResourceFile, ReadsAndWritesTheLayout)
{
    Disk made{HandMade()};
    EXPECT_EQ(ContentsOf(made), kHandMadeContents);

    // An empty file is just the header, with map and data both at 32 and of size 0.
    Disk written{"RSRC\r\n" + std::string("\0\3", 2) + "FILEMADE" + Words({32, 0, 32, 0})};
    JQResFile file(std::make_unique<DiskStore>(written));
    ASSERT_EQ(file.Open(), 0);
    EXPECT_EQ(file.RAddPtr("one", 3, kType, -7, PText("abc")), 0);
    EXPECT_EQ(file.RAddPtr("fives", 5, kOther, 1, PText("wxyz")), 0);
    EXPECT_EQ(file.RAddPtr("four", 4, kType, 300, nullptr), 0);
    EXPECT_EQ(file.RAddPtr("x", 1, kType, 300, nullptr), kDuplicateResourceErr);
    Resource* resource = nullptr;
    ASSERT_EQ(file.RGet(kType, 300, &resource), 0);
    EXPECT_EQ(resource->RSetAttrs(kResChanged | kResProtected), 0);
    // The resource is protected, so RRemove refuses it. Other tests clear the attributes first.
    EXPECT_EQ(file.RRemove(resource), kResourceNotFoundErr);
    ASSERT_EQ(file.RCloseFile(), 0);
    // The fives were added before the four but lie behind it here: the layout follows types and
    // ids, not the order of adding.
    EXPECT_EQ(written.bytes, HandMade());
}

TEST(ResourceFile, MayListATypeTwice)
{
    Disk damaged{HandMade()};
    // The map lies at the end of the file, so the last occurrence is the entry in its type list.
    // Now TYPE is listed twice, once with two resources and once with one.
    damaged.bytes.replace(damaged.bytes.rfind(Words({kOther})), 4, Words({kType}));
    JQResFile file(std::make_unique<DiskStore>(damaged, true));
    ASSERT_EQ(file.Open(), 0);
    Resource* resource = nullptr;
    // The search looks only into the first entry for TYPE, which has abc. The name wxyz belongs to
    // the second one.
    EXPECT_EQ(file.RGetNamed(kType, PText("wxyz"), &resource), kResourceNotFoundErr);
    EXPECT_EQ(file.RGetNamed(kType, PText("abc"), &resource), 0);
}

TEST(ResourceFile, SavesWhateverAttributesAreSet)
{
    Disk disk{HandMade()};
    JQResFile file(std::make_unique<DiskStore>(disk));
    ASSERT_EQ(file.Open(), 0);
    ASSERT_EQ(file.RAddPtr("new", 3, kType, 5, nullptr), 0);
    ASSERT_EQ(file.RReplacePtr("uno", 3, kType, -7), 0);
    for (int32_t id : {5, -7}) {
        Resource* resource = nullptr;
        ResAttribute attributes = kResNoAttributes;
        ASSERT_EQ(file.RGet(kType, id, &resource), 0);
        // The caller does not pass kResChanged, yet the resource must keep it. Otherwise the save
        // would not know that there is new data to write, both for the added 5 and for the
        // replaced -7.
        EXPECT_EQ(resource->RSetAttrs(kResProtected), 0);
        EXPECT_EQ(resource->RGetAttrs(&attributes), 0);
        EXPECT_EQ(attributes, kResProtected | kResChanged);
    }
    ASSERT_EQ(file.RCloseFile(), 0);
    // The 5 was added last but stands between -7 and 300, as the resources of a type are in the
    // order of their ids.
    EXPECT_EQ(ContentsOf(disk), "TYPE-7abc=uno;TYPE5=new;TYPE300=four;OTHR1wxyz=fives;");
}

TEST(ResourceFile, KeepsWhatACallerTookTheHandleOf)
{
    Disk disk{HandMade()};
    JQResFile file(std::make_unique<DiskStore>(disk));
    ASSERT_EQ(file.Open(), 0);
    ASSERT_EQ(file.RAddPtr("new", 3, kType, 5, nullptr), 0);
    // The two differ in where their data is: 5 has never been saved, while 300 is already in the
    // file.
    for (int32_t id : {5, 300}) {
        Resource* resource = nullptr;
        ASSERT_EQ(file.RGet(kType, id, &resource), 0);
        UHandle taken = resource->GetSharedDSHandle();
        // From here on the handle belongs to the test, which disposes of it at once. The save
        // below has to manage without it and still write the data.
        ASSERT_EQ(resource->DetachHandle(), 0);
        EXPECT_EQ(DSDisposeHandle(taken), 0);
    }
    ASSERT_EQ(file.RReplacePtr("longer than before", 18, kType, -7), 0);  // so that the other resources move
    ASSERT_EQ(file.RCloseFile(), 0);
    EXPECT_EQ(ContentsOf(disk), "TYPE-7abc=longer than before;TYPE5=new;TYPE300=four;OTHR1wxyz=fives;");
}

TEST(ResourceFile, GoesOnInMemoryThatItsCallerOwns)
{
    const std::string made = HandMade();
    UHandle data = nullptr, taken = nullptr;
    ResFile* file = nullptr;
    ASSERT_EQ(DSCopyBlockToHandle(&data, made.data(), uint32_t(made.size())), 0);
    ASSERT_EQ(ResFileFactory::ROpenMemFile(data, kFMReadWrite, &file, nullptr, nullptr), 0);
    // The test now owns the handle, but the file goes on working in it, so neither closing nor
    // deleting the file may dispose of it. Ownership can be given away once; the second call
    // fails.
    ASSERT_EQ(file->RGetUHandleOwnership(&taken), 0);
    EXPECT_EQ(taken, data);
    EXPECT_EQ(file->RGetUHandleOwnership(&taken), kFailureErr);
    EXPECT_EQ(Contents(*file), kHandMadeContents);
    ASSERT_EQ(file->RAddPtr("new", 3, kType, 5, nullptr), 0);
    ASSERT_EQ(file->RCloseFile(), 0);
    delete file;

    // The handle is followed only now, after the save, because its block may have moved when the
    // file grew.
    Disk left{{reinterpret_cast<char*>(*data), DSGetHandleSize(data)}};
    EXPECT_EQ(ContentsOf(left), "TYPE-7abc=one;TYPE5=new;TYPE300=four;OTHR1wxyz=fives;");
    EXPECT_EQ(DSDisposeHandle(data), 0);
}

TEST(ResourceFile, ReadsItselfAtTheEndOfAnotherFile)
{
    // The word at the end says how many bytes lie in front of the resource file, here the 7
    // letters of "program". Such a file can be read but not opened for writing.
    Disk disk{"program" + HandMade() + Words({7})};
    EXPECT_EQ(ContentsOf(disk), kHandMadeContents);
    JQResFile writable(std::make_unique<DiskStore>(disk));
    EXPECT_EQ(writable.Open(), kNotResourceFileErr);
}

TEST(ResourceFile, RefusesDamage)
{
    // Each case overwrites one word. Read from the high byte down, 0x0D0A0004 keeps the line ends
    // and makes the version 4. Damage to the header or the map is noticed by Open; a wrong data
    // offset or length shows only when the resource is read. Name offset 8 hits the z of wxyz,
    // whose code 122 is then taken for a length and leads beyond the end.
    struct { const char* what; size_t at; uint32_t word; const char* result; } cases[] = {
        {"signature", 0, 1, "error 13"}, {"version 4", 4, 0x0D0A0004, "error 122"}, {"line ends", 4, 0x0A0A0003, "error 13"},
        {"map offset", 16, 0xFFFFFFF0, "error 6"}, {"map size", 20, 0xFFFFFFFF, "error 6"}, {"data size", 28, 0xFFFFFFFF, "error 6"},
        {"types", 60 + 52, 0x7FFFFFFF, "error 6"}, {"count", 60 + 60, 0x10000000, "error 6"},
        {"list offset", 60 + 64, 0xFFFFFFFC, "error 6"}, {"name", 60 + 52 + 28 + 4, 8, "error 6"},
        {"data offset", 60 + 52 + 28 + 12, 28, "<damaged>"}, {"length", 32, 0xFFFFFFFF, "<damaged>"},
    };
    for (auto& c : cases) {
        Disk disk{HandMade()};
        std::memcpy(&disk.bytes[c.at], &c.word, 4);
        EXPECT_EQ(ContentsOf(disk), c.result) << c.what;
    }
    // Four bytes are fewer than the 32 of a header, which is another error than a wrong signature.
    Disk shortFile{"RSRC"};
    EXPECT_EQ(ContentsOf(shortFile), "error 4");
}

TEST(ResourceFile, AnInterruptedSaveLeavesTheOldOrTheNewFile)
{
    const std::string newContents = "TYPE-7abc=much longer than it was before;OTHR1wxyz=fives;NEWT128=new;";
    // Cuts the save after 0, 1, 2 and more writes until one gets through, so every point between
    // two writes has its turn.
    for (int writes = 0;; writes++) {
        Disk disk{HandMade()};
        JQResFile file(std::make_unique<DiskStore>(disk));
        ASSERT_EQ(file.Open(), 0);
        Resource* four = nullptr;
        ASSERT_EQ(file.RGet(kType, 300, &four), 0);
        // The entry for 300 carries the attribute word 8 and is protected, so RRemove would refuse
        // it without this.
        ASSERT_EQ(four->RSetAttrs(kResNoAttributes), 0);
        ASSERT_EQ(file.RRemove(four), 0);
        const std::string text = "much longer than it was before";
        ASSERT_EQ(file.RReplacePtr(text.data(), int32_t(text.size()), kType, -7), 0);
        ASSERT_EQ(file.RAddPtr("new", 3, MakeQuadChar("NEWT"), 128, nullptr), 0);

        // Set only after opening and editing, so that the cut hits the save and nothing else.
        disk.writesLeft = writes;
        MgErr err = file.RUpdateFile();
        std::string left = ContentsOf(disk);
        EXPECT_TRUE(left == kHandMadeContents || left == newContents) << writes << " writes left a damaged file: " << left;
        EXPECT_EQ(Contents(file), newContents) << writes;  // changes that aren't saved stay in memory
        disk.writesLeft = INT32_MAX;
        // The same file object tries again after the failure and must end with the new contents,
        // however much the first try had written.
        EXPECT_EQ(file.RUpdateFile(), 0);
        EXPECT_EQ(ContentsOf(disk), newContents) << writes;
        if (!err)
            break;
        // Ends the test if the save never succeeds; otherwise the loop would have no end.
        ASSERT_LT(writes, 50);
    }
}

TEST(ResourceFile, ASaveWithoutMemoryMixesNothingUp)
{
    const std::string newContents = "TYPE-7abc=much longer than it was before;TYPE300=four;OTHR1wxyz=fives;NEWT128=new;";
    const std::string made = HandMade(), text = "much longer than it was before";
    for (bool inMemory : {false, true})
        ForEachFailingAllocation([&] {
            // Switches the refusals off while the file is prepared, so that only RUpdateFile meets
            // a failing allocation. They are switched off again for the checks, which need memory
            // too, and restored at the end for ForEachFailingAllocation.
            auto refuse = std::exchange(gAllocRefuseProc, nullptr);
            Disk disk{made};
            UHandle data = nullptr;
            EXPECT_EQ(DSCopyBlockToHandle(&data, made.data(), uint32_t(made.size())), 0);
            JQResFile file(inMemory ? HandleStore(data, false) : std::make_unique<DiskStore>(disk));
            EXPECT_EQ(file.Open(), 0);
            EXPECT_EQ(file.RReplacePtr(text.data(), int32_t(text.size()), kType, -7), 0);
            EXPECT_EQ(file.RAddPtr("new", 3, MakeQuadChar("NEWT"), 128, nullptr), 0);
            gAllocRefuseProc = refuse;
            const MgErr err = file.RUpdateFile();
            refuse = std::exchange(gAllocRefuseProc, nullptr);
            EXPECT_TRUE(err == kNoErr || err == kMemErr) << err;
            EXPECT_EQ(Contents(file), newContents) << (inMemory ? "in memory" : "on disk");
            EXPECT_EQ(file.RUpdateFile(), 0);
            // On disk the handle was not used, so the test disposes of it. In memory it was passed
            // to the store.
            if (!inMemory) {
                DSDisposeHandle(data);
                EXPECT_EQ(ContentsOf(disk), newContents);
            }
            gAllocRefuseProc = refuse;
            return err == kNoErr;
        });
}

TEST(ResourceFile, RemovesOneOfTwoWithTheSameId)
{
    Disk disk{HandMade()};
    const uint32_t same = 300;
    // Turns the id -7 of the first entry into 300. RAddPtr refuses a duplicate, so two equal ids
    // can only come from the bytes of a file.
    std::memcpy(&disk.bytes[60 + 52 + 28], &same, 4);
    JQResFile file(std::make_unique<DiskStore>(disk));
    Resource* first = nullptr;
    ASSERT_EQ(file.Open(), 0);
    ASSERT_EQ(file.RGet(kType, 300, &first), 0);
    EXPECT_EQ(first->RSetAttrs(kResNoAttributes), 0);
    // RGet gave the first of the two, with the data "one". The removal must go by this resource
    // and not by its id, or "four" could be lost.
    EXPECT_EQ(file.RRemove(first), 0);
    EXPECT_EQ(Contents(file), "TYPE300=four;OTHR1wxyz=fives;");
}

TEST(ResourceFile, SurvivesRandomDamage)
{
    // The seed is fixed, so a failure comes back in the next run.
    std::mt19937 random(4711);
    for (Rounds rounds(2000); rounds.GoOn();) {
        Disk disk{HandMade()};
        for (int changes = 1 + int(random() % 4); changes > 0; changes--)
            disk.bytes[random() % disk.bytes.size()] = char(random() % 3 ? random() : 0xFF);
        // In about one round of five the file is also cut short. The result doesn't matter, only
        // that reading comes to an end without a crash.
        disk.bytes.resize(disk.bytes.size() - (random() % 5 ? 0 : random() % disk.bytes.size()));
        (void)ContentsOf(disk);
    }
}

TEST(ResourceManager, ServesByRefnumAndHandle)
{
    PathRef path("/c/r.rsc", PathRef::kStringUnix);
    int32_t refnum = 0, size = 0;
    UHandle handle = nullptr, added = nullptr;
    ASSERT_EQ(RCreateFile(&path, 0, MakeQuadChar("MADE"), MakeQuadChar("FILE"), 0), 0);
    EXPECT_EQ(RCreateFile(&path, 0, 0, 0, 0), kExistsErr);
    ASSERT_EQ(ROpenFile(&path, kFMReadWrite, &refnum, nullptr, nullptr), 0);
    // A list of strings: two bytes for the count 2, then each string behind its length byte, 2 + 4
    // + 6 = 12 bytes in all.
    ASSERT_EQ(DSCopyBlockToHandle(&added, "\0\2\3one\5three", 12), 0);
    EXPECT_EQ(RAdd(added, refnum, kStrings, 7, nullptr), 0);
    EXPECT_EQ(RGet(refnum, kStrings, 7, &handle), 0);
    // RAdd takes over the handle itself and makes no copy, so RGet gives the same one back.
    EXPECT_EQ(handle, added);
    EXPECT_EQ(RAdd(handle, refnum, kStrings, 8, nullptr), kDuplicateResourceErr);  // the handle already belongs to a resource
    EXPECT_EQ(RSize(handle, &size), 0);
    EXPECT_EQ(size, 12);
    EXPECT_EQ(RRelease(handle), kArgErr);  // the resource isn't saved yet
    EXPECT_EQ(RDetach(handle), kResourceNotFoundErr);
    EXPECT_EQ(RCloseFile(refnum), 0);
    EXPECT_EQ(RCloseFile(refnum), kNotResourceFileErr);
    // Closing the file ends the resources that were found by their handles, so the old handle is
    // unknown now.
    EXPECT_EQ(RChanged(added), kResourceNotFoundErr);

    PathRef missing("/c/" + std::string(1100, 'n'), PathRef::kStringUnix);
    EXPECT_EQ(ROpenFile(&missing, kFMReadOnly, &refnum, nullptr, nullptr), kNotFoundErr);

    QuadChar type = 0, creator = 0;
    EXPECT_EQ(RGetFileTypeAndCreator(&path, &type, &creator), 0);
    EXPECT_EQ(type, MakeQuadChar("FILE"));
    EXPECT_EQ(creator, MakeQuadChar("MADE"));

    const PathRef pipe("/c/pipe", PathRef::kStringUnix);  // a pipe without a writer
    // mkfifo goes straight to the system and needs the real place, which is the path below
    // RootFolder().
    ASSERT_EQ(mkfifo((RootFolder() + "/c/pipe").c_str(), 0600), 0);
    // Opening a pipe for reading normally waits for a writer, and here none will come. The call
    // has to fail instead of hanging.
    EXPECT_EQ(ROpenFile(&pipe, kFMReadOnly, &refnum, nullptr, nullptr), kIOErr);
    EXPECT_EQ(RGetFileTypeAndCreator(&pipe, &type, &creator), kIOErr);

    std::string text;
    ASSERT_EQ(ROpenFile(&path, kFMReadOnly, &refnum, nullptr, nullptr), 0);
    // The strings are counted from 1, so 0 is as wrong as 3, the first index beyond the end.
    struct { int32_t index; MgErr result; const char* text; } strings[] = {{1, 0, "one"}, {2, 0, "three"}, {3, kResourceNotFoundErr, ""}, {0, kResourceNotFoundErr, ""}};
    for (auto& c : strings) {
        text.clear();
        EXPECT_EQ(RGetIndStringToStdString(refnum, &text, 7, c.index), c.result) << c.index;
        EXPECT_EQ(text, c.text);
    }
    ASSERT_EQ(RGet(refnum, kStrings, 7, &handle), 0);
    EXPECT_EQ(RChanged(handle), kPermissionErr);
    EXPECT_EQ(RRemove(handle, refnum), kPermissionErr);
    // Unlike a change or a removal, detaching is allowed in a read-only file. The handle then
    // belongs to the test, which has to dispose of it.
    EXPECT_EQ(RDetach(handle), 0);
    EXPECT_EQ(DSGetHandleSize(handle), 12u);
    EXPECT_EQ(DSDisposeHandle(handle), 0);
    EXPECT_EQ(RGetIndStringToStdString(12345, &text, 7, 1), kResourceNotFoundErr);

    // Starts with a path, so that the null afterwards shows that a failed RGetPath leaves none
    // behind.
    Path inFile = FEmptyPath(nullptr);
    EXPECT_EQ(RGetPath(refnum, kStrings, 99, &inFile), kResourceNotFoundErr);
    EXPECT_EQ(inFile, nullptr);

    int32_t chain = 0, exists = 0;
    ASSERT_EQ(RChain(&refnum, 1, &chain), 0);
    EXPECT_EQ(RExists(chain, kStrings, 7, &exists), 0);
    // A chain can be searched with RExists but is no file whose resources could be counted.
    EXPECT_EQ(RCount(chain, kStrings, &size), kNotResourceFileErr);
    EXPECT_EQ(RDisposeFile(chain), 0);
    // Disposing of the chain leaves its files open, so this refnum is still valid and has to be
    // closed by itself.
    EXPECT_EQ(RCloseFile(refnum), 0);
}

TEST(ResourceManager, GivesRemovedResourcesToTheCaller)
{
    ResFile* file = nullptr;
    UHandle handle = nullptr, image = nullptr;
    ASSERT_EQ(ResFileFactory::RCreateMemFile(&file, MakeQuadChar("MADE"), MakeQuadChar("FILE")), 0);
    int32_t refnum = RMapResFile(file);
    ASSERT_EQ(file->RAddPtr("kept", 4, kType, 1, nullptr), 0);
    ASSERT_EQ(file->RAddPtr("gone", 4, kType, 2, nullptr), 0);
    ASSERT_EQ(RGet(refnum, kType, 2, &handle), 0);
    EXPECT_EQ(RRemove(handle, refnum), 0);
    // The removed resource is gone from the file, but its handle lives on with its data and is now
    // the caller's to dispose of.
    EXPECT_EQ(std::string(reinterpret_cast<char*>(*handle), 4), "gone");
    EXPECT_EQ(DSDisposeHandle(handle), 0);

    ASSERT_EQ(file->RGetMemFileHandle(&image), 0);
    EXPECT_EQ(file->RGetUHandleOwnership(&handle), kFailureErr);
    // Closing by refnum also ends the mapped object, so there is no delete here. The image from
    // RGetMemFileHandle outlasts it and is opened next.
    EXPECT_EQ(RCloseFile(refnum), 0);
    ResFile* copy = nullptr;
    ASSERT_EQ(ResFileFactory::ROpenMemFile(image, kFMReadOnly, &copy, nullptr, nullptr), 0);
    EXPECT_EQ(Contents(*copy), "TYPE1=kept;");
    // The search for a free id starts at 128, although lower ids such as 2 are free as well.
    EXPECT_EQ(copy->RUniqueID(kType), 128);
    delete copy;
}

TEST(ResourceManager, LeavesWhatItCantOpenToTheCaller)
{
    ResFile* file = nullptr;
    UHandle image = nullptr;
    ASSERT_EQ(ResFileFactory::RCreateMemFile(&file, MakeQuadChar("MADE"), MakeQuadChar("FILE")), 0);
    ASSERT_EQ(file->RAddPtr("kept", 4, kType, 1, nullptr), 0);
    ASSERT_EQ(file->RGetMemFileHandle(&image), 0);
    delete file;
    ForEachFailingAllocation([&] {
        UHandle copy = nullptr;
        // Without the copy there is nothing to open, so the round counts as failed.
        if (DSCopyHandle(&copy, image))
            return false;
        int32_t refnum = 0;
        // On success the file has taken over the copy, and closing it is enough.
        if (!ROpenMemFile(copy, kFMReadOnly, &refnum, nullptr, nullptr))
            return !RCloseFile(refnum);
        // After a failure the copy is still the caller's. The disposal would not succeed if
        // ROpenMemFile had already done it.
        EXPECT_EQ(DSDisposeHandle(copy), kNoErr);
        return false;
    });
    EXPECT_EQ(DSDisposeHandle(image), kNoErr);
}

// Another component, compiled separately, provides files from its cache. It relies on this order of arguments and results.
static const std::string gCached = HandMade();
// Knows a single name, compared with the last element of the path, and declines others by
// returning false. The data pointer leads into gCached, which lives until the program ends, so the
// bytes stay valid while a file reads them.
static bool ServeFromCache(const PathRef& path, File* file, uint32_t* note, const uint8_t** data, uint32_t* size)
{
    if (path.Name() != "cached.rsc")
        return false;
    *file = File{};
    *note = 7;
    *data = reinterpret_cast<const uint8_t*>(gCached.data());
    *size = uint32_t(gCached.size());
    return true;
}

TEST(ResourceFile, MayLieInAnotherComponentsCache)
{
    // The hook is global, so the test takes it out again at its end; files opened later would be
    // looked up here too.
    g_isFileAlreadyInCachePtr = ServeFromCache;
    const auto open = [](const char* name, int32_t mode, ResFile** file) {
        const PathRef path(std::string("/c/nowhere/") + name, PathRef::kStringUnix);
        return ResFileFactory::ROpenFile(&path, FileOpenMode(mode), file, nullptr, nullptr);
    };
    ResFile* file = nullptr;
    ASSERT_EQ(open("cached.rsc", 1, &file), kNoErr);
    EXPECT_EQ(Contents(*file), kHandMadeContents);
    EXPECT_EQ(file->RCloseFile(), kNoErr);
    delete file;
    EXPECT_EQ(open("cached.rsc", 0, &file), kNotFoundErr) << "a file that exists only in the cache was opened for writing";
    // The hook declines this name, so the file is looked for on disk and not found.
    EXPECT_EQ(open("other.rsc", 1, &file), kNotFoundErr);
    g_isFileAlreadyInCachePtr = nullptr;
}
