// Units that do what a test orders, three in the engine's own application and one in another, and the values that the test expects them to keep.
#pragma once
#include "core/memory/AutoDeletor.h"
#include "core/signals/Occurrence.h"
#include "core/times/Clock.h"
#include "engine/support/GuestContext.h"
#include "engine/support/RunningEngine.h"
#include "external/Installed.h"
#include "files/paths/PathFunctions.h"
#include "headless/AppSwitches.h"
#include "objects/IsARefnum.h"
#include "server/refs/KQRef.h"
#include "support/LeakCheck.h"
#include "support/Sequences.h"
#include "text/strings/StringUtils.h"
#include "types/core/DSTM.h"
#include "types/core/variants/JqVariant.h"
#include "types/kinds/refnums/RefnumKinds.h"
#include <sstream>
#include <thread>

namespace orders {
#include "engine/support/units/Orders.h"
}

// Describes a value: a letter for its kind, then a number or the text itself. In a variant's description, that of its value follows the letter.
using Believed = std::string;

inline std::string TextOf(int32_t number) { return number ? std::to_string(number) + std::string(size_t(number % 40), 'x') : ""; }
inline int32_t KindOf(const Believed& value) { return int32_t(std::string("TDWRUV").find(value.at(0))); }
inline Believed ValueOf(int32_t kind, int32_t number)
{
    return kind == orders::kText ? "T" + TextOf(number) : "TDWRUV"[kind] + (kind == orders::kVariant ? "" : std::to_string(number));
}

class OrderedProgram {
public:
    enum Terminal : int32_t { kOrders, kGiven, kShown };

    Believed kept[orders::kKinds];
    orders::Orders box{};  // the last order, and what came of it
    Gexon* unit = nullptr;  // null: it isn't loaded
    std::string name;
    JQContext* context = nullptr;
    bool isRunning = false;
    const DSHeader* clumps = nullptr;  // header of the run's data, by which other threads recognise its clumps

    OrderedProgram()
    {
        for (int32_t kind = 0; kind < orders::kKinds; kind++)
            kept[kind] = ValueOf(kind, 0);
    }
    bool IsThrough() const { return __atomic_load_n(&box.done, __ATOMIC_ACQUIRE) == box.asked; }
    void Give(orders::OrderWork work, int32_t kind = 0, uint32_t ref = 0, int32_t number = 0, const std::string& text = "", int32_t ms = -1)
    {
        box.work = work;
        box.kind = kind;
        box.ref = ref;
        box.number = number;
        box.milliseconds = ms;
        text.copy(box.text, sizeof box.text - 1);
        box.text[std::min(text.size(), sizeof box.text - 1)] = 0;
        __atomic_store_n(&box.asked, box.asked + 1, __ATOMIC_RELEASE);
        (void)Occur(box.occurrence);  // it may just have ended
    }
    // Returns the kind of the first value that isn't as expected; empty if there is none.
    std::string Differs() const
    {
        for (int32_t kind = 0; kind < orders::kKinds; kind++)
            if (!Holds(kept[kind], box.kept[kind]))
                return "kept " + kept[kind].substr(0, 60);
        return "";
    }
    std::string Text() const { return StdStringFromLStr(*static_cast<LStrHandle*>(box.kept[orders::kText])); }

private:
    template <class T> static T At(const void* datum, size_t offset) { return *reinterpret_cast<const T*>(static_cast<const uint8_t*>(datum) + offset); }
    static bool HoldsNumbers(int32_t number, UHandle array)
    {
        const int32_t count = number ? number % 9 + 1 : 0;
        if ((array ? At<int32_t>(*array, 0) : 0) != count)
            return false;
        for (int32_t i = 0; i < count; i++)
            if (At<double>(*array, 8 + 8 * size_t(i)) != number + i)
                return false;
        return true;
    }
    const TDR& TypeOf(int32_t kind) const { return unit->m_execution.dataBlock->Header()->typeMap->GetTME(uint32_t(box.types[kind])).GetTD(); }
    bool HoldsVariant(const Believed& inside, const JqVariant* variant) const
    {
        if (inside.empty() || !variant)
            return inside.empty() && (!variant || variant->IsEmpty());
        return !(variant->GetType().CmpTD(TypeOf(KindOf(inside)), 0) & ~kDiffSlight) && Holds(inside, variant->GetData());
    }
    bool Holds(const Believed& value, const void* datum) const
    {
        const std::string rest = value.substr(1);
        const int32_t kind = KindOf(value), number = kind == orders::kText || kind == orders::kVariant ? 0 : std::stoi(rest);
        switch (kind) {
        case orders::kText: return StdStringFromLStr(At<LStrHandle>(datum, 0)) == rest;
        case orders::kNumbers: return HoldsNumbers(number, At<UHandle>(datum, 0));
        case orders::kWave:
            return At<int64_t>(datum, 0) == number && (!number || At<double>(datum, 16) == number + 1) && HoldsNumbers(number, At<UHandle>(datum, 24));
        case orders::kReading: return At<double>(datum, 0) == number && StdStringFromLStr(At<LStrHandle>(datum, 8)) == TextOf(number);
        case orders::kNumber: return At<int32_t>(datum, 0) == number;
        default: return HoldsVariant(rest, At<const JqVariant*>(datum, 0));
        }
    }
};

class OrderedPrograms : public RunningEngine {
protected:
    static constexpr uint32_t kPrograms = 4, kGuest = 3;

    void SetUp() override
    {
        RunningEngine::SetUp();
        for (const char* const file : {"tally.kq", "consoles.kq"})
            Place(file);
        for (const char* const module : {"visa32.out", "vantrel.out", "fqfl.out"})
            InstallModule(module);
        const PathRef place("/c/consoles.kq", PathRef::kStringUnix);
        gPathDefaultErrorHandlerKQ = FEmptyPath(gPathDefaultErrorHandlerKQ);
        ASSERT_EQ(FPathCpy(gPathDefaultErrorHandlerKQ, &place), kNoErr);
        m_guest = OpenGuestContext();
    }
    void TearDown() override
    {
        EXPECT_EQ(CloseJQContextObj(&m_guest), kNoErr);
        FDestroyPath(&gPathDefaultErrorHandlerKQ);
        RunningEngine::TearDown();
    }

    template <class Condition> static void Await(const std::string& what, Condition condition)
    {
        constexpr auto kMoment = std::chrono::microseconds(50);  // yielding alone would take long on a busy machine
        for (int32_t i = 0; i < 20 && !condition(); i++)
            std::this_thread::sleep_for(kMoment);
        const uint32_t begin = MilliSecs();
        while (!condition()) {
            if (MilliSecs() - begin > 120000)
                throw std::runtime_error("waits for ever: " + what);
            RunIdleStep(true);
            std::this_thread::sleep_for(kMoment);
        }
    }
    void LoadProgram(OrderedProgram& program, uint32_t which)
    {
        program.name = "program" + std::to_string(which) + ".kq";
        program.context = which == kGuest ? m_guest : GetMyComputerJQContext();
        MgErr err = kNoErr;
        program.unit = LoadUnitFile("works.kq", program.context, &err, program.name);
        ASSERT_TRUE(program.unit && !err) << err << Lines();
        program.unit->m_persistFlags2 |= kKQHandlesErrors;
    }
    static void StartProgram(OrderedProgram& program)
    {
        Set(program.unit, OrderedProgram::kOrders, uint32_t(uintptr_t(&program.box)));
        program.clumps = program.unit->m_execution.dataBlock->Header();
        program.box.work = orders::kEnd;  // nothing may fail before it has begun
        program.box.asked = program.box.done + 1;
        ASSERT_EQ(ContextRunKQ(program.unit, 0, false, 0), kNoErr);
        program.isRunning = true;
        Await("start", [&] { return program.IsThrough(); });
    }

    static std::string LineOf(const OrderedProgram& program, orders::OrderWork work, int32_t kind, uint32_t ref, int32_t number, const std::string& text)
    {
        static constexpr const char* kNames[] = {
            "end", "make", "wrap", "unwrap", "flatten", "unflatten", "take number", "new queue", "put", "put in front", "put anyway", "take",
            "preview", "count", "flush", "end queue", "new notifier", "announce", "hear", "hear next", "cancel", "end notifier", "new value",
            "change value", "end value", "open file", "append", "read on", "to start", "close file", "new event", "listen", "send event",
            "take event", "end event", "open unit", "call unit", "close unit", "fail", "read level", "write level", "show", "take given"};
        static_assert(std::size(kNames) == orders::kWorks);
        std::ostringstream line;
        line << program.name << ": " << kNames[work] << " " << "TDWRUV"[kind] << " " << std::hex << ref << std::dec << " " << number << " " << text;
        return line.str();
    }

    // Whether the operation changes nothing when it fails, and so can be tried again.
    static bool MayFail(orders::OrderWork work)
    {
        using namespace orders;
        static constexpr OrderWork kWorks[] = {kWrap, kUnwrap, kFlattenIt, kUnflattenIt, kNewQueue, kPutAnyway, kCountElements, kFlushQueue,
                                               kNewNotifier, kCancel, kNewValueRef, kChangeValue, kOpenFile, kToStart, kNewEvent, kListen,
                                               kSendEvent, kReadLevel, kWriteLevel, kTakeGiven};
        return std::ranges::find(kWorks, work) != std::end(kWorks);
    }
    static bool IsRef(RefnumKind kind, const JQContext* context, uint32_t ref)
    {
        return CallIsARefnumFunction(kind, const_cast<JQContext*>(context), int32_t(ref), 0);
    }
    static bool IsAnyRef(const JQContext* context, uint32_t ref)
    {
        return std::ranges::any_of(std::initializer_list<RefnumKind>{kRefQueue, kRefNotifier, kRefByteStream, kRefDataValue, kRefUserEvent},
                                   [=](RefnumKind kind) { return IsRef(kind, context, ref); });
    }
    // Starts or removes a program that uses what the ordered ones don't: instruments, streaming data files or data feeds. These programs check
    // their own results, which may be wrong where steps with files fail.
    void LetNeighbourComeOrGo(Sequence& sequence, bool mayFail)
    {
        Neighbour& one = sequence.OneOf(m_neighbours);
        sequence.Note(one.name + std::string(one.unit ? " is removed" : " starts"));
        if (one.unit) {
            EXPECT_TRUE(mayFail || IsActive(one.unit) || !Get(one.unit, one.fault)) << one.name << " found the fault " << Get(one.unit, one.fault);
            return RemoveUnit(std::exchange(one.unit, nullptr));
        }
        one.unit = Load(one.file, one.name);
        if (one.begins)
            Set(one.unit, one.begins, 1);
        EXPECT_EQ(ContextRunKQ(one.unit, 0, false, 0), kNoErr);
    }

    // Call after all programs have ended.
    void CheckNothingIsLeft()
    {
        for (Neighbour& one : m_neighbours)
            if (one.unit)
                RemoveUnit(std::exchange(one.unit, nullptr));
        for (const uint32_t ref : m_numbers)
            EXPECT_FALSE(IsAnyRef(GetMyComputerJQContext(), ref) || IsAnyRef(m_guest, ref)) << std::hex << ref;
        Await("references to units go", [] { return !gKQRefJar.Size(); });
        m_numbers.clear();
        const uint32_t handles = HandlesInUse();  // the first programs leave lists and the like, which later programs use
        m_handles = m_handles ? m_handles : handles + 10;
        EXPECT_LE(handles, m_handles);
    }

    JQContext* m_guest = nullptr;
    uint32_t m_handles = 0;
    std::vector<uint32_t> m_numbers;  // of all references that there ever were

private:
    struct Neighbour {
        const char *file, *name;
        int32_t fault, begins = 0;  // terminals
        Gexon* unit = nullptr;
    };
    Neighbour m_neighbours[4] = {{"talk.kq", "talk.kq", 7}, {"measures.kq", "measures.kq", 2}, {"rallies.kq", "begins.kq", 6, 2}, {"rallies.kq", "answers.kq", 6}};
};
