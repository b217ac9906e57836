// The programs of ProgramSequences run at the same time, each on its own thread and with each other's references. The test doesn't wait for
// one before it gives an order to the next. Meanwhile programs are stopped and removed, an application ends while its program runs,
// steps with files fail, and memory runs out. The test only checks that nothing hangs, and that nothing is left in the end.
#include "core/memory/AllocTracker.h"
#include "core/threads/ThThread.h"
#include "engine/support/OrderedPrograms.h"
#include "exec/systems/EContext.h"
#include "platform/FileFaults.h"
#include "support/LeakCheck.h"
#include <map>

namespace {

using namespace orders;

class ProgramsAtOnce : public OrderedPrograms {
protected:
    void TearDown() override
    {
        EndFaults();
        OrderedPrograms::TearDown();
    }

    struct Task {
        OrderWork work;
        int32_t kind = kText;
        uint32_t ref = 0;
        int32_t number = 0;
        std::string text = "";
    };

    uint32_t AnyOf(const std::vector<uint32_t>& refs)
    {
        constexpr size_t kNewest = 6;
        if (refs.empty() || m_sequence->OneIn(20))
            return m_sequence->Below(3);
        return refs[refs.size() - 1 - m_sequence->Below(uint32_t(std::min(refs.size(), kNewest)))];
    }
    // Programs that use a queue or notifier must be compiled for the kind of value that it holds.
    int32_t KindOfChannel(OrderWork maker, uint32_t ref) const
    {
        const auto found = m_kinds.find({maker, ref});
        return found == m_kinds.end() ? 0 : found->second;
    }
    Task AnyTask()
    {
        static constexpr OrderWork kAll[] = {
            kMake, kWrap, kUnwrap, kFlattenIt, kUnflattenIt, kNewQueue, kPut, kPut, kPut, kPutInFront, kPutAnyway, kTake, kTake, kTake, kPreview,
            kCountElements, kFlushQueue, kEndQueue, kNewNotifier, kAnnounce, kAnnounce, kHear, kHearNext, kCancel, kEndNotifier, kNewValueRef,
            kChangeValue, kChangeValue, kEndValueRef, kOpenFile, kAppend, kAppend, kReadOn, kToStart, kCloseFile, kNewEvent, kListen, kSendEvent,
            kSendEvent, kTakeEvent, kTakeEvent, kEndEvent, kOpenUnit, kCallUnit, kCallUnit, kCloseUnit, kFail, kReadLevel, kWriteLevel, kShow, kTakeGiven};
        static constexpr const char* kNames[] = {"", "left", "right"};
        Task task{m_sequence->OneOf(kAll)};
        const int32_t anyKind = int32_t(m_sequence->Below(kKinds));
        switch (task.work) {
        case kMake: return {kMake, int32_t(m_sequence->Below(kVariant)), 0, int32_t(m_sequence->Below(1000)), "made"};
        case kWrap: return {kWrap, int32_t(m_sequence->Below(kVariant))};
        case kNewQueue:
        case kNewNotifier: return {task.work, anyKind, 0, int32_t(m_sequence->Below(4)) - 1, m_sequence->OneOf(kNames)};
        case kPut: case kPutInFront: case kPutAnyway: case kTake: case kPreview: case kCountElements: case kFlushQueue: case kEndQueue:
            task.ref = AnyOf(m_refs[kNewQueue]);
            break;
        case kAnnounce: case kHear: case kHearNext: case kCancel: case kEndNotifier:
            task.ref = AnyOf(m_refs[kNewNotifier]);
            break;
        case kNewValueRef: return {kNewValueRef, anyKind};
        case kChangeValue: case kEndValueRef: return {task.work, anyKind, AnyOf(m_refs[kNewValueRef])};
        case kOpenFile: return {kOpenFile, 0, 0, int32_t(m_sequence->OneIn(3)), "/c/works" + std::to_string(m_sequence->Below(3))};
        case kAppend: case kReadOn: case kToStart: case kCloseFile: return {task.work, anyKind, AnyOf(m_refs[kOpenFile])};
        case kListen: case kSendEvent: case kEndEvent: return {task.work, kText, AnyOf(m_refs[kNewEvent])};
        case kOpenUnit: return {kOpenUnit, 0, 0, 0, "/c/tally.kq"};
        case kCallUnit: case kCloseUnit: return {task.work, 0, AnyOf(m_refs[kOpenUnit])};
        case kFail: return {kFail, 0, 0, m_sequence->OneIn(4) ? 13 : 7};
        default: return task;
        }
        task.kind = KindOfChannel(task.work < kNewNotifier ? kNewQueue : kNewNotifier, task.ref);
        task.number = int32_t(m_sequence->Below(8)) - 1;  // a time in milliseconds, or whether all references to the object end
        return task;
    }

    void Hear(OrderedProgram& program)
    {
        if (!program.box.made || program.box.error || program.box.work == kTakeEvent)
            return;
        m_refs[OrderWork(program.box.work)].push_back(program.box.made);
        m_numbers.push_back(program.box.made);
        if (program.box.work == kNewQueue || program.box.work == kNewNotifier)
            m_kinds[{OrderWork(program.box.work), program.box.made}] = program.box.kind;
        program.box.made = 0;
    }
    void GiveTask(OrderedProgram& program)
    {
        Hear(program);
        const Task task = AnyTask();
        m_sequence->Note(LineOf(program, task.work, task.kind, task.ref, task.number, task.text));
        program.Give(task.work, task.kind, task.ref, task.number, task.text, task.number);
    }

    // -- Disturbances

    void Stop(OrderedProgram& program)
    {
        m_sequence->Note(program.name + " is stopped");
        (void)ContextDoResetKQ(program.unit);  // it may have ended
        Await(program.name + " ends", [&] { return !IsActive(program.unit); });
        Hear(program);
        program.isRunning = false;
    }
    void Remove(OrderedProgram& program)
    {
        if (m_sequence->OneIn(2) && program.isRunning)
            Stop(program);
        m_sequence->Note(program.name + " is removed");
        program.clumps = nullptr;
        RemoveUnit(std::exchange(program.unit, nullptr));
        program.isRunning = false;
    }
    void EndGuest()
    {
        m_sequence->Note("the other application ends");
        JQContext* const former = m_guest;
        m_programs[kGuest].clumps = nullptr;
        EXPECT_EQ(CloseJQContextObj(&m_guest), kNoErr);
        Await("the application ends", [=] { return !JQContext::IsValidContext(former); });
        m_programs[kGuest].unit = nullptr;
        m_programs[kGuest].isRunning = false;
        m_guest = OpenGuestContext();
    }
    // Lets one of the next steps that programs make with files fail.
    void FailWithFiles()
    {
        s_left = int32_t(m_sequence->Below(30));
        m_sequence->Note("a step with files fails after " + std::to_string(s_left));
        gFileRefuseProc = [](FileStep, uint32_t*) { return !ThIsStartUpThread() && s_left-- == 0 ? EIO : 0; };
    }
    // Lets one of the next allocations of a program fail, if its present order can bear that.
    void FailWithMemory()
    {
        s_left = int32_t(m_sequence->Below(30));
        s_programs = m_programs;
        m_sequence->Note("no memory after " + std::to_string(s_left));
        gAllocRefuseProc = [](size_t) { return IsInNeed() && s_left-- == 0; };
    }
    // Removed programs don't count: another unit, which can't bear a failure, may start where their clumps were.
    static bool IsInNeed()
    {
        const QElement* const running = GetCurrentQElement();
        for (uint32_t i = 0; running && i < kPrograms; i++)
            if (s_programs[i].clumps == running->dataSpace)
                return MayFail(OrderWork(s_programs[i].box.work)) && !s_programs[i].IsThrough();
        return false;
    }
    static void EndFaults()
    {
        gFileRefuseProc = nullptr;
        gAllocRefuseProc = nullptr;
    }

    void Step()
    {
        OrderedProgram& program = m_sequence->OneOf(m_programs);
        if (!program.unit)
            return LoadProgram(program, uint32_t(&program - m_programs));
        if (program.isRunning && !IsActive(program.unit))  // it ended by itself because of an error
            program.isRunning = false;
        if (!program.isRunning) {
            m_sequence->Note(program.name + " starts");
            return StartProgram(program);
        }
        const uint32_t chance = m_sequence->Below(400);
        if (chance == 0)
            return Remove(program);
        if (chance == 1)
            return EndGuest();
        if (chance < 4)
            return FailWithFiles();
        if (chance < 8)
            return Stop(program);
        if (chance < 12)
            return FailWithMemory();
        if (chance < 16)
            return LetNeighbourComeOrGo(*m_sequence, true);
        if (program.IsThrough())
            return GiveTask(program);
        if (std::ranges::all_of(m_programs, [](const OrderedProgram& each) { return each.isRunning && !each.IsThrough(); }) && m_sequence->OneIn(4))
            return Stop(program);  // all programs may be waiting for each other
        RunIdleStep(true);
    }
    void Run(Sequence& sequence)
    {
        m_sequence = &sequence;
        for (OrderedProgram& program : m_programs)
            LoadProgram(program, uint32_t(&program - m_programs));
        for (int32_t step = 0; step < 500 && !HasFailure(); step++)
            Step();
        EndFaults();
        for (OrderedProgram& program : m_programs) {
            if (program.isRunning)
                Stop(program);
            if (program.unit)
                RemoveUnit(std::exchange(program.unit, nullptr));
        }
        CheckNothingIsLeft();
        m_refs.clear();
        m_kinds.clear();
    }

    static inline std::atomic<int32_t> s_left = 0;
    static inline const OrderedProgram* s_programs = nullptr;
    Sequence* m_sequence = nullptr;
    OrderedProgram m_programs[kPrograms];
    std::map<OrderWork, std::vector<uint32_t>> m_refs;  // by the order that made them
    std::map<std::pair<OrderWork, uint32_t>, int32_t> m_kinds;  // a queue and a notifier may have the same number
};

TEST_F(ProgramsAtOnce, LeaveNothing)
{
    RunSequences(2, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace
