/*
 * Checks how session numbers are turned into refnums and back. A test opens a session directly
 * through the library or takes an arbitrary number, registers it with VNewSesn or looks it up with
 * SesnToCookieDSTM, and then asks for the session, name or owner of the refnum it got. The type
 * map of the fixture decides whether a number counts as a VISA, an IVI or a user-defined session.
 * The last tests cover the list of open sessions and the errors for bad arguments.
 */
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaTurns.h"
#include "objects/IsARefnum.h"
#include "types/flat/FlatWriter.h"
#include <gmock/gmock.h>

using testing::ElementsAre;

namespace {

// The values are passed to GetTME as positions in m_types, so they must keep the order of the
// entries there: the constructor adds the IVI type first and the user-defined type second.
enum MapType : int32_t { kVisaType, kIVIType, kUserType };

// Refnums for sessions that outside code has opened.
class ReferencesTest : public VisaTest {
protected:
    ReferencesTest()
    {
        for (const TDR& type : {TDR(TDRIVIRefnum("Scope")), TDR(TDRUserDefinedRefnum("Door", "Front"))})
            EXPECT_EQ(m_types.AddEntry(TypeMapEntry(type, 0)), kNoErr);
    }

    // The resource manager must be initialized first, because viOpen needs its session from
    // gDefaultRMSesn. No refnum is involved, so the engine doesn't know the returned session yet.
    uint32_t OpenOutside(const char* name) const
    {
        EXPECT_EQ(VisaInitRM(), kNoErr);
        uint32_t session = 0;
        EXPECT_EQ(CallVisa(&VisaCalls::viOpen, gDefaultRMSesn.load(), name, 0u, 0u, &session), 0);
        return session;
    }
    // A failure is reported but doesn't end the test, so the result can still be null.
    RefObject* Register(std::string_view name, uint32_t session, MapType type) const
    {
        RefObject* refnum = nullptr;
        EXPECT_EQ(VNewSesn(LText(name).h, session, &refnum, &m_types, type), kNoErr);
        return refnum;
    }
    // For a session that was never registered, this makes a refnum; asking again yields the same
    // one.
    RefObject* RefnumOf(uint32_t session, MapType type) const
    {
        RefObject* refnum = nullptr;
        EXPECT_EQ(SesnToCookieDSTM(session, &m_types, type, &refnum), kNoErr);
        return refnum;
    }
    uint32_t SessionOf(RefObject* refnum, MapType type) const
    {
        uint32_t session = 0;
        EXPECT_EQ(CookieToSesn(refnum, &session, m_types.GetTME(type).GetTD()), kNoErr);
        return session;
    }
    static std::string NameOf(const RefObject* refnum)
    {
        LText name;
        EXPECT_EQ(VCookieToName(refnum, &name.h), kNoErr);
        return name.Str();
    }
};

}  // namespace

TEST_F(ReferencesTest, AnOutsideSessionIsUsedAndClosedAsAnyOther)
{
    const uint32_t session = OpenOutside("GPIB2::5::INSTR");
    RefObject* const refnum = Register("mine", session, kVisaType);
    EXPECT_EQ(SessionOf(refnum, kVisaType), session);
    EXPECT_EQ(RefnumOf(session, kVisaType), refnum);
    // Starts with a value that is no board number, so the 2 must come from the call. It is the 2
    // of "GPIB2".
    int32_t board = -1;
    EXPECT_EQ(VisaGetGPIBBoard(refnum, &board), kNoErr);
    EXPECT_EQ(board, 2);
    EXPECT_EQ(VisaClose(refnum), kNoErr);
    // The refnum outlives its session: looking it up still succeeds, but yields 0.
    EXPECT_EQ(SessionOf(refnum, kVisaType), 0u);
}

TEST_F(ReferencesTest, ADisposedSessionStaysOpen)
{
    RefObject* const refnum = Opened("ASRL1::INSTR");
    uint32_t session = 0;
    // The number must be fetched before disposing, as the refnum has no session afterwards and the
    // test still has to close it.
    EXPECT_EQ(VCookieToSesn(refnum, &session), kNoErr);
    EXPECT_EQ(VDisposeSesn(refnum), kNoErr);
    EXPECT_EQ(VDisposeSesn(refnum), kVisaInvalidObject);
    // Disposing only separates the session from its refnum. The library still counts it as open,
    // so whoever took the number must close it.
    EXPECT_EQ(m_standIn.OpenObjects(), 1);
    EXPECT_EQ(CloseVisaObject(session), 0);
}

// When a refnum gets a new session, nothing of the former session remains.
TEST_F(ReferencesTest, ReplacesASession)
{
    const uint32_t first = OpenOutside("ASRL1::INSTR"), second = OpenOutside("ASRL1::INSTR");
    RefObject* const refnum = Register("line", first, kVisaType);
    // The event serves as a mark: it shows below whether the record was kept or started afresh.
    refnum->visaRecord->events.push_back(kVisaServiceRequest);
    EXPECT_EQ(Register("line", first, kVisaType), refnum);
    EXPECT_EQ(refnum->visaRecord->events.size(), 1u) << "registering the same session again must keep its events";
    EXPECT_EQ(Register("line", second, kVisaType), refnum);
    EXPECT_TRUE(refnum->visaRecord->events.empty());
    // Closing succeeds, so replacing the first session didn't close it.
    EXPECT_EQ(CloseVisaObject(first), 0);
}

TEST_F(ReferencesTest, IVISessionsOfOneNameGetRefnumsOfTheirOwn)
{
    RefObject* const first = Register("scope", 5, kIVIType);
    EXPECT_EQ(Register("scope", 5, kIVIType), first);
    // A VISA refnum would take over the new session under the same name. An IVI refnum keeps its
    // session 5, and session 6 gets a numbered refnum owned by the first.
    RefObject* const second = Register("scope", 6, kIVIType);
    EXPECT_EQ(NameOf(second), "scope (1)");
    EXPECT_EQ(second->owner, first);
    EXPECT_EQ(SessionOf(second, kIVIType), 6u);
    EXPECT_EQ(VDisposeSesn(second), kNoErr);
    EXPECT_EQ(NameOf(Register("scope", 7, kIVIType)), "scope (1)") << "the number of a closed session must be used again";
    // Starts at 1 so that the 0 below must come from the call. Asking for an IVI session with the
    // VISA function isn't an error, but yields no session and a debug line.
    uint32_t session = 1;
    EXPECT_EQ(VCookieToSesn(first, &session), kNoErr);
    EXPECT_EQ(session, 0u);
    EXPECT_THAT(m_lines.Take(), testing::Contains(DebugLine{2, "Should use IVICookieToSesn"}));
}

TEST_F(ReferencesTest, ADuplicateTakesNobodysName)
{
    Register("scope", 5, kIVIType);
    // Takes the name that the next duplicate would get. Session 7 must then move on to "scope (2)"
    // and leave session 6 where it is.
    RefObject* const other = Register("scope (1)", 6, kIVIType);
    EXPECT_EQ(NameOf(Register("scope", 7, kIVIType)), "scope (2)");
    EXPECT_EQ(SessionOf(other, kIVIType), 6u);
}

TEST_F(ReferencesTest, UnknownSessionsGetANameOfTheEngines)
{
    RefObject* const first = RefnumOf(50, kIVIType);
    EXPECT_TRUE(NameOf(first).starts_with("_unnamedTask< (")) << NameOf(first);
    EXPECT_EQ(RefnumOf(50, kIVIType), first);
    EXPECT_NE(NameOf(RefnumOf(51, kIVIType)), NameOf(first));
    EXPECT_EQ(SessionOf(first, kIVIType), 50u);
    // SesnToCookie takes the type as a flattened descriptor instead of a map and an index. It must
    // find the refnum made through the map.
    AutoDSPtr<int16_t*> flatType(TDIterReadWrite::FlattenTD(TDRIVIRefnum("Scope")));
    RefObject* found = nullptr;
    EXPECT_EQ(SesnToCookie(50, flatType, &found), kNoErr);
    EXPECT_EQ(found, first);
    EXPECT_EQ(SesnToCookie(0, flatType, &found), kArgErr) << "0 was accepted as a session";
    RefObject* const door = RefnumOf(52, kUserType);
    EXPECT_EQ(SessionOf(door, kUserType), 52u);
    EXPECT_EQ(RefnumOf(52, kUserType), door);
    EXPECT_EQ(VCleanCookieByType(m_types.GetTME(kUserType).GetTD(), &first->owner), kNoErr) << "removing must succeed if there is no refnum of this type";
}

TEST_F(ReferencesTest, ListsWhatIsOpen)
{
    RefObject* const closed = Refnum("VXI0::1::INSTR");
    RefObject* const open = Opened("GPIB2::5::INSTR");
    RefObject* const other = Opened("ASRL1::INSTR");
    EXPECT_EQ(VisaClose(Opened("VXI0::2::INSTR")), kNoErr);
    AutoDSHandle<int32_t**> list;
    EXPECT_EQ(VGetAllOpenSessions(list.Slot()), kNoErr);
    // The first word is the count, and the refnums follow as 32-bit values in no fixed order. Two
    // are expected: the refnum that was never opened and the one closed again don't appear.
    const int32_t* const words = *list.Get();
    EXPECT_EQ(words[0], 2);
    EXPECT_THAT(std::vector(words + 1, words + 3), testing::UnorderedElementsAre(int32_t(open), int32_t(other)));
    EXPECT_TRUE(CallIsARefnumFunction(kRefVisa, nullptr, int32_t(open), 0));
    EXPECT_FALSE(CallIsARefnumFunction(kRefVisa, nullptr, int32_t(closed), 0));
    EXPECT_FALSE(CallIsARefnumFunction(kRefIVI, nullptr, 5, 0));
}

TEST_F(ReferencesTest, SaysWhatIsWrong)
{
    RefObject* refnum = nullptr;
    uint32_t session = 7;
    const LText name("x");
    EXPECT_EQ(VNewSesn(name.h, 0, &refnum, &m_types, kVisaType), kArgErr);
    EXPECT_EQ(VNewSesn(name.h, 5, nullptr, &m_types, kVisaType), kArgErr);
    EXPECT_EQ(VNewSesnCore(nullptr, 5, &refnum, TDR()), kArgErr);
    // This address belongs to no refnum. VNewSesnCore must reject it as an old value of the
    // result, while VCookieToSesn below accepts it and yields session 0.
    refnum = reinterpret_cast<RefObject*>(5);
    EXPECT_EQ(VNewSesnCore(nullptr, 5, &refnum, TDR()), kArgErr) << "an invalid refnum was accepted";
    EXPECT_EQ(VCookieToSesn(refnum, nullptr), kArgErr);
    EXPECT_EQ(VCookieToSesn(refnum, &session), kNoErr);
    EXPECT_EQ(session, 0u);
    // Set again, so that the 0 below proves that a failing CookieToSesn clears the session.
    session = 7;
    EXPECT_EQ(CookieToSesn(nullptr, &session, TDRIVIRefnum("Scope")), kArgErr);
    EXPECT_EQ(session, 0u);
    EXPECT_EQ(SesnToCookieTDR(5, TDR(), &refnum), kArgErr);
    EXPECT_EQ(CookieToSesn(refnum, &session, TDR()), kArgErr);
}
