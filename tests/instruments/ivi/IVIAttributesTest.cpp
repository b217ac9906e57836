/*
 * Checks how attributes of IVI sessions are set, read and reset, and how a class session finds its
 * specific session. Calls go through IVIAttributeDSTM into real modules: the sim, old and mute
 * drivers of sim.c, which explain errors in different ways, and the library in ivi.c. The fixture
 * installs the modules, registers session 5 as "scope" and keeps the error cluster between calls.
 * IVIDowncast adds more types and registers drivers for their classes.
 */
#include "instruments/ivi/IVIAttributes.h"
#include "instruments/ivi/IVIDowncast.h"
#include "core/threads/ThEvent.h"
#include "external/ExtCode.h"
#include "external/Installed.h"
#include "instruments/visa/VisaCalls.h"
#include "instruments/visa/VisaReferences.h"
#include "objects/InstrumentClassMgrs.h"
#include "objects/ObjManagers.h"
#include "objects/StartedClasses.h"
#include "support/DebugLines.h"
#include "support/EngineThread.h"
#include "support/Texts.h"
#include "types/core/DSTM.h"
#include "types/core/descriptors/TDTypeCode.h"
#include "types/kinds/refnums/TDSessionRefnums.h"
#include <gmock/gmock.h>

using testing::EndsWith;
using testing::HasSubstr;

namespace {

// The numbers have to agree with those in sim.c, which gives 7, 8 and 9 a special behaviour. 1 has
// none there.
enum Attribute : uint32_t { kAny = 1, kFails = 7, kWarns = 8, kWaits = 9 };
constexpr int32_t kFailure = -7;

// Packs a function prefix and a library name into one literal with a null between them, so it
// can't be handled as an ordinary C string: strlen stops after the prefix.
#define DRIVER(prefix) prefix "\0sim.*"
// Four names instead of two: after the prefix and the library come the functions that get and set,
// both defined in ivi.c.
constexpr char kEngine[] = "sim\0ivi.dll\0Sim_Get\0Sim_Set";

class IVITest : public testing::Test {
protected:
    IVITest()
    {
        InstallModule("sim.out");
        std::filesystem::copy(TEST_MODULES "/ivi.out", RootFolder() + "/c/fq-rt/system/ivi.dll");
        EXPECT_EQ(InitExtCode(), kNoErr);
        // The type has to be in the map before Register, which refers to it as entry 0.
        AddType(TDRIVIRefnum("Scope"));
        m_refnum = Register("scope", 5);
    }
    // Runs before the members are destroyed, so m_classes, m_types and the debug lines still
    // exist. m_classes is declared first and therefore goes last.
    ~IVITest() override { IVIUninit(); }

    void AddType(const TDR& type) { EXPECT_EQ(m_types.AddEntry(TypeMapEntry(type, 0)), kNoErr); }
    RefObject* Register(std::string_view name, uint32_t session)
    {
        RefObject* refnum = nullptr;
        EXPECT_EQ(VNewSesn(LText(name).h, session, &refnum, &m_types, 0), kNoErr);
        return refnum;
    }
    int32_t Call(IVIAttrOp op, const char* names, uint32_t attribute, int32_t typeCode, void* value, std::string_view channel = "")
    {
        // The type of value has to match typeCode: a pointer to the number, or to the handle for
        // text. Reset passes null. m_error is left as the call set it, until TakeError.
        return IVIAttributeDSTM(op, m_refnum, LText(channel).h, names, attribute, value, TDTypeCode(typeCode), &m_error, 0, nullptr, m_isQuiet, &m_types, 0, 0);
    }
    template <class Value> Value SetAndGet(const char* names, int32_t typeCode, Value value)
    {
        Value read{};
        EXPECT_EQ(Call(kIVISet, names, kAny, typeCode, &value), 0);
        EXPECT_EQ(Call(kIVIGet, names, kAny, typeCode, &read), 0);
        return read;
    }
    std::string TakeError()
    {
        // The text is copied before its handle is disposed of. Clearing the cluster lets the next
        // call start without an error.
        const std::string source = m_error.source ? std::string((*m_error.source)->str, (*m_error.source)->str + (*m_error.source)->cnt) : "";
        DSDisposeHandle(m_error.source);
        m_error = {};
        return source;
    }

    const StartedClasses m_classes;
    DebugLines m_lines;
    DSTM m_types;
    RefObject* m_refnum = nullptr;
    ErrorIOClust m_error = {};
    bool m_isQuiet = false;
};

}  // namespace

TEST_F(IVITest, KeepsValuesOfEachType)
{
    EXPECT_EQ(SetAndGet<int32_t>(DRIVER("sim"), kTCInt32, -5), -5);
    EXPECT_EQ(SetAndGet<int64_t>(DRIVER("sim"), kTCInt64, 1LL << 40), 1LL << 40);
    EXPECT_EQ(SetAndGet<double>(DRIVER("sim"), kTCFloat64, 2.5), 2.5);
    // Any value but 0 is true, and it comes back as 1, not as 200.
    EXPECT_EQ(SetAndGet<uint8_t>(DRIVER("sim"), kTCBoolean, 200), 1);
    LText text("blue"), read("before");
    // The driver stores the channel followed by the text, so reading "CH1 blue" proves that the
    // channel arrived.
    EXPECT_EQ(Call(kIVISet, DRIVER("sim"), kAny, kTCString, &text.h, "CH1 "), 0);
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCString, &read.h), 0);
    EXPECT_EQ(read.Str(), "CH1 blue");
    // Empty text is a null handle both ways; reading it has to replace the "CH1 blue" that read
    // still holds.
    LText empty;
    EXPECT_EQ(Call(kIVISet, DRIVER("sim"), kAny, kTCString, &empty.h), 0);
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCString, &read.h), 0);
    EXPECT_EQ(read.h, nullptr);
    int32_t number = 0;
    // Operation 2 reaches sim_ResetAttribute, which stores -1. As number starts at 0, the -1 has
    // to come from the driver.
    EXPECT_EQ(Call(IVIAttrOp(2), DRIVER("sim"), kAny, kTCInt32, nullptr), 0);
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCInt32, &number), 0);
    EXPECT_EQ(number, -1);
}

// Attributes are set and read through the instrument's driver, and through the library that drivers are made with.
TEST_F(IVITest, EachSessionHasValuesOfItsOwn)
{
    RefObject* const sessions[] = {m_refnum, Register("meter", 6), Register("source", 7), Register("load", 8)};
    int32_t number = 0;
    int64_t shown = 0;
    for (int32_t i = 0; i < 4; i++) {
        m_refnum = sessions[i];
        number = i + 1, shown = i + 1;
        // The first two sessions go through the driver. The others go through the library, where
        // the attribute has to be the type code, since ivi.c picks the argument's type by it.
        EXPECT_EQ(i < 2 ? Call(kIVISet, DRIVER("sim"), kAny, kTCInt32, &number) : Call(kIVISet, kEngine, kTCInt64, kTCInt64, &shown), 0);
    }
    m_refnum = sessions[0];
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCInt32, &number), 0);
    EXPECT_EQ(number, 1);
    m_refnum = sessions[2];
    LText text;
    // ivi.c keeps the last value as text whatever its type was, so the 64-bit 3 of session 7 can
    // be read as a string.
    EXPECT_EQ(Call(kIVIGet, kEngine, kTCString, kTCString, &text.h), 0);
    EXPECT_EQ(text.Str(), "3");
}

TEST_F(IVITest, ErrorsSayWhatTheDriverSays)
{
    int32_t number = 0;
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kFails, kTCInt32, &number), kFailure);
    EXPECT_EQ(m_error.status, 1);
    EXPECT_EQ(m_error.code, kFailure);
    // The end of the text is from sim_GetError, which gets the failed code and the session.
    EXPECT_THAT(TakeError(), EndsWith(" <ERR>\n-7 in session 5"));
    // A positive status is a warning: the call returns it and the source explains it, but the
    // status of the cluster stays 0.
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kWarns, kTCInt32, &number), 8);
    EXPECT_EQ(m_error.status, 0) << "a warning was reported as an error";
    EXPECT_THAT(TakeError(), HasSubstr("8 in session 5"));
    // When quiet, the failure is only returned, and the cluster that TakeError has cleared stays
    // as it was.
    m_isQuiet = true;
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kFails, kTCInt32, &number), kFailure);
    EXPECT_EQ(m_error.code, 0);
}

TEST_F(IVITest, OlderDriversExplainInPieces)
{
    int32_t number = 0;
    EXPECT_EQ(Call(kIVIGet, DRIVER("old"), kFails, kTCInt32, &number), kFailure);
    // old_GetErrorInfo gives the codes -1 and -2 and the elaboration "too hot"; old_error_message
    // then turns each code into a text, and the pieces are joined in this order.
    EXPECT_THAT(TakeError(), EndsWith(" <ERR>\nError -1\n\nError -2\n\ntoo hot"));
    int64_t longNumber = 0;
    EXPECT_EQ(Call(kIVIGet, DRIVER("old"), kAny, kTCInt64, &longNumber), kResourceNotFoundErr) << "the driver has no function for this type";
    // Only sim has a function to reset an attribute.
    EXPECT_EQ(Call(IVIAttrOp(2), DRIVER("old"), kAny, kTCInt32, nullptr), kResourceNotFoundErr);
    (void)TakeError();
}

TEST_F(IVITest, RefusesWhatNoDriverCanDo)
{
    int32_t number = 0;
    m_isQuiet = true;
    EXPECT_EQ(Call(kIVIGet, DRIVER("mute"), kAny, kTCInt32, &number), kResourceNotFoundErr) << "the driver has no function for error texts, so it must be refused";
    EXPECT_EQ(Call(kIVIGet, "sim\0missing.*", kAny, kTCInt32, &number), kNotFoundErr);
    // Adding '\0' as a char keeps the null inside the string; a literal "\0" would add nothing,
    // and the two names would run together.
    EXPECT_EQ(Call(kIVIGet, (std::string(231, 'p') + '\0' + "sim.*").c_str(), kAny, kTCInt32, &number), kArgErr);
    EXPECT_EQ(Call(kIVIGet, (std::string("sim") + '\0' + std::string(256, 'l')).c_str(), kAny, kTCInt32, &number), kArgErr);
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCInt32, &number), 0) << "a call that was refused before must not affect this one";
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCInt16, &number), kArgErr);
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCInt32, &number, std::string(256, 'c')), kIVIChannelTooLong);
    // This is no address of an object, so the reference has to be checked before anything is read
    // through it.
    m_refnum = reinterpret_cast<RefObject*>(5);
    EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kAny, kTCInt32, &number), kVisaInvalidObject);
}

TEST_F(IVITest, TheLibraryBehindDriversTakesValuesOfEachType)
{
    LText set("blue"), text;
    // Reads back as text what the library got last, which shows whether the variable argument was
    // passed with the right type.
    const auto lastSet = [&] {
        EXPECT_EQ(Call(kIVIGet, kEngine, kTCString, kTCString, &text.h), 0);
        return text.Str();
    };
    // 2^40 doesn't fit in 32 bits, so a value that was cut would show.
    int64_t longNumber = -(1LL << 40);
    EXPECT_EQ(Call(kIVISet, kEngine, kTCInt64, kTCInt64, &longNumber), 0);
    EXPECT_EQ(lastSet(), "-1099511627776");
    double real = 2.5;
    EXPECT_EQ(Call(kIVISet, kEngine, kTCFloat64, kTCFloat64, &real), 0);
    EXPECT_EQ(lastSet(), "2.5");
    EXPECT_EQ(Call(kIVISet, kEngine, kTCString, kTCString, &set.h), 0);
    EXPECT_EQ(lastSet(), "blue");
    // The library answers 256 in 16 bits. Its low byte is 0, so taking just that byte would give
    // false.
    uint8_t isTrue = 0;
    EXPECT_EQ(Call(kIVIGet, kEngine, kTCBoolean, kTCBoolean, &isTrue), 0);
    EXPECT_EQ(isTrue, 1);
    EXPECT_EQ(Call(IVIAttrOp(2), kEngine, kAny, kTCInt32, nullptr), 0);
    int32_t cleared = 0, unknown = 0;
    m_isQuiet = true;
    // ivi.c refuses attribute 1 with -9. Attribute kTCInt32 then reads how often
    // Ivi_ClearErrorInfo was called for this session: once, although the call was quiet.
    EXPECT_EQ(Call(kIVIGet, kEngine, kAny, kTCInt32, &unknown), -9);
    EXPECT_EQ(Call(kIVIGet, kEngine, kTCInt32, kTCInt32, &cleared), 0);
    EXPECT_EQ(cleared, 1) << "the library's error wasn't cleared";
}

// Without an error, a program would go on with the number from the call before.
TEST_F(IVITest, WhatTheEngineRefusesIsAnError)
{
    const struct { const char* names; int32_t typeCode, code; } cases[] = {
        {"sim\0missing.*", kTCInt32, kNotFoundErr}, {DRIVER("old"), kTCInt64, kResourceNotFoundErr}, {DRIVER("sim"), kTCInt16, kArgErr}};
    for (const auto& c : cases) {
        int64_t number = -1;
        EXPECT_EQ(Call(kIVIGet, c.names, kAny, c.typeCode, &number), c.code);
        EXPECT_EQ(m_error.status, 1) << c.code;
        EXPECT_EQ(m_error.code, c.code);
        (void)TakeError();
    }
}

// The driver's code has to stay loaded until the call has returned.
TEST_F(IVITest, ASessionMayBeDisposedOfDuringACall)
{
    // The driver writes to this variable and waits on it from the other thread, so it has to get
    // this very address: 1 means the call is inside, 2 lets it return.
    volatile int32_t value = 0;
    EngineThread caller([&] { EXPECT_EQ(Call(kIVIGet, DRIVER("sim"), kWaits, kTCInt32, const_cast<int32_t*>(&value)), 0); });
    while (value != 1)
        ThSleep(1);
    // Has to return while the call is still inside the driver. If it waited for the call, the 2
    // below would never be written.
    EXPECT_EQ(VDisposeSesn(m_refnum), kNoErr);
    value = 2;
    caller.Join();
    EXPECT_EQ(VDisposeSesn(m_refnum), kVisaInvalidObject);
}

// -- From a class of instruments to a specific one

class IVIDowncast : public IVITest {
protected:
    IVIDowncast()
    {
        // The order matters: "Scope" is entry 0 from IVITest, so these become the targets 1 and 2
        // of Prepare.
        AddType(TDRIVIRefnum("Sim"));
        AddType(TDRIVIRefnum("Other"));
    }
    void AddClass(const char* className, const char* name, const char* library)
    {
        // The class is found by the id of its refnum type, so className has to be the name the
        // type was made with. The one name serves for all three that AddClass takes.
        const TDROMId id = TDRRefnum(TDRIVIRefnum(className)).GetDAZu();
        const PathRef path(library, PathRef::kStringUnix);
        EXPECT_EQ(static_cast<OMIVIClassMgr*>(ObjManagers::GetClassMgr(id))->AddClass(id, name, name, name, &path), kNoErr);
    }
    int32_t Prepare(int32_t target) { return IVIPrepareDowncastSesn(m_refnum, &m_types, target, 0); }
    uint32_t SpecificSession()
    {
        uint32_t session = 0;
        EXPECT_EQ(IVICookieToSesn(m_refnum, &session, kIVISpecificSession), kNoErr);
        return session;
    }
};

TEST_F(IVIDowncast, AsksTheClassDriverForTheInstrument)
{
    EXPECT_EQ(Prepare(1), kNoIVIClassErr) << "the class is unknown, but was accepted";
    AddClass("Scope", "sim", "sim.out");
    EXPECT_EQ(Prepare(1), kOtherIVIDriverErr) << "the class driver isn't the instrument's driver, but was accepted";
    // The driver calls itself "SIM", which has to match "Sim" regardless of case. "Other" has the
    // same library but not the name, so target 2 is refused.
    AddClass("Sim", "Sim", "sim.out");
    AddClass("Other", "Other", "sim.out");
    EXPECT_EQ(Prepare(2), kOtherIVIDriverErr);
    // A refused attempt must leave no specific session behind.
    EXPECT_EQ(SpecificSession(), 0u);
    EXPECT_EQ(Prepare(1), kNoErr);
    // sim_GetSpecificDriverCHandle answers with the session plus one: 5 + 1.
    EXPECT_EQ(SpecificSession(), 6u);
    EXPECT_EQ(IVIPrepareDowncastSesn(nullptr, &m_types, 1, 0), kNoIVIClassErr);
    EXPECT_EQ(VDisposeSesn(m_refnum), kNoErr);
    EXPECT_EQ(Prepare(1), kVisaInvalidObject);
}

TEST_F(IVIDowncast, AWarningLosesNoSession)
{
    AddClass("Scope", "sim", "sim.out");
    AddClass("Sim", "Sim", "sim.out");
    // The driver takes its status for this question from the session's number, so session 8 gives
    // a warning along with the valid handle 9.
    m_refnum = Register("warns", kWarns);
    EXPECT_EQ(Prepare(1), kWarns);
    EXPECT_EQ(SpecificSession(), kWarns + 1u);
}

// A name that is already registered keeps its session, whichever type the program uses for it.
TEST_F(IVIDowncast, ASessionThatIsKnownReplacesNone)
{
    AddClass("Scope", "sim", "sim.out");
    AddClass("Sim", "Sim", "sim.out");
    const auto idOf = [](const char* name) { return TDRRefnum(TDRIVIRefnum(name)).GetDAZu(); };
    // Makes Sim a kind of Scope, so that the name can be registered again below as entry 1, the
    // specific type.
    EXPECT_EQ(ObjManagers::AddParentForClassId(idOf("Sim"), idOf("Scope"), kOMImplements), kNoErr);
    EXPECT_EQ(Prepare(1), kNoErr);
    RefObject* again = nullptr;
    EXPECT_EQ(VNewSesn(LText("scope").h, 5, &again, &m_types, 1), kNoErr);
    EXPECT_EQ(again, m_refnum);
    EXPECT_EQ(SpecificSession(), 6u);
}

TEST_F(IVIDowncast, TheLibraryBehindDriversCannotTell)
{
    // ivi.c gives "sim" as the prefix, but has no function that returns a specific session, so the
    // downcast fails at that step.
    AddClass("Scope", "sim", "ivi.dll");
    AddClass("Sim", "Sim", "sim.out");
    EXPECT_EQ(Prepare(1), kVisaInvalidObject);
    int32_t cleared = -1;
    EXPECT_EQ(Call(kIVIGet, kEngine, kTCInt32, kTCInt32, &cleared), 0) << "the driver's functions must remain usable";
}
