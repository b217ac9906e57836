// Programs use many services together, in random order and with references that they pass to each other: queues, notifiers, shared values and
// variables, files, events, panels, other units and errors. The model holds what the authors of such programs expect.
#include "core/memory/AllocTracker.h"
#include "engine/support/OrderedPrograms.h"
#include "exec/systems/EContext.h"
#include "platform/FileFaults.h"
#include "services/queues/MechFactory.h"
#include "services/queues/QueuesAndNotifiersService.h"
#include "types/core/descriptors/StaticTD.h"
#include <deque>
#include <map>
#include <optional>

namespace {

using namespace orders;

// Drives several programs with random orders and keeps a model of what each order should do. Step
// picks a program and an operation; the operation notes and gives an order through Do or Succeeds,
// waits for its outcome, compares that with the model and then updates the model. Channels hold
// both values and the programs that wait, so one order can let other programs go on, and their
// results are checked in the same step. After each step Compare checks the programs and some
// references against the model. When a program ends, HasEnded takes its references and waiters out
// of the model.
class ProgramSequences : public OrderedPrograms {
protected:
    struct Program : OrderedProgram {
        // Set while an order waits without a time limit. Step gives such a program no new order,
        // and Compare expects its order to be unfinished.
        bool isWaiting = false;
        // The event that the program listens to, 0 for none. Listening again replaces it, but
        // events that have already arrived stay in the queue below.
        uint32_t listensTo = 0;
        // Events sent but not yet taken, oldest first, each with its reference and value.
        std::deque<std::pair<uint32_t, Believed>> events = {};
    };
    // Holds waits without a time limit; those with one are over before Wait returns and are not
    // recorded.
    struct Waiter {
        Program* program;
        // The reference used for waiting. When it ends, the waiter is woken even if the channel
        // lives on through other references.
        uint32_t ref;
        Believed value;  // the value that it wants to put in; empty if it waits for one
        bool takes;      // whether it removes the value that it reads
        bool inFront;
    };
    // A queue or a notifier.
    struct Channel {
        // Kind of the values, also the index into the programs' kept values.
        int32_t kind;
        // Orders from a program of another context must fail, even with a valid number.
        const JQContext* context;
        std::string name;
        // The greatest number of values; ~0u stands for no limit.
        size_t room;
        // The front is the next value to be read.
        std::deque<Believed> values = {};
        // Both are served from the front. In a queue, readers wait only while it is empty and
        // writers only while it is full; the operations below rely on that.
        std::deque<Waiter> readers = {}, writers = {};
    };
    // The content, shared by the references that are open on it; each of them has its own position
    // in OpenFile.
    struct File {
        std::vector<Believed> records;
        bool isTorn = false;  // after a failed write, unknown bytes follow the records
    };
    // The owner is the program that made the reference. The reference ends with that program,
    // though others may use it meanwhile.
    template <class T> struct Ref {
        Program* owner;
        T object;
    };
    struct OpenFile {
        std::shared_ptr<File> file;
        // Position counted in records, not bytes.
        size_t at;
    };
    static constexpr const char* kFiles[] = {"/c/first", "/c/second", "/c/third"};
    using ChannelRefs = std::map<uint32_t, Ref<std::shared_ptr<Channel>>>;
    using OfContext = std::pair<const JQContext*, uint32_t>;

    // -- Programs

    void Start(Program& program)
    {
        m_sequence->Note(program.name + " starts");
        StartProgram(program);
    }
    // Whether any of the program's references is still valid.
    template <class Refs> static bool HasAny(const Program& program, const Refs& refs, RefnumKind kind)
    {
        // NumberOf hides that shared values have a key of context and number, while the other maps
        // use the number alone.
        return std::ranges::any_of(refs, [&](const auto& ref) { return ref.second.owner == &program && IsRef(kind, program.context, NumberOf(ref.first)); });
    }
    bool HasAnyRef(const Program& program) const
    {
        return HasAny(program, m_queues, kRefQueue) || HasAny(program, m_notifiers, kRefNotifier) || HasAny(program, m_files, kRefByteStream) ||
               HasAny(program, m_values, kRefDataValue) || HasAny(program, m_events, kRefUserEvent) ||
               std::ranges::any_of(m_units, [&](const auto& ref) { return ref.second.owner == &program && gKQRefJar.IsACookie(ref.first); });
    }
    // Waits until the engine has let go of the program and its references, then takes both out of
    // the model. The context in the program must still be the old one here, because the checks of
    // the references use it.
    void HasEnded(Program& program)
    {
        // After a removal the unit is null, and then only the references are awaited.
        Await(program.name + " ends", [&] { return (!program.unit || !IsActive(program.unit)) && !HasAnyRef(program); });
        program.isRunning = program.isWaiting = false;
        program.listensTo = 0;
        program.events.clear();
        for (ChannelRefs* const refs : {&m_queues, &m_notifiers}) {
            // The ended program's own waiters must go first. EndChannel would otherwise wait for
            // this program to go on, which it no longer can.
            for (auto& [number, ref] : *refs)
                for (std::deque<Waiter>* const waiters : {&ref.object->readers, &ref.object->writers})
                    std::erase_if(*waiters, [&](const Waiter& waiter) { return waiter.program == &program; });
            for (auto ref = refs->begin(); ref != refs->end();)
                if (ref->second.owner == &program)
                    EndChannel(*refs, (ref++)->first, false);
                else
                    ++ref;
        }
        const auto isOwn = [&](const auto& ref) { return ref.second.owner == &program; };
        // These need no more than erasing, since no program waits for them in the model. The
        // contents in m_names stay, as a file outlives the references to it.
        std::erase_if(m_values, isOwn);
        std::erase_if(m_files, isOwn);
        std::erase_if(m_events, isOwn);
        std::erase_if(m_units, isOwn);
    }
    // The program ends by its own order here, while Stop resets it from outside.
    void End(Program& program)
    {
        m_sequence->Note(program.name + " ends");
        program.Give(kEnd);
        HasEnded(program);
    }
    void Stop(Program& program)
    {
        m_sequence->Note(program.name + " is stopped");
        EXPECT_EQ(ContextDoResetKQ(program.unit), kNoErr);
        HasEnded(program);
    }

    // Updates the model after a program's unit was removed, and loads the program again.
    void HasGone(Program& program)
    {
        // Keeps HasEnded from asking about a unit that no longer exists.
        program.unit = nullptr;
        HasEnded(program);
        if (&program == &m_programs[kGuest])
            m_levels.erase(program.context);  // no other program of its application has the variable
        // Comes after the lines above, which still need the old context.
        program = Program();
        // The index follows from the place in m_programs, so the program must be an element of
        // that array.
        LoadProgram(program, uint32_t(&program - m_programs));
    }
    void Remove(Program& program)
    {
        m_sequence->Note(program.name + " is removed");
        RemoveUnit(program.unit);
        HasGone(program);
    }
    // Ends the guest's context with whatever the guest is doing at that moment. Its unit is not
    // removed separately; HasGone just forgets it.
    void EndGuest()
    {
        m_sequence->Note("the other application ends");
        // Keeps the old pointer for the check below, as m_guest itself is passed to be closed.
        JQContext* const former = m_guest;
        EXPECT_EQ(CloseJQContextObj(&m_guest), kNoErr);
        // The old context must be gone before a new one is opened. A new one at the same address
        // could make the old pointer look valid again.
        Await("the application ends", [=] { return !JQContext::IsValidContext(former); });
        m_guest = OpenGuestContext();
        HasGone(m_programs[kGuest]);
    }

    // Notes and gives an order without waiting for it. The caller must await its end, or record
    // that the program waits, before giving the next one.
    orders::Orders& Do(Program& program, OrderWork work, int32_t kind = 0, uint32_t ref = 0, int32_t number = 0, const std::string& text = "")
    {
        m_sequence->Note(LineOf(program, work, kind, ref, number, text));
        // For these orders the number is a time in milliseconds, so it is also passed as the last
        // argument. For others it is plain data, such as the room of a new queue, and -1 is
        // passed.
        const bool mayWait = work == kPut || work == kPutInFront || work == kTake || work == kPreview || work == kHear || work == kHearNext;
        program.Give(work, kind, ref, number, text, mayWait ? number : -1);
        return program.box;
    }
    // Gives an order that must come to an end by itself and tells whether it ended without an
    // error. One in four of the orders that may fail gets a fault on its first try. If that fault
    // struck and the order failed, the order is given once more, so callers see the outcome they
    // would have without the fault.
    template <class... Arguments> bool Succeeds(Program& program, OrderWork work, Arguments... arguments)
    {
        std::optional<OneFault> fault;
        if (MayFail(work) && m_sequence->OneIn(4))
            fault.emplace(*m_sequence, program);
        Do(program, work, arguments...);
        Await("an order", [&] { return program.IsThrough(); });
        // An error without a fault that struck is the order's own result and is not tried again.
        // HasHappened also removes the hooks, so the second try runs undisturbed.
        if (program.box.error && fault && fault->HasHappened()) {
            Do(program, work, arguments...);
            Await("an order", [&] { return program.IsThrough(); });
        }
        if (program.box.error)
            m_sequence->Note("    error " + std::to_string(program.box.error));
        return !program.box.error;
    }

    // Lets one allocation of the program's clump fail, or one of its steps with a file. The failed operation must not have changed anything: when
    // it is tried again, it must do what the first try should have done.
    class OneFault {
    public:
        OneFault(Sequence& sequence, const Program& program)
        {
            // IsNow compares this with the data space of the running element, so steps of other
            // programs neither count nor fail.
            s_clumps = program.unit->m_execution.dataBlock->Header();
            // The number of steps that still succeed. With 2, the first two pass and the third
            // fails; the counter is then -1 and later steps pass again. Half of the draws stay
            // below 4, to strike early.
            s_left = int32_t(sequence.Below(sequence.OneIn(2) ? 4 : 30));
            // One of the two hooks is set, so a fault concerns either files or memory. The counter
            // is set before, since a hook may be asked as soon as it is in place.
            const bool isDisk = sequence.OneIn(4);
            sequence.Note((isDisk ? "(a bad disk after " : "(no memory after ") + std::to_string(s_left) + ")");
            if (isDisk)
                gFileRefuseProc = [](FileStep, uint32_t*) { return IsNow() ? EIO : 0; };
            else
                gAllocRefuseProc = [](size_t) { return IsNow(); };
        }
        ~OneFault() { Stop(); }
        OneFault(const OneFault&) = delete;
        // Stops first, so that the answer can no longer change after it is given.
        bool HasHappened() const
        {
            Stop();
            return s_left < 0;
        }

    private:
        // May run twice, from HasHappened and then from the destructor; the second time changes
        // nothing.
        static void Stop()
        {
            gFileRefuseProc = nullptr;
            gAllocRefuseProc = nullptr;
        }
        static bool IsNow()
        {
            const QElement* const running = GetCurrentQElement();
            // The comparison comes before the decrement, so exactly the step that finds 0 fails.
            // Once below 0 the counter stays there, which is how HasHappened knows.
            return running && running->dataSpace == s_clumps && s_left >= 0 && s_left-- == 0;
        }
        static inline std::atomic<const DSHeader*> s_clumps = nullptr;
        static inline std::atomic<int32_t> s_left = 0;
    };
    void MakeAnew(Program& program, int32_t kind)  // also after failed operations, which may have changed the value
    {
        const int32_t number = kind == kVariant ? 0 : int32_t(m_sequence->Below(1000));
        program.kept[kind] = ValueOf(kind, number);
        EXPECT_TRUE(Succeeds(program, kMake, kind, 0u, number, TextOf(number)));
    }

    // -- References. Some are stale or were never valid.

    uint32_t AnyNumber()
    {
        // One in five numbers, or each one while none was made, is 0, 1 or 2. The others come from
        // references made earlier, of whatever sort, and many of those have ended.
        return m_numbers.empty() || m_sequence->OneIn(5) ? m_sequence->Below(3) : m_numbers[m_sequence->Below(uint32_t(m_numbers.size()))];
    }
    static uint32_t NumberOf(uint32_t key) { return key; }
    static uint32_t NumberOf(const OfContext& key) { return key.second; }
    // Nine times in ten this is a reference that the model holds, perhaps made by another program
    // or in another context. Callers must look it up again, since the rest may be stale or of
    // another sort.
    template <class Refs> uint32_t AnyOf(const Refs& refs)
    {
        if (refs.empty() || m_sequence->OneIn(10))
            return AnyNumber();
        return NumberOf(std::next(refs.begin(), m_sequence->Below(uint32_t(refs.size())))->first);
    }
    // Returns null if the key is unknown. The pointer is into the map and is void once the entry
    // is erased.
    template <class Refs, class Key> static auto* Find(Refs& refs, const Key& key)
    {
        const auto found = refs.find(key);
        return found == refs.end() ? nullptr : &found->second;
    }
    int32_t AnyKind() { return int32_t(m_sequence->Below(kKinds)); }

    // -- Queues and notifiers

    void NewChannel(Program& program, ChannelRefs& refs)
    {
        const bool isQueue = &refs == &m_queues;
        // The empty name is there twice, so that half of the channels are unnamed. Unnamed ones
        // are never shared.
        static constexpr const char* kNames[] = {"", "", "left", "right"};
        const std::string name = m_sequence->OneOf(kNames);
        // A notifier holds one value. Half of the queues have no limit (-1), the others get a room
        // of 0 to 3, and a new queue with room 0 must fail.
        const int32_t kind = AnyKind(), room = !isQueue ? 1 : m_sequence->OneIn(2) ? -1 : int32_t(m_sequence->Below(4));
        const auto same = std::ranges::find_if(refs, [&](const auto& ref) {
            return !name.empty() && ref.second.object->name == name && ref.second.object->context == program.context;
        });
        // For a name that exists in the same context the kind alone decides, and the room is
        // ignored. Asking for the existing queue "left" with the same kind and room 0 succeeds,
        // while the same request for a new queue fails.
        const bool isThere = same != refs.end(), succeeds = isThere ? same->second.object->kind == kind : room != 0;
        EXPECT_EQ(Succeeds(program, isQueue ? kNewQueue : kNewNotifier, kind, 0u, room, name), succeeds);
        if (program.box.error)
            return;
        EXPECT_EQ(program.box.isNew, !isThere);
        m_numbers.push_back(program.box.made);
        // A second reference to a named channel shares the model's object, so both see the same
        // values and waiters.
        const auto channel = isThere ? same->second.object : std::make_shared<Channel>(Channel{kind, program.context, name, room < 0 ? ~0u : size_t(room)});
        // Fails if the engine hands out a number that the model still holds as valid.
        EXPECT_TRUE(refs.emplace(program.box.made, Ref<std::shared_ptr<Channel>>{&program, channel}).second);
    }
    // Programs that wait for the channel are woken with an error, and go on.
    void EndChannel(ChannelRefs& refs, uint32_t ref, bool force)
    {
        // Keeps the channel alive, since the next line may erase the last reference to it.
        const std::shared_ptr<Channel> channel = refs.at(ref).object;
        // With force, all references to the channel end; without it, the given one alone.
        std::erase_if(refs, [&](const auto& each) { return each.first == ref || (force && each.second.object == channel); });
        const bool livesOn = std::ranges::any_of(refs, [&](const auto& each) { return each.second.object == channel; });
        for (std::deque<Waiter>* const waiters : {&channel->readers, &channel->writers})
            for (auto waiter = waiters->begin(); waiter != waiters->end();) {
                // A waiter stays only if the channel lives on and the waiter used another
                // reference. With references 5 and 6 to one queue, ending 5 without force wakes
                // those that wait through 5 and leaves those of 6.
                if (livesOn && waiter->ref != ref) {
                    ++waiter;
                    continue;
                }
                Program& program = *waiter->program;
                waiter = waiters->erase(waiter);
                GoesOn(program);
                // The loss of the channel shows in isGone; GoesOn has already checked that the
                // order itself reports no error.
                EXPECT_TRUE(program.box.isGone);
            }
    }
    // Call this once the model has found a reason for a waiting program to be woken. If the engine
    // does not wake it, the wait here does not succeed.
    void GoesOn(Program& program)
    {
        Await(program.name + " goes on", [&] { return program.IsThrough(); });
        program.isWaiting = false;
        EXPECT_EQ(program.box.error, 0);
    }
    void EndChannel(Program& program, ChannelRefs& refs)
    {
        const uint32_t ref = AnyOf(refs);
        const auto* const found = Find(refs, ref);
        // The owner does not matter, so a program may end a reference that another one made, as
        // long as both share the context.
        const bool succeeds = found && found->object->context == program.context, force = m_sequence->OneIn(3);
        EXPECT_EQ(Succeeds(program, &refs == &m_queues ? kEndQueue : kEndNotifier, 0, ref, int32_t(force)), succeeds);
        if (succeeds)
            EndChannel(refs, ref, force);
    }
    // Programs that only look at a value get it, too.
    bool GiveToReaders(Channel& channel, const Believed& value)
    {
        bool isTaken = false;
        while (!channel.readers.empty() && !isTaken) {
            // A copy, because the entry is destroyed before the program is awaited.
            const Waiter waiter = channel.readers.front();
            channel.readers.pop_front();
            isTaken = waiter.takes;
            waiter.program->kept[channel.kind] = value;
            GoesOn(*waiter.program);
            EXPECT_FALSE(waiter.program->box.isGone || waiter.program->box.isLate);
        }
        return isTaken;
    }
    void Insert(Channel& channel, const Believed& value, bool inFront)
    {
        // Readers can wait only at an empty queue, so a value meets them only then. If all of them
        // just look, the value is stored afterwards.
        if (channel.values.empty() && GiveToReaders(channel, value))
            return;
        inFront ? channel.values.push_front(value) : channel.values.push_back(value);
    }
    void LetWritersIn(Channel& channel)
    {
        // The size is read anew each time, since a value let in takes up a place. With room 2, one
        // value and two writers, the first gets in and the second goes on waiting.
        while (!channel.writers.empty() && channel.values.size() < channel.room) {
            const Waiter waiter = channel.writers.front();
            channel.writers.pop_front();
            GoesOn(*waiter.program);
            EXPECT_FALSE(waiter.program->box.isGone || waiter.program->box.isLate);
            Insert(channel, waiter.value, waiter.inFront);
        }
    }
    // Time to wait in milliseconds; -1 waits until something happens.
    int32_t AnyTime() { return m_sequence->OneIn(2) ? -1 : int32_t(m_sequence->Below(3)); }
    // With a time limit, nothing else happens to the channel meanwhile, so the order must end late
    // and the model stays as it is. Without one, the program joins the readers or writers and the
    // step ends while its order is still open.
    void Wait(Program& program, Channel& channel, const Waiter& waiter, int32_t ms)
    {
        if (ms >= 0) {
            Await(program.name + " has waited", [&] { return program.IsThrough(); });
            EXPECT_TRUE(program.box.isLate && !program.box.error);
            return;
        }
        program.isWaiting = true;
        (waiter.value.empty() ? channel.readers : channel.writers).push_back(waiter);
        MechFactory* const channels = program.box.work == kHear || program.box.work == kHearNext ? static_cast<MechFactory*>(g_NMF) : g_QMF;
        // The next step may begin only when the engine counts as many waiters as the model.
        // Otherwise the order in which programs queue up could differ from the model's.
        Await(program.name + " waits", [&] {
            MechStatus status;
            EXPECT_EQ(channels->GetStatusOfMech(program.context, waiter.ref, nullptr, &status, GNullTD(), nullptr), kNoErr);
            return size_t(status.pendingRemove + status.pendingInsert) == channel.readers.size() + channel.writers.size();
        });
    }
    void Put(Program& program)
    {
        const uint32_t ref = AnyOf(m_queues);
        const auto* const found = Find(m_queues, ref);
        const int32_t kind = found ? found->object->kind : AnyKind(), ms = AnyTime();
        const bool inFront = m_sequence->OneIn(3);
        // The order is given first; the model then works out which outcome to wait for.
        Do(program, inFront ? kPutInFront : kPut, kind, ref, ms);
        if (!found || found->object->context != program.context)
            return Fails(program);
        Channel& queue = *found->object;
        // A full queue makes the program wait, and its value reaches the queue later through
        // LetWritersIn.
        if (queue.values.size() >= queue.room)
            return Wait(program, queue, {&program, ref, program.kept[kind], true, inFront}, ms);
        Await("a put", [&] { return program.IsThrough(); });
        EXPECT_FALSE(program.box.error || program.box.isLate || program.box.isGone);
        Insert(queue, program.kept[kind], inFront);
    }
    // An order with a bad reference must end with an error, whatever time limit it has, rather
    // than wait.
    void Fails(Program& program)
    {
        Await("a failure", [&] { return program.IsThrough(); });
        EXPECT_NE(program.box.error, 0);
    }
    // Puts a value without waiting; a full queue loses its front value for it. With room 2 and
    // values A and B, putting C leaves B and C.
    void PutAnyway(Program& program)
    {
        const uint32_t ref = AnyOf(m_queues);
        const auto* const found = Find(m_queues, ref);
        const int32_t kind = found ? found->object->kind : AnyKind();
        const bool succeeds = found && found->object->context == program.context;
        EXPECT_EQ(Succeeds(program, kPutAnyway, kind, ref), succeeds);
        if (!succeeds)
            return;
        Channel& queue = *found->object;
        const bool isFull = queue.values.size() >= queue.room;
        // Here isLate tells that an old value was dropped. Waiting writers stay where they are,
        // since the queue is as full as before.
        EXPECT_EQ(bool(program.box.isLate), isFull);
        if (isFull)
            queue.values.pop_front();
        Insert(queue, program.kept[kind], false);
    }
    void Take(Program& program, ChannelRefs& refs)
    {
        // Notifiers keep their value when it is read, so takes is false for them. One in three
        // reads of a queue only looks.
        const bool isQueue = &refs == &m_queues, takes = isQueue && !m_sequence->OneIn(3), wantsNext = !isQueue && m_sequence->OneIn(2);
        const uint32_t ref = AnyOf(refs);
        const auto* const found = Find(refs, ref);
        const int32_t kind = found ? found->object->kind : AnyKind(), ms = AnyTime();
        Do(program, isQueue ? (takes ? kTake : kPreview) : wantsNext ? kHearNext : kHear, kind, ref, ms);
        if (!found || found->object->context != program.context)
            return Fails(program);
        Channel& channel = *found->object;
        // Waiting for the next value ignores the one that is already there. The empty value in the
        // waiter marks it as a reader.
        if (channel.values.empty() || wantsNext)
            return Wait(program, channel, {&program, ref, "", takes, false}, ms);
        Await("a value", [&] { return program.IsThrough(); });
        EXPECT_FALSE(program.box.error || program.box.isLate || program.box.isGone);
        program.kept[kind] = channel.values.front();
        if (takes)
            channel.values.pop_front();
        // After a read that removed nothing, a full queue is still full and no writer gets in.
        LetWritersIn(channel);
    }
    void CountOrFlush(Program& program)
    {
        const uint32_t ref = AnyOf(m_queues);
        const auto* const found = Find(m_queues, ref);
        const bool succeeds = found && found->object->context == program.context;
        EXPECT_EQ(Succeeds(program, kCountElements, 0, ref), succeeds);
        // A failed count must give 0, not a number left from an earlier order.
        EXPECT_EQ(program.box.count, succeeds ? int32_t(found->object->values.size()) : 0);
        if (m_sequence->OneIn(2) || (found && found->object->writers.size() > 1))  // the waiting writers would compete for the free places
            return;
        EXPECT_EQ(Succeeds(program, kFlushQueue, 0, ref), succeeds);
        if (!succeeds)
            return;
        found->object->values.clear();
        // A single waiting writer puts its value into the emptied queue, so the queue may hold one
        // value after a flush.
        LetWritersIn(*found->object);
    }
    void Announce(Program& program)
    {
        const uint32_t ref = AnyOf(m_notifiers);
        const auto* const found = Find(m_notifiers, ref);
        const int32_t kind = found ? found->object->kind : AnyKind();
        const bool succeeds = found && found->object->context == program.context;
        EXPECT_EQ(Succeeds(program, kAnnounce, kind, ref), succeeds);
        if (!succeeds)
            return;
        (void)GiveToReaders(*found->object, program.kept[kind]);
        // Replaces the former value instead of adding to it. Readers of a notifier never remove
        // the value, so all that wait have received it and it still stays for later ones.
        found->object->values = {program.kept[kind]};
    }
    // Hands the last value to the program, or the kind's value for 0 if there was none, and leaves
    // the notifier empty. Programs that wait for it are not woken.
    void Cancel(Program& program)
    {
        const uint32_t ref = AnyOf(m_notifiers);
        const auto* const found = Find(m_notifiers, ref);
        const int32_t kind = found ? found->object->kind : AnyKind();
        const bool succeeds = found && found->object->context == program.context;
        EXPECT_EQ(Succeeds(program, kCancel, kind, ref), succeeds);
        if (!succeeds)
            return;
        std::deque<Believed>& values = found->object->values;
        program.kept[kind] = values.empty() ? ValueOf(kind, 0) : values.front();
        values.clear();
    }

    // -- Shared values

    void NewValue(Program& program)
    {
        const int32_t kind = AnyKind();
        // Must leave the function on failure, because there would be no new reference to record.
        ASSERT_TRUE(Succeeds(program, kNewValueRef, kind));
        m_numbers.push_back(program.box.made);
        EXPECT_TRUE(m_values.emplace(OfContext(program.context, program.box.made), Ref<Believed>{&program, program.kept[kind]}).second);
    }
    void ChangeOrEndValue(Program& program)
    {
        const uint32_t ref = AnyOf(m_values);
        auto* const found = Find(m_values, OfContext(program.context, ref));
        // One in ten times the kind is drawn at random, so the order may name a kind that the
        // value does not have and must then fail.
        const int32_t kind = found && !m_sequence->OneIn(10) ? KindOf(found->object) : AnyKind();
        const bool succeeds = found && KindOf(found->object) == kind, ends = m_sequence->OneIn(2);
        EXPECT_EQ(Succeeds(program, ends ? kEndValueRef : kChangeValue, kind, ref), succeeds);
        // Ending a value hands its content to the program, while changing it copies the program's
        // own value in.
        if (ends && succeeds)
            program.kept[kind] = found->object;
        else if (succeeds)
            found->object = program.kept[kind];
        // The reference is gone even if the order failed because of a wrong kind.
        if (ends)
            m_values.erase({program.context, ref});
    }

    // -- Files

    void Open(Program& program)
    {
        const std::string name = m_sequence->OneOf(kFiles);
        // A reference into the map, so the assignment below also updates m_names. A new name
        // starts with a null pointer.
        std::shared_ptr<File>& file = m_names[name];
        const bool isOpen = std::ranges::any_of(m_files, [&](const auto& ref) { return ref.second.object.file == file; });
        // A file is replaced only while no reference is open on it, as open ones would still point
        // to the old content in the model.
        const bool replaces = !isOpen && m_sequence->OneIn(3);
        if (!file || replaces)
            file = std::make_shared<File>();
        ASSERT_TRUE(Succeeds(program, kOpenFile, 0, 0u, int32_t(replaces), name));
        m_numbers.push_back(program.box.made);
        // A newly opened file starts at its first record, even if it has content already.
        EXPECT_TRUE(m_files.emplace(program.box.made, Ref<OpenFile>{&program, {file, 0}}).second);
    }
    void UseFile(Program& program)
    {
        // Files have no check of the context, so any program may use any open file.
        const uint32_t ref = AnyOf(m_files);
        auto* const found = Find(m_files, ref);
        switch (m_sequence->Below(7)) {
        case 0:
            EXPECT_EQ(Succeeds(program, kCloseFile, 0, ref), found != nullptr);
            // Does nothing for an unknown number.
            m_files.erase(ref);
            return;
        case 1: return ToStart(program, ref);
        case 2:
        case 3: return Append(program, ref);
        default: return ReadOn(program, ref);
        }
    }
    void ToStart(Program& program, uint32_t ref)
    {
        auto* const found = Find(m_files, ref);
        EXPECT_EQ(Succeeds(program, kToStart, 0, ref), found != nullptr);
        if (found)
            found->object.at = 0;
    }
    // A step that fails must leave the former content of the file as it was.
    bool SucceedsInSpiteOfFaults(Program& program, OrderWork work, int32_t kind, uint32_t ref)
    {
        const OneFault fault(*m_sequence, program);
        const bool succeeds = Succeeds(program, work, kind, ref);
        // Without a fault that struck, the order has no reason to fail.
        EXPECT_TRUE(succeeds || fault.HasHappened());
        return succeeds;
    }
    void Append(Program& program, uint32_t ref)
    {
        auto* const found = Find(m_files, ref);
        const int32_t kind = AnyKind();
        // What follows the records is unknown, so a further record could not be found again.
        if (found && found->object.file->isTorn)
            return;
        if (found && m_sequence->OneIn(6)) {
            if (!SucceedsInSpiteOfFaults(program, kAppend, kind, ref)) {
                // The failed write leaves the position unknown too, so the model and the file both
                // go back to the start.
                found->object.file->isTorn = true;
                return ToStart(program, ref);
            }
        } else {
            EXPECT_EQ(Succeeds(program, kAppend, kind, ref), found != nullptr);
        }
        if (!found)
            return;
        found->object.file->records.push_back(program.kept[kind]);
        // Appending writes at the end wherever the position was, and leaves it behind the new
        // record.
        found->object.at = found->object.file->records.size();
    }
    void ReadOn(Program& program, uint32_t ref)
    {
        auto* const found = Find(m_files, ref);
        bool succeeds = found && found->object.at < found->object.file->records.size();
        // Behind the known records of a torn file, the outcome of a read cannot be foretold.
        if (!succeeds && found && found->object.file->isTorn)
            return;
        // The model's position moves on before the order is given. If the read fails because of a
        // fault, ToStart brings both sides together again.
        const Believed value = succeeds ? found->object.file->records[found->object.at++] : ValueOf(AnyKind(), 0);
        const int32_t kind = KindOf(value);
        if (succeeds && m_sequence->OneIn(6)) {
            succeeds = SucceedsInSpiteOfFaults(program, kReadOn, kind, ref);
            if (!succeeds)
                ToStart(program, ref);
        } else {
            EXPECT_EQ(Succeeds(program, kReadOn, kind, ref), succeeds);
        }
        if (succeeds)
            program.kept[kind] = value;
        else
            MakeAnew(program, kind);
    }

    // -- Events

    void NewEvent(Program& program)
    {
        const int32_t kind = AnyKind();
        ASSERT_TRUE(Succeeds(program, kNewEvent, kind));
        m_numbers.push_back(program.box.made);
        // The pair holds the context and the kind of the event's value, not a context and a number
        // as in the keys of m_values.
        EXPECT_TRUE(m_events.emplace(program.box.made, Ref<OfContext>{&program, {program.context, uint32_t(kind)}}).second);
    }
    void UseEvent(Program& program)
    {
        const uint32_t ref = AnyOf(m_events);
        const auto* const found = Find(m_events, ref);
        const bool succeeds = found && found->object.first == program.context;
        switch (m_sequence->Below(8)) {
        case 0:
            EXPECT_EQ(Succeeds(program, kEndEvent, 0, ref), succeeds);
            if (succeeds)
                m_events.erase(ref);
            return;
        case 1:
        case 2:
            if (!found)
                return;
            // Listening works from another context too, unlike sending to the event or ending it.
            EXPECT_TRUE(Succeeds(program, kListen, 0, ref));
            program.listensTo = ref;
            return;
        case 3:
        case 4:
        case 5: return Send(program, ref);
        default: return TakeEvent(program);
        }
    }
    void Send(Program& program, uint32_t ref)
    {
        const auto* const found = Find(m_events, ref);
        const int32_t kind = found ? int32_t(found->object.second) : AnyKind();
        const bool succeeds = found && found->object.first == program.context;
        EXPECT_EQ(Succeeds(program, kSendEvent, kind, ref), succeeds);
        // Each program that listens gets its own copy, including the sender if it listens.
        for (Program& each : m_programs)
            if (succeeds && each.listensTo == ref)
                each.events.emplace_back(ref, program.kept[kind]);
    }
    void TakeEvent(Program& program)
    {
        const bool isThere = !program.events.empty();
        const int32_t kind = isThere ? KindOf(program.events.front().second) : 0;
        EXPECT_TRUE(Succeeds(program, kTakeEvent, kind));
        // With no event there, the order still succeeds and the count is 0.
        EXPECT_EQ(program.box.count, isThere);
        if (!isThere)
            return;
        EXPECT_EQ(program.box.made, program.events.front().first);
        program.kept[kind] = program.events.front().second;
        program.events.pop_front();
    }

    // -- Other units, and errors that no code reads

    void OpenUnit(Program& program)
    {
        const bool isThere = !m_sequence->OneIn(5);
        EXPECT_EQ(Succeeds(program, kOpenUnit, 0, 0u, 0, isThere ? "/c/tally.kq" : "/c/nowhere.kq"), isThere);
        if (program.box.error)
            return;
        m_numbers.push_back(program.box.made);
        // The number counts the calls made through this reference, starting from 0.
        EXPECT_TRUE(m_units.emplace(program.box.made, Ref<int32_t>{&program, 0}).second);
    }
    void UseUnit(Program& program)
    {
        const uint32_t ref = AnyOf(m_units);
        auto* const found = Find(m_units, ref);
        const bool closes = m_sequence->OneIn(4);
        EXPECT_EQ(Succeeds(program, closes ? kCloseUnit : kCallUnit, 0, ref), found != nullptr);
        if (found && !closes) {
            // The unit returns how often it was called, counted for each reference. Two open
            // references that are called once each both return 1.
            EXPECT_EQ(program.box.count, ++found->object);
        }
        if (closes)
            m_units.erase(ref);
    }
    void Fail(Program& program)
    {
        constexpr int32_t kStops = 13;
        const int32_t code = m_sequence->OneIn(4) ? kStops : 7;
        Do(program, kFail, 0, 0, code);
        // This code ends the whole program without a further order, while the other lets it go on.
        if (code == kStops)
            return HasEnded(program);
        Await("an error", [&] { return program.IsThrough(); });
    }

    // -- Values

    void ChangeValues(Program& program)
    {
        Believed& any = program.kept[kVariant];
        const int32_t kind = int32_t(m_sequence->Below(kVariant));
        switch (m_sequence->Below(6)) {
        case 0:
            EXPECT_TRUE(Succeeds(program, kWrap, kind));
            // A variant is written as V and the value inside, so wrapping "U7" gives "VU7" and an
            // empty variant is just "V".
            any = "V" + program.kept[kind];
            return;
        case 1:
            // Leaves out an empty variant and one that holds another variant.
            if (any.size() == 1 || any[1] == 'V')
                return;
            EXPECT_TRUE(Succeeds(program, kUnwrap, KindOf(any.substr(1))));
            program.kept[KindOf(any.substr(1))] = any.substr(1);
            return;
        case 2: return Flatten(program);
        case 3: return Unflatten(program);
        case 4:
            // Passes a reference number as a plain signed number. The number 2147483649 becomes
            // "U-2147483647" and turns back into the same bits below.
            program.kept[kNumber] = "U" + std::to_string(int32_t(AnyNumber()));
            EXPECT_TRUE(Succeeds(program, kTakeNumber, kNumber, uint32_t(std::stoi(program.kept[kNumber].substr(1)))));
            return;
        default: return MakeAnew(program, kind);
        }
    }
    // A value that is flattened and unflattened again must be the same.
    void Flatten(Program& program)
    {
        // The flat form goes into the text, and the text can be wrapped and flattened again, so
        // without this limit the values would keep growing.
        if (program.kept[kVariant].size() > 1000)
            return;
        EXPECT_TRUE(Succeeds(program, kFlattenIt));
        const std::string flat = program.Text();
        // Keeps the first value seen for a flat form, so two different values with the same form
        // show up in the next line.
        const auto known = m_flat.emplace(flat, program.kept[kVariant]).first;
        EXPECT_EQ(known->second, program.kept[kVariant]);
        program.kept[kText] = "T" + flat;
    }
    // Text that did not come from Flatten must be refused, and leaves an empty variant.
    void Unflatten(Program& program)
    {
        const Believed* const known = Find(m_flat, program.kept[kText].substr(1));
        EXPECT_EQ(Succeeds(program, kUnflattenIt), known != nullptr);
        program.kept[kVariant] = known ? *known : "V";
    }

    // -- Variables and panels

    void UseLevel(Program& program)
    {
        // One variable for each context, shared by its programs. An entry that is missing starts
        // at 0.
        int32_t& level = m_levels[program.context];
        const bool reads = m_sequence->OneIn(2);
        EXPECT_TRUE(Succeeds(program, reads ? kReadLevel : kWriteLevel, kNumber));
        if (reads)
            program.kept[kNumber] = "U" + std::to_string(level);
        else
            level = std::stoi(program.kept[kNumber].substr(1));
    }
    void UsePanel(Program& program)
    {
        if (m_sequence->OneIn(2)) {
            EXPECT_TRUE(Succeeds(program, kShow));
            // Reads the indicator from outside and expects the program's current text in it.
            EXPECT_EQ("T" + StdStringFromLStr(Get<LStrHandle>(program.unit, Program::kShown), true), program.kept[kText]);
            return;
        }
        const std::string text = TextOf(int32_t(m_sequence->Below(1000)));
        const AutoDSHandle<LStrHandle> handle(NewLStrFromStdString(text));
        // Puts the text into the control from outside; the order then makes the program take it
        // over.
        Set(program.unit, Program::kGiven, handle.Get());
        EXPECT_TRUE(Succeeds(program, kTakeGiven));
        program.kept[kText] = "T" + text;
    }

    // -- The run

    void EndSomehow(Program& program)
    {
        // The three numbers without a case do nothing, so programs live longer.
        switch (m_sequence->Below(8)) {
        case 0: return End(program);
        case 1:
        case 2: return Stop(program);
        case 3: return Remove(program);
        // Ends the guest's application whichever program was picked.
        case 4: return EndGuest();
        }
    }
    void Step()
    {
        constexpr size_t kFew = 5;  // so that programs often use the same ones
        Program& program = m_sequence->OneOf(m_programs);
        if (!program.isRunning)
            return Start(program);
        const bool allWait = std::ranges::all_of(m_programs, [](const Program& each) { return each.isWaiting || !each.isRunning; });
        // A waiting program is left for others to wake. It is stopped only when no running program
        // is free to do that, as the run could otherwise get stuck.
        if (program.isWaiting)
            return allWait ? Stop(program) : void();
        switch (m_sequence->Below(28)) {
        case 0: return EndSomehow(program);
        // Makes channels while there are fewer than five references and ends one otherwise, which
        // keeps their number small.
        case 1: return m_queues.size() < kFew ? NewChannel(program, m_queues) : EndChannel(program, m_queues);
        case 2: return m_notifiers.size() < kFew ? NewChannel(program, m_notifiers) : EndChannel(program, m_notifiers);
        case 3: return EndChannel(program, m_sequence->OneIn(2) ? m_queues : m_notifiers);
        case 4:
        case 5:
        case 6: return Put(program);
        case 7: return PutAnyway(program);
        case 8:
        case 9:
        case 10: return Take(program, m_queues);
        case 11: return Take(program, m_notifiers);
        case 12: return CountOrFlush(program);
        case 13: return m_sequence->OneIn(3) ? Cancel(program) : Announce(program);
        case 14: return NewValue(program);
        case 15: return ChangeOrEndValue(program);
        case 16: return Open(program);
        case 17:
        case 18: return UseFile(program);
        case 19: return NewEvent(program);
        case 20:
        case 21: return UseEvent(program);
        case 22: return m_sequence->OneIn(2) ? OpenUnit(program) : UseUnit(program);
        case 23: return m_sequence->OneIn(4) ? Fail(program) : UseLevel(program);
        case 24: return UsePanel(program);
        case 25: return LetNeighbourComeOrGo(*m_sequence, false);
        default: return ChangeValues(program);
        }
    }
    void Compare()
    {
        for (const Program& program : m_programs) {
            if (!program.isRunning)
                continue;
            // A program that the model does not expect to wait must have finished its order, and a
            // waiting one must not.
            EXPECT_EQ(program.IsThrough(), !program.isWaiting) << program.name;
            EXPECT_EQ(program.Differs(), "") << program.name;
        }
        for (const auto& [number, ref] : m_queues)
            EXPECT_TRUE(IsRef(kRefQueue, ref.object->context, number));
        // Files belong to no context here, so none is given.
        for (const auto& [number, ref] : m_files)
            EXPECT_TRUE(IsRef(kRefByteStream, nullptr, number));
    }
    void Run(Sequence& sequence)
    {
        m_sequence = &sequence;
        // The model starts without files, so those of an earlier sequence must not be on the disk.
        for (const char* const file : kFiles)
            std::filesystem::remove(RootFolder() + file);
        for (Program& program : m_programs) {
            program = Program();
            LoadProgram(program, uint32_t(&program - m_programs));
        }
        // Ends at the first failure, since the model and the programs may disagree from there on.
        for (int32_t step = 0; step < 250 && !HasFailure(); step++) {
            Step();
            Compare();
        }
        for (Program& program : m_programs) {
            // Stopping clears the program's references in the model, and the unit is then removed
            // whether the program ran or not.
            if (program.isRunning)
                Stop(program);
            RemoveUnit(program.unit);
        }
        if (!HasFailure())
            CheckNothingIsLeft();
        // These two belong to no program, so HasEnded leaves them and they must be emptied before
        // the next sequence.
        m_names.clear();
        m_levels.clear();
    }

    // Source of all random choices and receiver of the notes. It is set at the start of Run, and
    // nearly every method here needs it.
    Sequence* m_sequence = nullptr;
    // References and waiters point to these elements, so a program is reloaded in place and keeps
    // its address.
    Program m_programs[kPrograms];
    ChannelRefs m_queues, m_notifiers;
    std::map<OfContext, Ref<Believed>> m_values;
    std::map<uint32_t, Ref<OpenFile>> m_files;
    // The content by path. It remains after the last reference is closed, so a file can be opened
    // again with its records.
    std::map<std::string, std::shared_ptr<File>> m_names;
    std::map<uint32_t, Ref<OfContext>> m_events;
    std::map<uint32_t, Ref<int32_t>> m_units;
    std::map<const JQContext*, int32_t> m_levels;
    // Maps flat forms to the values they came from. Run does not clear it, since a form stays
    // valid in later sequences.
    std::map<std::string, Believed> m_flat;
};

TEST_F(ProgramSequences, DoWhatTheirAuthorsBelieve)
{
    RunSequences(3, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace
