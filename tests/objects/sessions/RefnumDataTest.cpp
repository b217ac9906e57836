/*
 * Checks how refnums whose sessions belong to an external library are written as flat data, read
 * again, copied and closed. Flat data name the library and a procedure that provides the others,
 * so types that were not registered can be read as well; what can't be read stays with the refnum
 * and is written again unchanged. The fixture loads state.out and starts it before a test's body
 * runs. Tests make the module fail with StateSetFailing and ask for the last closed session with
 * StateGetLastClosed. Its session numbers are predictable, so the tests can tell a new session
 * from an old one.
 */
#include "core/memory/MemoryManager.h"
#include "external/Installed.h"
#include "objects/StartedClasses.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"
#include "support/DebugLines.h"
#include "support/FailingMemory.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/kinds/FlatKinds.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <random>

namespace {

// Returns a flattened refnum without a name: the library, its procedure that describes the others, the kind of call, and the data.
std::string Flat(const std::string& library, const std::string& provider, const std::string& data)
{
    // The four zero bytes are the length of the empty name.
    std::string flat(4, 0);
    // Writes the length as four bytes, highest first, and then the text: state.out becomes 0, 0,
    // 0, 9 and its nine letters. Just the last byte is filled in, so a text must be shorter than
    // 256 bytes.
    const auto add = [&](const std::string& text) { flat += std::string(3, 0) + char(text.size()) + text; };
    add(library);
    add(provider);
    flat += std::string("\0\0\0\1", 4);
    add(data);
    // The result consists of hexadecimal digits, two for each byte, because ReadFlatData and
    // FlatData work with such text.
    return DigitsOf(flat.data(), flat.size());
}

class RefnumDataTest : public testing::Test {
protected:
    RefnumDataTest()
    {
        EXPECT_EQ(InitExtCode(), kNoErr);
        InstallModule("state.out");
        EXPECT_EQ(LoadExternalLib("state.out", &m_library), kNoErr);
        // The module gets a function for making strings, so this must come before calls in which
        // it has to return one.
        Call("StateStart", NewLStr);
    }
    ~RefnumDataTest() { UnloadExternalLib(m_library); }

    static LStrHandle NewLStr(const char* text) { return NewLStrFromStdString(text); }
    // The procedure's parameter type is deduced from the argument, and nothing checks it against
    // the module. A caller must therefore pass exactly the type that the function takes: 83 calls
    // it with an int, &closed with a uint32_t*.
    template <class Arg> void Call(const char* name, Arg arg)
    {
        void (*proc)(Arg) = nullptr;
        EXPECT_EQ(LoadExternalFunc(name, &m_library, reinterpret_cast<void**>(&proc)), kNoErr);
        proc(arg);
    }
    // Registers the class as compiled code does, without any data.
    static void Register(const char* kindName)
    {
        GMClassInfo info{TDRUserDefinedDAZu(kRefUserDefinedTagFlatten, kindName, "Thing"), "state.out", {}, -1};
        info.procs[kProcFlatten] = "StateFlatten";
        info.procs[kProcUnflatten] = "StateUnflatten";
        info.procs[kProcDuplicate] = "StateCopy";
        info.procs[kProcClose] = "StateClose";
        // This name is also written into flat data as the second text, so that a reader who
        // doesn't know the class can ask the library for the other procedures.
        info.procs[kProcClassInfo] = "StateProvide";
        EXPECT_EQ(GMRegisterClass(info), kNoErr);
    }
    static TDR Type(const char* kindName) { return TDRUserDefinedTagFlattenRefnum(kindName, "Thing"); }
    // Makes a refnum without a name for a session that counts as opened by other code.
    // gRefObjMutex is held while the session is registered.
    static RefObject* Opened(const TDR& type, uint32_t session)
    {
        RefObject* refnum = nullptr;
        const ThMutexHolder hold(gRefObjMutex);
        EXPECT_EQ(GMRegisterSesnTDR(nullptr, session, 0, &refnum, type, -1, nullptr), kNoErr);
        return refnum;
    }
    // Returns 0 for a refnum that has no session, for example one with data that couldn't be read.
    // GMCookieToSesn succeeds in that case too.
    static uint32_t SessionOf(const RefObject* refnum)
    {
        uint32_t session = 0;
        EXPECT_EQ(GMCookieToSesn(refnum, &session, nullptr), kNoErr);
        return session;
    }

    StartedClasses m_classes;
    DebugLines m_reports;
    ExtLib_t* m_library = nullptr;
};
}  // namespace

TEST_F(RefnumDataTest, SessionsAreWrittenAndMadeAgain)
{
    Register("Images");
    const TDR type = Type("Images");
    RefObject* refnum = Opened(type, 28);
    // The module writes session 28 as ten letters c, and data that begin with c are read as
    // session 28. The next letters give the next numbers: d gives 29 and e gives 30.
    const std::string flat = Flat("state.out", "StateProvide", "cccccccccc");
    EXPECT_EQ(FlatData(type, &refnum, 1), flat);
    PreflightOutputBuf buffer;
    JQDataWriter writer(&buffer, kThisVersion, GetNonSwappingEndianizer());
    // Two digits make one byte. Here the parts are 4 for the name, 4 + 9 for the library, 4 + 12
    // for the procedure, 4 for the kind of call and 4 + 10 for the data: 51 bytes, or 102 digits.
    EXPECT_EQ(type.FlatDataSize(&writer, &refnum), int32_t(flat.size() / 2));

    RefObject* read = nullptr;
    EXPECT_EQ(ReadFlatData(type, flat.c_str(), &read, 1), kNoErr);
    EXPECT_EQ(SessionOf(read), 28u);
    RefObject* none = nullptr;
    // A null refnum still names the library and its procedure, but has no data. Reading that
    // succeeds and gives null again, not a refnum without a session.
    EXPECT_EQ(FlatData(type, &none, 1), Flat("state.out", "StateProvide", ""));
    EXPECT_EQ(ReadFlatData(type, Flat("state.out", "StateProvide", "").c_str(), &none, 1), kNoErr);
    EXPECT_EQ(none, nullptr);
}

TEST_F(RefnumDataTest, ALibraryTellsItsProcedures)
{
    const TDR type = Type("Unknown");
    RefObject* refnum = nullptr;
    // The class isn't registered, so its procedures must come from StateProvide. That d is read as
    // 29 and written as ten letters d shows that both the unflatten and the flatten procedure were
    // obtained.
    EXPECT_EQ(ReadFlatData(type, Flat("state.out", "StateProvide", "d").c_str(), &refnum, 1), kNoErr);
    EXPECT_EQ(SessionOf(refnum), 29u);
    EXPECT_EQ(FlatData(type, &refnum, 1), Flat("state.out", "StateProvide", "dddddddddd"));
}

// Data that can't or mustn't be read are written again unchanged. Once their class is known, they are read.
TEST_F(RefnumDataTest, DataThatNobodyReadsAreKept)
{
    // In these rows the data can't be read at first: the library is missing, its name contains a
    // folder, the procedure isn't one of the library's own, the engine itself is named, or the
    // library reports an error. abort is a C library function that ends the process, so the test
    // wouldn't survive a call to it.
    const struct {
        const char *kindName, *library, *provider;
    } cases[] = {
        {"Missing", "missing.out", "StateProvide"},
        {"OtherFolder", "c/fq-rt/system/state.out", "StateProvide"},
        {"Above", "../system/state.out", "StateProvide"},
        {"OfTheSystem", "state.out", "abort"},
        {"OfTheEngine", "Quormex", "abort"},
        {"Refused", "state.out", "StateProvide"},
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.kindName);
        const TDR type = Type(c.kindName);
        const std::string flat = Flat(c.library, c.provider, "efg");
        Call("StateSetFailing", std::string("Refused") == c.kindName ? 83 : 0);
        RefObject *refnum = nullptr, *second = nullptr;
        EXPECT_EQ(ReadFlatData(type, flat.c_str(), &refnum, 1), kNoErr);
        // The second reading shows that a failed attempt doesn't change how the next one ends.
        // Both refnums must keep the data for themselves.
        EXPECT_EQ(ReadFlatData(type, flat.c_str(), &second, 1), kNoErr);
        EXPECT_EQ(SessionOf(refnum), 0u);
        for (RefObject* each : {refnum, second})
            EXPECT_EQ(FlatData(type, &each, 1), flat);

        Call("StateSetFailing", 0);
        Register(c.kindName);
        // The registered class now supplies the procedures, whatever library the data name. So
        // even the data with missing.out are read, and their first letter e gives session 30.
        EXPECT_EQ(ReadFlatData(type, flat.c_str(), &refnum, 1), kNoErr);
        EXPECT_EQ(SessionOf(refnum), 30u);
    }
}

// Data may be read whose library is missing. Data of another refnum with another missing library must not change the first one's library.
TEST_F(RefnumDataTest, KeptDataStayWithTheirLibrary)
{
    const TDR type = Type("Missing");
    const std::string flat = Flat("missing.out", "StateProvide", "efg");
    RefObject *refnum = nullptr, *other = nullptr;
    EXPECT_EQ(ReadFlatData(type, flat.c_str(), &refnum, 1), kNoErr);
    // Both refnums have the same type. If the library's name were kept with the type and not with
    // the refnum, the first one would now be written with wrong.out.
    EXPECT_EQ(ReadFlatData(type, Flat("wrong.out", "Other", "h").c_str(), &other, 1), kNoErr);
    EXPECT_EQ(FlatData(type, &refnum, 1), flat);
    // Earlier failures don't make the type unreadable: as soon as data name a library that is
    // there, they become a session.
    EXPECT_EQ(ReadFlatData(type, Flat("state.out", "StateProvide", "d").c_str(), &other, 1), kNoErr);
    EXPECT_EQ(SessionOf(other), 29u);
}

// Peers may send any number of unknown types.
TEST_F(RefnumDataTest, UnknownTypesLeaveNothingBehind)
{
    for (const char* const library : {"missing.out", "state.out"}) {
        const TDR type = Type(library);
        RefObject* refnum = nullptr;
        EXPECT_EQ(ReadFlatData(type, Flat(library, "abort", "d").c_str(), &refnum, 1), kNoErr);
        // A class manager that stayed after a failed reading would add up with the number of
        // unknown kinds received. The kind is named after the library here, so the two rounds use
        // different kinds.
        EXPECT_EQ(ObjManagers::GetClassMgr(TDRRefnum(type).GetDAZu()), nullptr) << library;
        (void)GMDisposeSesnInternal(&refnum);
    }
}

// Files are often read before the code runs that registers the type.
TEST_F(RefnumDataTest, CodeKnowsMoreOfTypesThanData)
{
    RefObject* refnum = nullptr;
    EXPECT_EQ(ReadFlatData(Type("Late"), Flat("missing.out", "Provide", "d").c_str(), &refnum, 1), kNoErr);
    const TDRUserDefinedDAZu id(kRefUserDefinedTagFlatten, "Late", "Thing");
    const TDRUserDefinedDAZu parent(kRefUserDefinedTagFlatten, "Late", "Base");
    // The base comes first because the second entry names it as its parent. The 2 in both entries
    // is the cleanup mode that is checked below.
    for (GMClassInfo info : {GMClassInfo{parent, "state.out", {}, 2, 1, true}, GMClassInfo{id, "state.out", {}, 2, 1, true, parent}}) {
        info.procs[kProcClose] = "StateClose";
        EXPECT_EQ(GMRegisterClass(info), kNoErr);
    }
    EXPECT_TRUE(ObjManagers::IsParent(parent, id));
    // Data of this kind were read before, without any of these settings. What the code registers
    // later must still take effect, for the kind as well as for the class.
    const OMRCGenTypeProps& ofType = *ObjManagers::GetClassMgr(id)->GetRCProps();
    EXPECT_EQ(ofType.GetInheritanceMode(), kMatchParents);
    EXPECT_EQ(ofType.GetCleanupMode(), 2);
    EXPECT_EQ(GMGetClassProps(id)->GetInheritanceMode(), kMatchParents);
}

TEST_F(RefnumDataTest, CopiesOfKeptDataAreKept)
{
    const TDR type = Type("Refused");
    const std::string flat = Flat("state.out", "StateProvide", "efg");
    Call("StateSetFailing", 83);
    RefObject *source = nullptr, *copy = nullptr;
    EXPECT_EQ(ReadFlatData(type, flat.c_str(), &source, 1), kNoErr);
    Call("StateSetFailing", 0);
    // The destination starts with the source's own number, as after a plain copy of memory. The
    // call must recognise this and make a new refnum.
    copy = source;
    EXPECT_EQ(GMCopyRefnumByValCore(type, &source, &copy), kNoErr);
    EXPECT_NE(copy, source);
    // The module works again by now, but copying is no new attempt to read. A session would be
    // written as ten letters e, while kept data still end in efg.
    for (RefObject* each : {source, copy})
        EXPECT_EQ(FlatData(type, &each, 1), flat);
}

// Data that couldn't be read are kept without a session. When the refnum gets a session, they are dropped, and the library isn't told.
TEST_F(RefnumDataTest, KeptDataEndWithTheNextSession)
{
    // Names in flat data are looked up through this function, which stays in place beyond the test
    // unless it is reset at the end.
    SetFindRefObjTDRProc([](const LStr* name, void* refnum, const TDR& type) { return RefObjFindNoCreate(name, static_cast<RefObject**>(refnum), type, nullptr); });
    const TDR type = Type("Refused");
    Call("StateSetFailing", 83);
    // The first eight digits are the empty name's length. They are replaced by a length of 1 and
    // the name A.
    const std::string flat = DigitsOf("\0\0\0\1A", 5) + Flat("state.out", "StateProvide", "efg").substr(8);
    RefObject* refnum = nullptr;
    EXPECT_EQ(ReadFlatData(type, flat.c_str(), &refnum, 1), kNoErr);
    Call("StateSetFailing", 0);
    EXPECT_EQ(FlatData(type, &refnum, 1), flat);
    // There is no session to close, so this succeeds and leaves the kept data alone.
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    EXPECT_EQ(FlatData(type, &refnum, 1), flat);
    {
        const ThMutexHolder hold(gRefObjMutex);
        // The refnum already exists and is passed in, so it receives session 28 and isn't replaced
        // by another one. From here on its kept data are out of date.
        EXPECT_EQ(GMRegisterSesnTDR(nullptr, 28, 0, &refnum, type, -1, nullptr), kNoErr);
    }
    EXPECT_EQ(GMCloseSesn(refnum), kNoErr);
    // The name survives the closing, but the data are empty: efg mustn't come back once the refnum
    // has had a session.
    EXPECT_EQ(FlatData(type, &refnum, 1), DigitsOf("\0\0\0\1A", 5) + Flat("state.out", "StateProvide", "").substr(8));
    SetFindRefObjTDRProc(nullptr);
}

TEST_F(RefnumDataTest, AFailingLibraryLeavesTheAnnouncedSize)
{
    Register("Images");
    const TDR type = Type("Images");
    RefObject* refnum = Opened(type, 28);
    HandleOutputBuf buffer(0);
    JQDataWriter writer(&buffer, kThisVersion, GetNonSwappingEndianizer());
    // The size is asked for while the module still works, and the failure comes between this call
    // and the writing.
    const int32_t size = type.FlatDataSize(&writer, &refnum);
    Call("StateSetFailing", 84);
    MgErr err = kNoErr;
    (void)type.WriteData(&writer, &refnum, 1, &err);
    EXPECT_EQ(err, 84);
    // Whoever asked for the size may already have written it in front. The data must therefore
    // fill it even after an error, or whatever follows would be read from the wrong place.
    EXPECT_EQ(buffer.GetBytesWritten(), uint32_t(size));
    // If the library fails when it is asked for the size, no data are written.
    EXPECT_EQ(FlatData(type, &refnum, 1), Flat("state.out", "StateProvide", ""));
}

TEST_F(RefnumDataTest, EndsWithDamagedData)
{
    Register("Images");
    const TDR type = Type("Images");
    const std::string flat = Flat("state.out", "StateProvide", "cccc");
    // Cuts the data after each byte, which is two digits. An incomplete text must give an error
    // and leave the refnum null.
    for (size_t length = 0; length < flat.size(); length += 2) {
        RefObject* refnum = nullptr;
        EXPECT_NE(ReadFlatData(type, flat.substr(0, length).c_str(), &refnum, 1), kNoErr) << length;
        EXPECT_EQ(refnum, nullptr);
    }
    RefObject* refnum = nullptr;
    // Lengths far beyond the single byte that follows: the largest positive 32-bit number, and
    // below it one that is -1 when taken as signed.
    EXPECT_NE(ReadFlatData(type, "00000000" "7FFFFFFF" "41", &refnum, 1), kNoErr);
    EXPECT_NE(ReadFlatData(type, "00000000" "FFFFFFFF" "41", &refnum, 1), kNoErr);

    // The fixed seed gives the same 2000 inputs in each run, so a failure can be repeated.
    std::mt19937 random(1);
    for (int32_t i = 0; i < 2000; i++) {
        std::string changed = flat;
        for (uint32_t changes = 1 + random() % 4; changes; changes--)
            changed[random() % changed.size()] = "0123456789ABCDEF"[random() % 16];
        // Changed data may still be readable, so neither result is an error here. What counts is
        // that reading, writing and disposal come to an end and that no refnum is left in the
        // list.
        RefObject* read = nullptr;
        (void)ReadFlatData(Type(i % 2 ? "Images" : "Unknown"), changed.c_str(), &read, 1);
        if (read)
            (void)FlatData(type, &read, 1);
        (void)GMDisposeSesnInternal(&read);
    }
    EXPECT_EQ(RefObjListCount(false), 0);
}

TEST_F(RefnumDataTest, WithoutMemoryThereIsAnError)
{
    Register("Images");
    const TDR type = Type("Images");
    // GMFlatRefnumDataUnflatten starts behind the name, so the four bytes of its length are cut
    // off.
    const std::string bytes = BytesOf(Flat("state.out", "StateProvide", "cccc").c_str()).substr(4);
    ForEachFailingAllocation([&] {
        RefObject* refnum = nullptr;
        MemInputBuf input(bytes.data(), bytes.size());
        JQDataReader reader(&input, kThisVersion, nullptr, GetNonSwappingEndianizer(), 0);
        const MgErr err = GMFlatRefnumDataUnflatten(type, &refnum, &reader);
        // Data are kept if they could be read, but not be made into a session.
        EXPECT_EQ(refnum != nullptr, !err);
        // Writing is tried in the same round, even after a failed reading, when refnum is null.
        // The buffer is used for finding the size, and the error is taken from the writer.
        PreflightOutputBuf output;
        JQDataWriter writer(&output, kThisVersion, GetNonSwappingEndianizer());
        (void)GMFlatRefnumDataSizeFlatten(type, refnum, true, nullptr, nullptr, &writer, 0);
        const MgErr writeErr = writer.GetError();
        // Cleaning up must not be hindered by refused memory, otherwise the count below would say
        // nothing about reading and writing.
        const AllocRefuseProc refuse = std::exchange(gAllocRefuseProc, nullptr);
        (void)GMDisposeSesnInternal(&refnum);
        EXPECT_EQ(RefObjListCount(false), 0);
        gAllocRefuseProc = refuse;
        // A round counts as complete when both reading and writing got through without an error.
        return !err && !writeErr;
    });
}

TEST_F(RefnumDataTest, CopiesHaveTheirOwnSession)
{
    Register("Images");
    const TDR type = Type("Images");
    RefObject *source = Opened(type, 28), *copy = source;
    EXPECT_EQ(GMCopyRefnumByValCore(type, &source, &copy), kNoErr);
    // The module numbers a copy 26 higher than its source: 28 becomes 54, and 30 becomes 56 below.
    // The source keeps its session.
    EXPECT_EQ(SessionOf(copy), 54u);
    EXPECT_EQ(SessionOf(source), 28u);
    // Copying over a refnum closes its former session.
    uint32_t closed = 0;
    RefObject *const formerly = copy, *other = Opened(type, 30);
    EXPECT_EQ(GMCopyRefnumByValCore(type, &other, &copy), kNoErr);
    // The target is already a copy of its own, so its refnum stays and just the session in it is
    // exchanged.
    EXPECT_EQ(copy, formerly);
    EXPECT_EQ(SessionOf(copy), 56u);
    Call("StateGetLastClosed", &closed);
    EXPECT_EQ(closed, 54u);
    Call("StateSetFailing", 85);
    // A failed copy leaves the target as it was. The former session may therefore be closed only
    // after the new one has been made.
    EXPECT_EQ(GMCopyRefnumByValCore(type, &source, &copy), 85);
    EXPECT_EQ(SessionOf(copy), 56u);
    RefObject* none = nullptr;
    EXPECT_EQ(GMCopyRefnumByValCore(type, &none, &copy), kNoErr);
    // Copying a null refnum empties the target.
    EXPECT_EQ(copy, nullptr);
}

// A refnum's number may be copied along with other data, for example into the instances of a unit. Such a copy doesn't own the session.
TEST_F(RefnumDataTest, CopiesBelongToTheirPlace)
{
    Register("Images");
    const TDR type = Type("Images");
    RefObject *source = Opened(type, 28), *other = Opened(type, 30), *copy = nullptr;
    EXPECT_EQ(GMCopyRefnumByValCore(type, &source, &copy), kNoErr);
    // Both variables hold the same refnum, but the copy was made for the address of the first one.
    // That address decides who owns the session.
    RefObject* sameNumber = copy;
    GMCloseRefnumCopiesCore(&sameNumber, sizeof sameNumber);
    EXPECT_EQ(SessionOf(copy), 54u);
    // Since this place doesn't own session 54, it gets a new refnum with 30 + 26 = 56, and 54
    // stays open.
    EXPECT_EQ(GMCopyRefnumByValCore(type, &other, &sameNumber), kNoErr);
    EXPECT_EQ(SessionOf(sameNumber), 56u);
    EXPECT_EQ(SessionOf(copy), 54u);
    RefObject *none = nullptr, *instances = copy;
    EXPECT_EQ(GMCopyRefnumByValCore(type, &none, &instances), kNoErr);
    EXPECT_EQ(instances, nullptr);
    EXPECT_EQ(SessionOf(copy), 54u);

    uint32_t closed = 0;
    // This is the address for which the copy was made, so now the session is closed and the
    // variable is set to null.
    GMCloseRefnumCopiesCore(&copy, sizeof copy);
    EXPECT_EQ(copy, nullptr);
    Call("StateGetLastClosed", &closed);
    EXPECT_EQ(closed, 54u);
    GMCloseRefnumCopiesCore(&source, sizeof source);  // this refnum isn't a copy, so it stays open
    EXPECT_EQ(SessionOf(source), 28u);
}

// A session that was read from a unit's file is closed with the unit. A session that other code has opened isn't.
TEST_F(RefnumDataTest, SessionsEndWithTheMemoryForWhichTheyWereOpened)
{
    Register("Images");
    const TDR type = Type("Images");
    // One block of memory with different owners: element 0 stays null, 1 is read from data, 2
    // comes from other code, and 3 is a copy.
    RefObject* panel[4] = {};
    EXPECT_EQ(ReadFlatData(type, Flat("state.out", "StateProvide", "cccc").c_str(), &panel[1], 1), kNoErr);
    const uint32_t read = SessionOf(panel[1]);
    // Reading alone doesn't tie the session to its place. This call does, so that closing the
    // block's copies includes it.
    GMKeepReadRefnumCore(&panel[1]);
    RefObject* const clients = panel[2] = Opened(type, 28);
    EXPECT_EQ(GMCopyRefnumByValCore(type, &panel[2], &panel[3]), kNoErr);

    uint32_t closed = 0;
    // The size is in bytes and covers elements 0 to 2. The copy in element 3 lies outside and must
    // stay open.
    GMCloseRefnumCopiesCore(panel, 3 * sizeof *panel);
    Call("StateGetLastClosed", &closed);
    EXPECT_EQ(closed, read);
    EXPECT_EQ(panel[1], nullptr);
    EXPECT_EQ(SessionOf(panel[2]), 28u);
    EXPECT_EQ(SessionOf(panel[3]), 54u);
    // Element 2 holds a refnum that it doesn't own, so the copy gets a refnum of its own, with
    // session 54 + 26 = 80. The client's refnum keeps 28.
    EXPECT_EQ(GMCopyRefnumByValCore(type, &panel[3], &panel[2]), kNoErr);
    EXPECT_EQ(SessionOf(panel[2]), 80u);
    EXPECT_EQ(SessionOf(clients), 28u);
    GMCloseRefnumCopiesCore(panel, sizeof panel);
    EXPECT_EQ(panel[3], nullptr);
}

// Programs may name sessions that aren't open yet.
TEST_F(RefnumDataTest, NamesAreReadAndWritten)
{
    SetFindRefObjTDRProc([](const LStr* name, void* refnum, const TDR& type) { return RefObjFindNoCreate(name, static_cast<RefObject**>(refnum), type, nullptr); });
    const TDR type = TDRUserDefinedTagRefnum("Tasks", "Task");
    RefObject *refnum = nullptr, *same = nullptr;
    // A length of 4 and the letters of dev7. This type is written with its name alone, without a
    // library or data.
    const char flat[] = "0000000464657637";
    EXPECT_EQ(ReadFlatData(type, flat, &refnum, 1), kNoErr);
    EXPECT_EQ(FlatData(type, &refnum, 1), flat);
    EXPECT_EQ(ReadFlatData(type, flat, &same, 1), kNoErr);
    // The name identifies the refnum, so reading it twice gives the same one.
    EXPECT_EQ(same, refnum);

    DSTM map;
    // The array type is entry 0 of the map, and the conversions below refer to it by that index.
    ASSERT_EQ(map.AddEntry(TypeMapEntry(TDRArray(1, type), 0)), kNoErr);
    struct Words {
        uint32_t count;
        void* words[1];
    };
    const AutoDSHandle<Words**> refnums(reinterpret_cast<Words**>(DSNewHClr(sizeof(Words))));
    **refnums.Get() = {1, {refnum}};
    const Words* const* source = refnums.Get();
    Words **names = nullptr, **back = nullptr;
    ASSERT_EQ(CpyCvtUDRefnumArrayToStrArrayDSTM(&map, 0, &source, &names, 0), kNoErr);
    EXPECT_EQ(StdStringFromLStr(static_cast<LStrHandle>((*names)->words[0])), "dev7");
    ASSERT_EQ(CpyCvtStrArrayToUDRefnumArrayDSTM(&map, 0, &names, &back), kNoErr);
    // Going through the name leads back to the same refnum and makes no new one.
    EXPECT_EQ((*back)->words[0], refnum);
    // The strings are handles of their own and must be released before the array that holds them.
    DSDisposeHandle((*names)->words[0]);
    DSDisposeHandle(names);
    DSDisposeHandle(back);
    SetFindRefObjTDRProc(nullptr);
}

TEST_F(RefnumDataTest, ArraysBecomeSessions)
{
    Register("Images");
    DSTM map;
    const TDR element = TDRUserDefinedRefnum("Plain", "Thing");
    ASSERT_EQ(map.AddEntry(TypeMapEntry(TDRArray(1, element), 0)), kNoErr);
    struct Words {
        uint32_t count, words[2];
    };
    const AutoDSHandle<Words**> sessions(reinterpret_cast<Words**>(DSNewHClr(sizeof(Words))));
    **sessions.Get() = {2, {5, 6}};
    Words** refnums = nullptr;
    const Words* const* source = sessions.Get();
    ASSERT_EQ(CpyCvtSessionArrayToUDRefnumArrayDSTM(&map, 0, &source, &refnums), kNoErr);
    ASSERT_TRUE(refnums);
    // The sessions 5 and 6 become refnums in the same order, and the way back gives the numbers
    // again. Both results are new arrays that the caller has to dispose of.
    EXPECT_EQ(SessionOf(reinterpret_cast<RefObject*>((*refnums)->words[1])), 6u);
    Words** back = nullptr;
    ASSERT_EQ(CpyCvtUDRefnumArrayToSessionArrayDSTM(&map, 0, &refnums, &back), kNoErr);
    EXPECT_EQ((*back)->words[0], 5u);
    DSDisposeHandle(refnums);
    DSDisposeHandle(back);
}
