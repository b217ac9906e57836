#include "instruments/visa/VisaEvents.h"
#include "instruments/visa/StandIn.h"
#include "instruments/visa/VisaUSB.h"
#include "instruments/visa/VisaArrays.h"
#include "support/EngineThread.h"
#include <gmock/gmock.h>

using testing::HasSubstr;
using testing::Not;

namespace {

constexpr uint32_t kUSBInterrupt = 0x3FFF2037;
constexpr int32_t kEnabledBefore = 0x3FFF0002;

class EventsTest : public VisaTest {
protected:
    int32_t Enable(RefObject* refnum, uint32_t type, uint16_t mechanism = kVisaQueue) { return VisaEnableEvent(refnum, type, mechanism, 0, &m_types, 0); }
    int32_t Disable(RefObject* refnum, uint32_t type) { return VisaDisableEvent(refnum, type, kVisaQueue, &m_types, 0); }
    int32_t Discard(RefObject* refnum, uint32_t type) { return VisaDiscardEvents(refnum, type, kVisaAllMechanisms, &m_types, 0); }
    int32_t Wait(RefObject* refnum, uint32_t type, uint32_t timeout, RefObject** event = nullptr, VisaIOState* state = nullptr)
    {
        return VisaWaitOnEvent(refnum, type, timeout, &m_types, 0, &m_came, event, state);
    }
    void Send(RefObject* refnum, std::string_view text)
    {
        VisaIOState state{};
        uint32_t count = 0;
        EXPECT_EQ(VisaWrite(refnum, LText(text).h, &count, &state, &m_types, 0), 0);
        EXPECT_EQ(state.status, 0);
    }

    uint32_t m_came = 0;
};

}  // namespace

TEST_F(EventsTest, AServiceRequestEndsAWait)
{
    RefObject* const refnum = Refnum("GPIB2::5::INSTR");
    ASSERT_EQ(Enable(refnum, kVisaServiceRequest), 0);
    Send(refnum, "SRQ 20");
    RefObject* event = nullptr;
    EXPECT_EQ(Wait(refnum, kVisaServiceRequest, 60000, &event), 0);
    EXPECT_EQ(m_came, kVisaServiceRequest);
    LText name;
    EXPECT_EQ(VCookieToName(event, &name.h), kNoErr);
    EXPECT_THAT(name.Str(), HasSubstr("GPIB2::5::INSTREvent ("));
    EXPECT_EQ(m_standIn.OpenObjects(), 2);
    EXPECT_EQ(VisaClose(event), 0);
    EXPECT_FALSE(RefObjLookupRefnum(event, kTakesLock)) << "the event's refnum must end when the event is closed";
    EXPECT_EQ(m_standIn.OpenObjects(), 1);
}

TEST_F(EventsTest, AllEnabledEventsAreThoseOfPrograms)
{
    RefObject* const refnum = Refnum("USB0::1::INSTR");
    EXPECT_EQ(Wait(Opened("USB0::1::INSTR"), kVisaAllEnabledEvents, 0), kVisaNotEnabled);
    EXPECT_EQ(Enable(refnum, kVisaServiceRequest), 0);
    EXPECT_EQ(Enable(refnum, kUSBInterrupt), 0);
    EXPECT_EQ(Enable(refnum, kUSBInterrupt), kEnabledBefore);
    EXPECT_EQ(Wait(refnum, kVisaAllEnabledEvents, 5), kVisaTimeout);
    EXPECT_EQ(VisaUSBCtrlOut(refnum, 1, 2, 3, 4, LText("hot").h, &m_types, 0), 0);
    EXPECT_EQ(Wait(refnum, kVisaAllEnabledEvents, kVisaNoTimeout), 0);
    EXPECT_EQ(m_came, kUSBInterrupt);
    EXPECT_EQ(VisaUSBCtrlOut(refnum, 1, 2, 3, 4, nullptr, &m_types, 0), 0);
    EXPECT_EQ(Discard(refnum, kVisaAllEnabledEvents), 0);
    EXPECT_EQ(Wait(refnum, kUSBInterrupt, 0), kVisaTimeout);
    EXPECT_EQ(Disable(refnum, kVisaServiceRequest), 0);
    EXPECT_EQ(refnum->visaRecord->events, std::vector{kUSBInterrupt});
    EXPECT_EQ(Disable(refnum, kVisaAllEnabledEvents), 0);
    EXPECT_EQ(Wait(refnum, kVisaAllEnabledEvents, 0), kVisaNotEnabled);
    EXPECT_EQ(Wait(refnum, kUSBInterrupt, 0), kVisaNotEnabled) << "the event is still enabled in the library";
}

// Closing a session ends its waits for one event or for any, whatever their timeout is.
TEST_F(EventsTest, AClosedSessionEndsItsWaits)
{
    for (const uint32_t type : {uint32_t(kVisaServiceRequest), uint32_t(kVisaAllEnabledEvents)}) {
        RefObject* const refnum = Opened("ASRL1::INSTR");
        ASSERT_EQ(Enable(refnum, kVisaServiceRequest), 0);
        (void)m_standIn.TakeLog();
        EngineThread waiter([&] { EXPECT_EQ(Wait(refnum, type, kVisaNoTimeout), kVisaAborted); });
        while (m_standIn.TakeLog().find("viWaitOnEvent") == std::string::npos)
            ThSleep(1);
        EXPECT_EQ(VisaClose(refnum), 0);
        waiter.Join();
    }
}

// A wait consists of several calls of the library. The session may be closed between any two of them.
TEST_F(EventsTest, AClosedSessionEndsItsWaitsBetweenTwoCalls)
{
    static RefObject* closing;
    static int32_t callsLeft;
    const OtherCalls calls;
    gVisaLib.viWaitOnEvent = [](uint32_t session, uint32_t type, uint32_t, uint32_t* cameType, uint32_t* context) {
        const int32_t status = OtherCalls::standIn.viWaitOnEvent(session, type, 0, cameType, context);
        if (--callsLeft == 0) {
            EXPECT_EQ(VisaClose(closing), 0);
        }
        return status;
    };
    for (const uint32_t type : {uint32_t(kVisaServiceRequest), uint32_t(kVisaAllEnabledEvents)})
        for (const int32_t closingCall : {1, 2, 3}) {
            closing = Opened("ASRL1::INSTR");
            ASSERT_EQ(Enable(closing, kVisaServiceRequest), 0);
            ASSERT_EQ(Enable(closing, kUSBInterrupt), 0);
            callsLeft = closingCall;
            EXPECT_EQ(Wait(closing, type, kVisaNoTimeout), kVisaAborted) << closingCall;
        }
    closing = Opened("ASRL1::INSTR");
    ASSERT_EQ(Enable(closing, kVisaServiceRequest), 0);
    callsLeft = 2;
    VisaIOState state{0, kVisaIOStarts, 0, 0};
    EXPECT_EQ(Wait(closing, kVisaServiceRequest, 60000, nullptr, &state), 0);
    EXPECT_EQ(VisaClose(closing), 0);
    state.mode = kVisaIOPolls;
    EXPECT_EQ(Wait(closing, kVisaServiceRequest, 0, nullptr, &state), kVisaAborted);
    EXPECT_EQ(state.pending, 0u);
}

TEST_F(EventsTest, AClumpCanAskAgainAndAgain)
{
    RefObject* const refnum = Opened("GPIB2::5::INSTR");
    ASSERT_EQ(Enable(refnum, kVisaServiceRequest), 0);
    VisaIOState state{0, kVisaIOStarts, 0, 0};
    EXPECT_EQ(Wait(refnum, kVisaServiceRequest, 60000, nullptr, &state), 0);
    EXPECT_EQ(state.pending, 1u);
    Send(refnum, "SRQ 5");
    state.mode = kVisaIOPolls;
    RefObject* event = nullptr;
    while (state.pending) {
        ThSleep(1);
        ASSERT_EQ(Wait(refnum, kVisaServiceRequest, 0, &event, &state), 0);
    }
    EXPECT_NE(event, nullptr);
    EXPECT_EQ(VisaClose(event), 0);
    state.mode = kVisaIOStarts;
    EXPECT_EQ(Wait(refnum, kVisaServiceRequest, 0, nullptr, &state), kVisaTimeout) << "a wait of 0 ms must time out at once";
    EXPECT_EQ(state.pending, 0u);
}

TEST_F(EventsTest, RefusesWhatItCannotQueue)
{
    RefObject* const refnum = Opened("ASRL1::INSTR");
    EXPECT_EQ(Enable(refnum, kVisaIOCompletion), kVisaInvalidEvent);
    EXPECT_EQ(Enable(refnum, kVisaServiceRequest, kVisaHandlerCalls), kVisaNoSuchMechanism);
    EXPECT_EQ(Enable(refnum, kVisaServiceRequest, 3), kVisaInvalidMechanism);
    EXPECT_EQ(Disable(refnum, kVisaIOCompletion), kVisaInvalidEvent);
    EXPECT_EQ(Discard(refnum, kVisaIOCompletion), kVisaInvalidEvent);
    EXPECT_EQ(VisaDiscardEvents(refnum, kVisaServiceRequest, 3, &m_types, 0), kVisaInvalidMechanism);
    EXPECT_EQ(Wait(refnum, kVisaIOCompletion, 0), kVisaInvalidEvent);
    EXPECT_EQ(Wait(nullptr, kVisaServiceRequest, 0), kArgErr);
    EXPECT_EQ(Wait(reinterpret_cast<RefObject*>(5), kVisaServiceRequest, 0), kVisaInvalidObject);
    for (uint32_t type = 1; type <= kMaxVisaEvents; type++)
        ASSERT_EQ(Enable(refnum, type), 0);
    (void)m_standIn.TakeLog();
    EXPECT_EQ(Enable(refnum, 100), kMemErr);
    EXPECT_THAT(m_standIn.TakeLog(), Not(HasSubstr("viEnableEvent")));
}

// If opening the instrument gave a warning, the call returned that warning as if it had succeeded, and sent nothing.
TEST_F(EventsTest, USBInstrumentsGetBytesAlsoWhenTheyAreOpenedWithAWarning)
{
    const OtherCalls calls;
    gVisaLib.viOpen = [](uint32_t manager, const char* name, uint32_t accessMode, uint32_t timeout, uint32_t* session) {
        constexpr int32_t kDoesntAnswerYet = 0x3FFF007D;
        const int32_t status = OtherCalls::standIn.viOpen(manager, name, accessMode, timeout, session);
        return status ? status : kDoesntAnswerYet;
    };
    (void)m_standIn.TakeLog();
    EXPECT_EQ(VisaUSBCtrlOut(Refnum("USB0::1::INSTR"), 1, 2, 3, 4, LText("hot").h, &m_types, 0), 0);
    EXPECT_THAT(m_standIn.TakeLog(), HasSubstr("viUsbControlOut"));
}

TEST_F(EventsTest, USBInstrumentsGetAndSendBytes)
{
    RefObject* const refnum = Opened("USB0::1::INSTR");
    ASSERT_EQ(Enable(refnum, kUSBInterrupt), 0);
    (void)m_standIn.TakeLog();
    EXPECT_EQ(VisaUSBCtrlOut(refnum, 1, 2, 3, 4, LText("hot").h, &m_types, 0), 0);
    EXPECT_THAT(m_standIn.TakeLog(), HasSubstr(", 3, 4, 1, 2, 3)\n")) << "expected request type, request, value, index and length";
    AutoDSHandle<UHandle> data;
    const auto text = [&] { return std::string(FirstOf<char>(data), CountOf(data)); };
    EXPECT_EQ(VisaUSBCtrlIn(refnum, 1, 2, 3, 4, 100, data.Slot(), &m_types, 0), 0);
    EXPECT_EQ(text(), "hot");
    EXPECT_EQ(VisaUSBCtrlIn(refnum, 1, 2, 3, 4, 2, data.Slot(), &m_types, 0), 0);
    EXPECT_EQ(text(), "ho");
    EXPECT_EQ(VisaUSBCtrlIn(Refnum("NOSUCH::1"), 1, 2, 3, 4, 2, data.Slot(), &m_types, 0), int32_t(0xBFFF0011));
    EXPECT_EQ(text(), "");
    EXPECT_EQ(VisaUSBCtrlIn(refnum, 1, 2, 3, 4, 0, nullptr, &m_types, 0), 0);
    EXPECT_EQ(VisaUSBCtrlOut(refnum, 1, 2, 3, 4, LText(std::string(65536, 'x')).h, &m_types, 0), kVisaInvalidLength);

    RefObject* event = nullptr;
    ASSERT_EQ(Wait(refnum, kUSBInterrupt, 0, &event), 0);
    uint32_t number = 0;
    EXPECT_EQ(VCookieToSesn(event, &number), kNoErr);
    EXPECT_EQ(VisaGetUSBIntData(number, data.Slot()), 0);
    EXPECT_EQ(text(), "hot");
    for (const uint32_t none : {0u, ~0u}) {
        EXPECT_EQ(VisaGetUSBIntData(number, data.Slot()), 0);
        EXPECT_EQ(VisaGetUSBIntData(none, data.Slot()), kVisaInvalidObject);
        EXPECT_EQ(text(), "");
    }
    EXPECT_EQ(VisaGetUSBIntData(number, nullptr), 0);

    EXPECT_EQ(VisaGetUSBIntData(number, data.Slot()), 0);
    const OtherCalls calls;
    gVisaLib.viGetAttribute = [](uint32_t object, uint32_t attribute, void* value) {
        return attribute == kVisaUSBInterruptData ? kVisaIOError : OtherCalls::standIn.viGetAttribute(object, attribute, value);
    };
    EXPECT_EQ(VisaGetUSBIntData(number, data.Slot()), kVisaIOError);
    EXPECT_EQ(text(), "");
}
