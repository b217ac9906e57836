// Programs use files, folders and datalogs together in random order, and the results are compared with a plain tree. Sometimes memory is
// short while they read or write.
#include "core/JQExcept.h"
#include "services/files/ByteStreams.h"
#include "services/files/Datalogs.h"
#include "services/files/FilePositions.h"
#include "services/files/FilesFixture.h"
#include "services/files/Folders.h"
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "types/kinds/containers/DataCopy.h"
#include "types/kinds/containers/TDArray.h"
#include <algorithm>
#include <chrono>
#include <map>
#include <random>
#include <set>

namespace {

enum class Kind { kFolder, kText, kLog };

// A file or folder as the model sees it. Only folders fill "inside", only texts fill "text" and
// only datalogs fill "records". Nodes are shared, so a file that is deleted or replaced while open
// keeps its contents for the refnums that still use it.
struct Node {
    Kind kind;
    std::map<std::string, std::shared_ptr<Node>> inside;
    std::string text;
    std::vector<std::string> records;
};
using Place = std::vector<std::string>;  // names, beginning at the top

// Several entries may share one node when a file is opened more than once. What is written through
// one refnum is then expected through the others too.
struct OpenFile {
    uint32_t refnum;
    std::shared_ptr<Node> node;  // the file may have no name any more
};

// Each step performs an operation on the disk and the same one on the tree below m_top, and
// expects the call to succeed exactly when the model says so. Then the whole tree is compared. The
// cases whose outcome the model can't tell are left out before the call.
class FilesSequenceTest : public FilesFixture {
protected:
    // These are indexes into m_map, so they must keep the order of its initializers.
    enum { kString, kStrings, kLogRefnum, kNumber };
    SomeMap m_map{GetStringTD(), TDRArray(1, GetStringTD()), TDRDataLogRefnum(GetStringTD(), ""), GetiL()};

    // Starts with an empty folder and an empty tree, so a seed doesn't depend on the seeds before
    // it. The steps end at the first failure, because the model and the disk may differ from there
    // on and later messages would mislead. The remaining files are closed in any case, or the next
    // run would begin with refnums for nodes of the old tree.
    void Run(uint32_t seed)
    {
        m_random.seed(seed);
        std::filesystem::remove_all(HostPath("top"));
        std::filesystem::create_directory(HostPath("top"));
        m_top = std::make_shared<Node>(Node{Kind::kFolder, {}, {}, {}});
        for (int step = 0; step < 80 && !HasFailure(); step++) {
            SCOPED_TRACE("seed " + std::to_string(seed) + ", step " + std::to_string(step));
            Below(2) ? WithNames() : WithOpenFile();
            Compare(*m_top, "top");
        }
        while (!m_open.empty())
            Close(0);
    }

private:
    // The limit must not be zero. The result is between 0 and limit - 1.
    uint32_t Below(uint32_t limit) { return m_random() % limit; }
    // Seven of eight texts have at most 19 characters, the others up to 8999, so short and long
    // transfers are mixed. A text repeats a single letter and may be empty.
    std::string SomeText() { return std::string(Below(8) ? Below(20) : Below(9000), char('a' + Below(26))); }

    // One to three names out of three letters give just 3 + 9 + 27 = 39 places. Operations
    // therefore often meet files and folders left by earlier steps.
    Place SomePlace()
    {
        Place place(1 + Below(3));
        for (std::string& name : place)
            name = std::string(1, char('a' + Below(3)));
        return place;
    }
    static std::string NameOf(const Place& place)
    {
        std::string name = "top";
        for (const std::string& part : place)
            name += "/" + part;
        return name;
    }
    // Returns null if a name on the way is missing. Files have nothing inside, so a path that
    // leads through a file isn't found either. An empty place is the top folder.
    std::shared_ptr<Node> Find(const Place& place) const
    {
        std::shared_ptr<Node> node = m_top;
        for (const std::string& name : place) {
            const auto found = node->inside.find(name);
            if (found == node->inside.end())
                return nullptr;
            node = found->second;
        }
        return node;
    }
    // Returns null unless the parent exists and is a folder. The place is a copy because its last
    // name is taken off, and it must not be empty: {"a"} becomes {}, for which Find returns the
    // top.
    std::shared_ptr<Node> FolderFor(Place place) const
    {
        place.pop_back();
        const auto folder = Find(place);
        return folder && folder->kind == Kind::kFolder ? folder : nullptr;
    }
    // Compares nodes and not names, so a new file isn't mistaken for a deleted one of the same
    // name that is still open.
    bool IsOpen(const Node* node) const
    {
        return std::any_of(m_open.begin(), m_open.end(), [&](const OpenFile& file) { return file.node.get() == node; });
    }

    // -- Access by name. Files are flushed first, as only flushed data can be seen by name.
    void WithNames()
    {
        for (const OpenFile& file : m_open)
            EXPECT_EQ(FPFlush(file.refnum), kNoErr);
        // Of ten draws, two make a folder, two write a file, two open one, one deletes and three
        // copy or move.
        const uint32_t kind = Below(10);
        kind < 2 ? MakeFolder(SomePlace()) : kind < 4 ? WriteWhole(SomePlace()) : kind < 6 ? OpenSome(SomePlace())
        : kind < 7 ? Delete(SomePlace()) : Transfer(SomePlace(), SomePlace(), Below(2), Below(2));
    }

    // The call is expected to make missing parents too, and to fail if the last folder exists
    // already or a file is in the way.
    void MakeFolder(const Place& place)
    {
        const PathRef path = At(NameOf(place));
        const MgErr err = FPCreateFolder(&path);
        std::shared_ptr<Node> folder = m_top;
        bool isNew = false;
        for (const std::string& name : place) {
            // The index inserts an empty pointer for a missing name, which is filled at once.
            // After the first new folder everything below is new as well, so a file can be met
            // only before anything was inserted, and the model stays unchanged when the loop
            // breaks off.
            std::shared_ptr<Node>& next = folder->inside[name];
            if (!next) {
                next = std::make_shared<Node>(Node{Kind::kFolder, {}, {}, {}});
                isNew = true;
            }
            folder = next;
            if (folder->kind != Kind::kFolder) {
                isNew = false;
                break;
            }
        }
        EXPECT_EQ(!err, isNew) << err;
    }

    void WriteWhole(const Place& place)
    {
        const auto there = Find(place), folder = FolderFor(place);
        // A successful write puts a new node into the tree. Refnums that are open would keep the
        // old node and no longer follow the file, so open files are left out.
        if (there && IsOpen(there.get()))
            return;
        const LText text(SomeText());
        const PathRef path = At(NameOf(place));
        const MgErr err = FPWriteText(AsFile(path), true, &text.h, &m_map, kString, nullptr, 0);
        // A datalog may be overwritten as well and becomes a text in the model. Only a folder at
        // that place, or a missing parent, makes the call fail.
        EXPECT_EQ(!err, folder && (!there || there->kind != Kind::kFolder)) << err;
        if (!err)
            folder->inside[place.back()] = std::make_shared<Node>(Node{Kind::kText, {}, text.Str(), {}});
    }

    void OpenSome(const Place& place)
    {
        const auto there = Find(place), folder = FolderFor(place);
        // Seven of eight times an existing file is opened as what it is. Otherwise, and for
        // folders and missing files, chance decides, so that the wrong kind is tried too.
        const bool isLog = there && there->kind != Kind::kFolder && Below(8) ? there->kind == Kind::kLog : Below(2);
        const PathRef path = At(NameOf(place));
        uint32_t refnum = 0;
        const MgErr err = isLog ? RTFPOpen(&path, kOpenOrCreateFile, kFMReadWrite, kFMDenyNone, &m_map, kString, &refnum, 0, nullptr)
                                : FPOpenFilePrim(&path, kOpenOrCreateFile, kFMReadWrite, &refnum, false);
        const Kind kind = isLog ? Kind::kLog : Kind::kText;
        // It is closed at once and never enters m_open, where WithOpenFile would choose the
        // operations by the node's kind and not by how the file was opened.
        if (there && there->kind == Kind::kLog && !isLog) {  // opened as a text, a datalog shows its bytes
            EXPECT_EQ(err, kNoErr);
            EXPECT_EQ(FPClose(refnum), kNoErr);
            return;
        }
        EXPECT_EQ(!err, folder && (!there || there->kind == kind)) << err;
        if (err)
            return;
        // An existing file keeps its node, so this refnum shares the model with the ones opened
        // before. A missing file was created by the call and gets an empty node.
        std::shared_ptr<Node>& node = folder->inside[place.back()];
        if (!node)
            node = std::make_shared<Node>(Node{kind, {}, {}, {}});
        m_open.push_back({refnum, node});
        // At most five files stay open. The sixth closes the oldest, which is at the front.
        if (m_open.size() > 5)
            Close(0);
    }

    // Open files may be deleted too: their node leaves the tree, but m_open still holds it and
    // later reads and writes are checked against it. Files have nothing inside, so they can be
    // deleted without the flag.
    void Delete(const Place& place)
    {
        const PathRef path = At(NameOf(place));
        const auto there = Find(place);
        const bool withContents = Below(2);
        const MgErr err = FPDeleteWithContents(&path, withContents);
        EXPECT_EQ(!err, there && (withContents || there->inside.empty())) << err;
        if (!err)
            FolderFor(place)->inside.erase(place.back());
    }

    // A place also begins with itself. {"a", "b"} begins with {"a"}, but not the reverse.
    static bool Begins(const Place& inner, const Place& outer)
    {
        return inner.size() >= outer.size() && std::equal(outer.begin(), outer.end(), inner.begin());
    }
    // Returns whether no folder meets a file of the same name, or the reverse: there, an overwriting copy would stop in the middle.
    static bool Fit(const Node& from, const Node& to)
    {
        if ((from.kind == Kind::kFolder) != (to.kind == Kind::kFolder))
            return false;
        // Names that exist on one side only are no obstacle. Common names must fit all the way
        // down.
        return std::all_of(from.inside.begin(), from.inside.end(), [&](const auto& entry) {
            const auto same = to.inside.find(entry.first);
            return same == to.inside.end() || Fit(*entry.second, *same->second);
        });
    }
    // Copying a node copies just the pointers to what is inside. They are replaced by copies of
    // their own, or a later write to the original would change the copy in the model too.
    static std::shared_ptr<Node> CopyOf(const Node& node)
    {
        auto copy = std::make_shared<Node>(node);
        for (auto& [name, inside] : copy->inside)
            inside = CopyOf(*inside);
        return copy;
    }
    // Merges folders and replaces everything else. With a and b put into a folder that has b and
    // c, the result has a, the new b and the old c. The caller must have checked with Fit that no
    // folder meets a file.
    static void Put(std::shared_ptr<Node> from, std::shared_ptr<Node>* to)
    {
        if (!*to || from->kind != Kind::kFolder) {
            *to = from;
            return;
        }
        for (auto& [name, inside] : from->inside)
            Put(inside, &(*to)->inside[name]);
    }

    void Transfer(const Place& from, Place to, bool moves, bool overwrite)
    {
        const PathRef source = At(NameOf(from)), target = At(NameOf(to));
        const auto moved = Find(from);
        auto there = Find(to);
        // An existing folder as the target means a place inside it: "a/b" sent to the folder "c"
        // arrives as "c/b". The result may be the source itself, as when "a/b" is sent to "a", so
        // the comparison of the places is repeated below.
        if (there && there->kind == Kind::kFolder && from != to) {
            to.push_back(from.back());
            there = Find(to);
        }
        // The source and the target's parent must exist, the target must not be the source or lie
        // inside a source folder, and an existing target needs the permission to overwrite.
        const bool fits = moved && FolderFor(to) && from != to && !(moved->kind == Kind::kFolder && Begins(to, from)) && (!there || overwrite);
        // Left out are targets that contain the source, and filled folders that don't fit, as part
        // of the work might be done before the error. If the target is a file or an empty folder,
        // a misfit is still tried and must fail.
        if (fits && there && (Begins(from, to) || (!there->inside.empty() && !Fit(*moved, *there))))
            return;
        const MgErr err = (moves ? FPMove : FPCopy)(&source, &target, nullptr, overwrite, nullptr);
        EXPECT_EQ(!err, fits && (!there || Fit(*moved, *there))) << err << ": " << NameOf(from) << " to " << NameOf(to) << (moves ? ", moved" : "");
        if (err)
            return;
        // "moved" keeps the node alive while it has no place in the tree. A move puts the same
        // nodes at the target, so open refnums go on with the moved files, while a copy gets nodes
        // of its own.
        if (moves)
            FolderFor(from)->inside.erase(from.back());
        Put(moves ? moved : CopyOf(*moved), &FolderFor(to)->inside[to.back()]);
    }

    // -- Access by refnum
    void WithOpenFile()
    {
        // Below must not be called with zero.
        if (m_open.empty())
            return;
        const uint32_t which = Below(uint32_t(m_open.size()));
        if (!Below(6))
            Close(which);
        else if (m_open[which].node->kind == Kind::kText)
            WithText(m_open[which].refnum, &m_open[which].node->text);
        else
            WithLog(m_open[which].refnum, &m_open[which].node->records);
    }
    void Close(uint32_t which)
    {
        EXPECT_EQ(FPClose(m_open[which].refnum), kNoErr);
        // The closed refnum must be refused, which shows that it is really gone. The entry is
        // erased last because both calls need it.
        EXPECT_EQ(FPFlush(m_open[which].refnum), kArgErr);
        m_open.erase(m_open.begin() + which);
    }

    // Sometimes lets the call run out of memory. The file and its position must be unchanged then, so that the call can be repeated.
    template <class Call> MgErr WithLittleMemory(uint32_t refnum, int32_t type, Call call)
    {
        const auto place = [&] {
            int64_t at = 0;
            EXPECT_EQ(FPSeek(refnum, &m_map, type, kPositionFromCurrent, nullptr, &at, 1), kNoErr);
            return at;
        };
        // Two of three calls run with all the memory they need.
        if (Below(3))
            return call();
        const int64_t before = place();
        {
            // The shortage must end with this block, as both the check of the position and the
            // repeated call need memory.
            const FailingAllocation noMemory(int32_t(Below(12)));
            // Any result except the two memory errors is final, including success and the end of
            // the file. Repeating such a call would write the data twice or read the next part.
            if (const MgErr err = CodeOf(call); err != kMemErr && err != kNoMemoryForDataErr)
                return err;
        }
        EXPECT_EQ(place(), before);
        return call();
    }

    // Other refnums may have written to the same file, so they are flushed first.
    void WithText(uint32_t refnum, std::string* model)
    {
        for (const OpenFile& file : m_open)
            if (file.refnum != refnum) {
                EXPECT_EQ(FPFlush(file.refnum), kNoErr);
            }
        // The position may be the very end, so writes can append and reads can find nothing. After
        // this one seek, "at" follows the three operations, which checks that each leaves the
        // position right behind its data.
        int64_t at = Below(uint32_t(model->size()) + 1);
        ASSERT_EQ(FPSeek(refnum, &m_map, kString, kPositionFromStart, nullptr, &at, 0), kNoErr);
        for (int i = 0; i < 3; i++) {
            LText text(SomeText());
            if (Below(2)) {
                ASSERT_EQ(WithLittleMemory(refnum, kString, [&] { return FPWriteText(refnum, false, &text.h, &m_map, kString, nullptr, 0); }), kNoErr);
                // A write may go past the end, so the model grows first. With 5 characters, a
                // write of 4 at position 3 makes it 7 long and replaces characters 3 to 6.
                model->resize(std::max(model->size(), size_t(at) + text.Str().size()));
                model->replace(size_t(at), text.Str().size(), text.Str());
                at += int64_t(text.Str().size());
                continue;
            }
            const int32_t count = int32_t(Below(30));
            // The model cuts the text off at its end, as the call should. With 10 characters,
            // reading 5 at position 8 expects 2 characters and the error for the end of the file.
            // Reading 0 characters is no error even at the end.
            const std::string expected = model->substr(size_t(at), size_t(count));
            const MgErr err = WithLittleMemory(refnum, kString, [&] {
                return FPReadText(refnum, false, &count, false, false, &text.h, &m_map, kString, kNumber, nullptr, nullptr);
            });
            EXPECT_EQ(err, int32_t(expected.size()) < count ? kEndOfFileErr : kNoErr);
            EXPECT_EQ(text.Str(), expected);
            at += int64_t(expected.size());
        }
    }

    void WithLog(uint32_t refnum, std::vector<std::string>* model)
    {
        const auto count = uint32_t(model->size());
        if (!Below(5)) {
            // The number may be one more than there are records. That must be refused and leave
            // the datalog as it is, so the model then keeps its size.
            const uint32_t left = Below(count + 2);
            EXPECT_EQ(FPSetNumRecords(refnum, &m_map, kLogRefnum, left), left > count ? kArgErr : kNoErr);
            model->resize(std::min(left, count));
        } else {
            AppendRecords(refnum, Below(4) ? Below(4) : Below(200), model);
        }
        int64_t at = Below(uint32_t(model->size()) + 1);
        ASSERT_EQ(FPSeek(refnum, &m_map, kLogRefnum, kPositionFromStart, nullptr, &at, 0), kNoErr);
        EXPECT_EQ(RecordsFromHere(refnum), std::vector<std::string>(model->begin() + at, model->end()));
    }
    // The model adds the records at the end and no seek comes before the write, so the call must
    // append wherever the position is. The index at the end of each text shows mistakes in the
    // order.
    void AppendRecords(uint32_t refnum, uint32_t count, std::vector<std::string>* model)
    {
        LStrArrayHandle records = nullptr;
        ASSERT_EQ(LStrArrayResize(&records, int32_t(count)), kNoErr);
        for (uint32_t i = 0; i < count; i++) {
            model->push_back(std::string(Below(20), 'r') + std::to_string(i));
            ASSERT_EQ(CToLHStr(model->back().c_str(), &(*records)->elements[i]), kNoErr);
        }
        const bool isOne = count == 1;
        // One record is passed as a string, any other number, even none, as an array. The type and
        // the pointer must change together: the address of the first element for a string, that of
        // the array's handle otherwise.
        EXPECT_EQ(WithLittleMemory(refnum, kLogRefnum, [&] {
            return FPWriteDatalog(refnum, &m_map, kLogRefnum, isOne ? kString : kStrings, isOne ? static_cast<void*>((*records)->elements) : &records);
        }), kNoErr);
        EXPECT_EQ(LStrArrayResize(&records, 0), kNoErr);
    }
    std::vector<std::string> RecordsFromHere(uint32_t refnum)
    {
        LStrArrayHandle records = nullptr;
        int32_t count = -1;
        EXPECT_EQ(WithLittleMemory(refnum, kLogRefnum, [&] {
            // The count is set again in each attempt, as the call may run twice and could have
            // changed it. With -1, all records from the position to the end are expected.
            return FPReadDatalog(refnum, &(count = -1), &records, &m_map, kStrings, kNumber, kLogRefnum, 0, nullptr);
        }), kNoErr);
        std::vector<std::string> texts;
        // The handle may still be null if there was nothing to read.
        for (int32_t i = 0; records && i < (*records)->count; i++)
            texts.emplace_back(reinterpret_cast<const char*>(LHStrBuf((*records)->elements[i])), LHStrLen((*records)->elements[i]));
        EXPECT_EQ(LStrArrayResize(&records, 0), kNoErr);
        return texts;
    }

    // -- Compares the files on the disk. Files that are open may have data that aren't written yet.
    void Compare(const Node& node, const std::string& name)
    {
        if (node.kind == Kind::kText && !IsOpen(&node)) {
            EXPECT_TRUE(Contents(name) == node.text) << name;
        }
        // Datalogs are compared even while they are open, unlike texts.
        if (node.kind == Kind::kLog)
            CompareLog(node, name);
        if (node.kind != Kind::kFolder)
            return;
        std::string found, expected;
        // A directory is listed in no particular order, so the names are sorted here, as they are
        // in the model's map. Folders get a slash, so a file in place of a folder is noticed too.
        std::set<std::string> names;
        for (const auto& entry : std::filesystem::directory_iterator(HostPath(name)))
            names.insert(entry.path().filename().string() + (entry.is_directory() ? "/ " : " "));
        for (const std::string& one : names)
            found += one;
        for (const auto& [inside, its] : node.inside)
            expected += inside + (its->kind == Kind::kFolder ? "/ " : " ");
        // Stops here if the names differ, since the comparisons below would look for files that
        // don't exist.
        ASSERT_EQ(found, expected) << name;
        for (const auto& [inside, its] : node.inside)
            Compare(*its, name + "/" + inside);
    }
    void CompareLog(const Node& node, const std::string& name)
    {
        const PathRef path = At(name);
        uint32_t refnum = 0;
        // Other refnums may have the file open for writing, so this one only reads and denies them
        // nothing.
        ASSERT_EQ(RTFPOpen(&path, kOpenFile, kFMReadOnly, kFMDenyNone, &m_map, kString, &refnum, 0, nullptr), kNoErr) << name;
        EXPECT_EQ(RecordsFromHere(refnum), node.records) << name;
        EXPECT_EQ(FPClose(refnum), kNoErr);
    }

    // All choices come from this generator, so the seed in a failure's message is what is needed
    // to repeat its run.
    std::mt19937 m_random;
    std::shared_ptr<Node> m_top;
    // The oldest file comes first.
    std::vector<OpenFile> m_open;
};

TEST_F(FilesSequenceTest, EqualsItsModel)
{
    RunSequences(30, [this](const Sequence& sequence) { Run(sequence.Seed()); });
}

}  // namespace
