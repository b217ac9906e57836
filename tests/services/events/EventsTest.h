// The event service, with a type map for the values of programs.
#pragma once
#include "components/IAppServerExec.h"
#include "core/signals/Occurrence.h"
#include "exec/cleanup/CleanupTable.h"
#include "services/events/EventRegistrations.h"
#include "services/events/EventService.h"
#include "services/events/UserEvents.h"
#include "support/DebugLines.h"
#include "support/RunningExec.h"
#include "types/catalogue/BuiltInTDs.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDVoid.h"
#include "types/kinds/texts/TDString.h"

class EventsTest : public testing::Test {
protected:
    EventsTest()
    {
        Component<IAppServerExec>::Provide(&m_server);
        EXPECT_EQ(GetEventService()->Init(), kNoErr);
        for (const TDR& type : {GetVoidTD(), GetiL(), GetStringTD(), GetUserEventRefTD(), TDR(TDRCluster(TDWCluster("two") << GetUserEventRefTD() << GetUserEventRefTD())),
                                TDR(TDRArray(1, GetUserEventRefTD())), TDR(TDRArray(2, GetUserEventRefTD()))})
            EXPECT_EQ(m_types.AddEntry(TypeMapEntry(type, 0)), kNoErr);
    }
    ~EventsTest()
    {
        EXPECT_EQ(GetEventService()->Uninit(), kNoErr);
        Component<IAppServerExec>::Provide(nullptr);
    }
    enum Type : int32_t { kVoid, kNumber, kText, kRef, kTwoRefs, kRefs, kTableOfRefs };

    uint32_t NewEvent(Type type = kNumber) { return UserEventCreate(&m_types, type); }
    MgErr Post(uint32_t event, int32_t value) { return UserEventPost(nullptr, event, &m_types, kNumber, &value, nullptr); }

    // A registration with room for so many entries. It ends with the object.
    struct Registration {
        explicit Registration(int32_t count = 1) : info(DynEventAllocRegInfo(count, 0, &refnum)) {}
        ~Registration() { DynEventFreeRegInfo(nullptr, refnum, 0, 0, 0); }
        Registration(const Registration&) = delete;
        uint32_t Queue() const { return (*info)->queue; }

        uint32_t refnum = 0;
        DynEventRegHandle info;
    };
    MgErr Register(const Registration& registration, const void* refs, Type type = kRef, int32_t entry = 0)
    {
        DynEventEntry& wanted = (*registration.info)->Entries()[entry];
        wanted = {.eventCode = kValueEvent, .eventSource = kUserEvents, .map = &m_types, .refType = type, .refs = refs, .formerRefs = wanted.refs, .parameterType = -1};
        return DynEventRegister(nullptr, registration.refnum, registration.info, 1, 0);
    }
    // Takes all values out of a queue, and returns them.
    static std::vector<int32_t> TakeAll(uint32_t queue)
    {
        std::vector<int32_t> values;
        uint32_t ref;
        while (AbstractEvent* const event = gEventOracle.GetEventData(queue, &ref)) {
            values.push_back(*static_cast<int32_t*>(event->Value()));
            gEventOracle.DecrementHandlers(queue);
        }
        return values;
    }

    RunningExec m_exec;
    IAppServerExec m_server;
    DSTM m_types;
};
using Values = std::vector<int32_t>;
