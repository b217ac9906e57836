// Several programs use one network variable at the same time: with linked nodes, and with refnums of both kinds that were opened by
// address. The results are compared with a model of what each user expects.
#include "support/FailingMemory.h"
#include "support/Sequences.h"
#include "variables/network/SharedRunTime.h"
#include "variables/nodes/InterfaceRegistry.h"
#include "variables/nodes/NodeRecord.h"
#include "variables/nodes/NodeRoutines.h"
#include "variables/pubsub/WithServer.h"
#include <deque>
#include <list>

using namespace fq::variable;
using namespace fq::variable::dynamic;

namespace {

// Plays random sequences of steps on one network variable and compares the module's answers with a
// model. Run sets up the value and the record, then lets Step choose an action and Compare check
// the properties after it. Each action calls the module first and then asks the model for the
// expected error and value. The model keeps the current value with its version, what each refnum
// and node has yet to read, whether the peer is gone, and one pending failure. Model functions
// change this state, so they must be called once per action, in the order in which the module
// meets the same events.
constexpr char kPlantFlow[] = "\\\\rig\\plant\\flow";
constexpr int32_t kPeerGoneErr = -1001, kBadRefErr = 1055, kBufferOfOneErr = int32_t(0x8BBB0068), kClosedErr = int32_t(0x8BBB004F);
constexpr uint32_t kReads = 1, kWrites = 2;

// A reader gets each new value once: only the last one, or all values in its buffer.
struct Reader {
    // "seen" is the version of the value read last, and 0 fits no value that was put. With room
    // for 3, the values 1, 2, 3, 4 leave 2, 3, 4 waiting.
    uint32_t seen = 0, room = 1;
    std::deque<double> waiting;
};

struct Opened {
    uint32_t refnum;
    bool isPublished;  // opened by browsing, which takes some time
    // The buffer size outlives a close, so a later implicit open gets the same buffer again.
    uint32_t access = 0, bufferSize = 0;  // 0 if closed
    int32_t type = 0;
    bool isExplicit = false, readsTimes = false;
    Reader reader{};
    uint32_t granted = 0;  // rights of its connection, which keeps a right that it got before a failure
};

struct Node {
    NodeData* data;
    bool writes;
    int32_t failure = 0;  // the error of its connection
    Reader reader{};
};

class VariableSequence : public WithServer {
protected:
    VariableSequence() { m_interface = VariableRunTimeInterfaceRegistry::lookup(SharedRunTimeInterface().GetID()); }

    // Cleans up in the reverse order of use: refnums and nodes first, then the record, then the
    // data that the record was made with. After that no connection may be left.
    void Run(Sequence& sequence)
    {
        // Time passes only through AdvanceClock, so no connection times out by chance.
        const HeldClock clock;
        m_sequence = &sequence;
        m_isGone = false;
        // The sequence before may have ended while the peer was gone. A pending failure in m_entry
        // is kept, as nothing here withdraws it from the module.
        Tell("TaggerReturn", kPlantFlow);
        Put(0);
        ASSERT_EQ(m_interface->InitConfigVolatileData(GetfD(), nullptr, m_name, &m_config, &m_data), kNoErr);
        m_record = MakeRecord(m_name, m_interface, &m_config, m_data);
        for (int step = 0; step < 80 && !HasFailure(); step++) {
            Step();
            Compare();
        }
        while (!m_opened.empty())
            Close(m_opened.begin());
        while (!m_nodes.empty())
            EndNode(m_nodes.begin());
        m_record = nullptr;
        EXPECT_EQ(m_interface->DisposeConfigVolatileData(GetfD(), nullptr, m_name, &m_config, m_data), kNoErr);
        uint32_t connections = 7;
        Tell("TaggerConnections", &connections);
        EXPECT_EQ(connections, 0u);
    }

private:
    // -- The model's variable

    struct Value {
        // The version tells a new value from the old one even if the same number is written twice.
        double number;
        uint32_t version;
    };
    // Must follow each write that succeeded, whoever made it, or all readers of the model fall
    // behind.
    void NoteValue(double number)
    {
        m_value = {number, m_value.version + 1};
        const auto note = [&](Reader& reader) {
            // A reader with room for one value keeps no queue. It notices a new value by the
            // version alone.
            if (reader.room > 1)
                reader.waiting.push_back(number);
            if (reader.waiting.size() > reader.room)
                reader.waiting.pop_front();
        };
        // Goes by the granted rights instead of the access, since the connection already collects
        // values when a later step of adding the right has failed.
        for (Opened& opened : m_opened)
            if (opened.granted & kReads)
                note(opened.reader);
        for (Node& node : m_nodes)
            note(node.reader);
    }
    double Next(Reader& reader, bool* isNew)
    {
        *isNew = reader.room > 1 ? !reader.waiting.empty() : reader.seen != m_value.version;
        // Must come after the comparison above, which needs the version seen before. With 5 and 8
        // waiting, a buffered reader gets 5, then 8, then 8 again as not new.
        reader.seen = m_value.version;
        if (reader.waiting.empty())
            return m_value.number;
        const double number = reader.waiting.front();
        reader.waiting.pop_front();
        return number;
    }

    // -- Errors that the module returns once, in place of its work

    void Disturb(const char* entry)
    {
        m_entry = entry;
        Tell("TaggerAnswer", entry, kDisturbed);
        m_sequence->Note(std::string("the next \"") + entry + "\" fails");
    }
    // Asking uses up the failure. Callers must therefore ask only where the module really makes
    // this call, which is why the order within their conditions matters.
    bool WasDisturbed(const char* entry)
    {
        if (m_entry != entry)
            return false;
        m_entry.clear();
        return true;
    }

    // -- Opening

    // Opens the object if it isn't open, or adds a right or time stamps. Returns 0 if the object can be used.
    MgErr MakeReady(Opened& opened, uint32_t right, int32_t type, bool explicitOnly, bool readsTimes = false)
    {
        if (!opened.access) {
            if (explicitOnly)
                return kNotOpenErr;
            // An implicit open isn't expected to report a failed wait. If the peer is gone, the
            // read or write that follows says so with kPeerGoneErr.
            const MgErr err = Connect(opened, right, type, false);
            opened.readsTimes = readsTimes;
            return err;
        }
        // The type is compared before the rights, so a wrong type wins over a missing right.
        if (opened.type != type)
            return kWireTypeErr;
        const bool lacksRight = !(opened.access & right), lacksTimes = readsTimes && !opened.readsTimes;
        if (!lacksRight && !lacksTimes)
            return kNoErr;
        // What was opened explicitly never gains a right later. Time stamps can't be lacking here,
        // as such an open includes them.
        if (opened.isExplicit)
            return kRightNotGrantedErr;
        // A published object passes through "mode" even if just the time stamps are lacking. If
        // that fails, the object stays open as it was.
        if ((lacksRight || opened.isPublished) && WasDisturbed("mode"))
            return kDisturbed;
        // Comes before the time stamps on purpose: if those fail, the connection has the right
        // although the program's access lacks it. A buffered object opened for writing then
        // already gathers values to read.
        opened.granted |= right;
        if (lacksTimes && WasDisturbed("timestamps"))
            return kDisturbed;
        // If the wait for a further right fails, the whole connection ends, and the rights it had
        // before are lost with it.
        if (const MgErr err = lacksRight ? FailureToWait(opened) : kNoErr)
            return CloseModel(opened), err;
        opened.access |= right;
        opened.readsTimes |= readsTimes;
        return kNoErr;
    }
    MgErr FailureToWait(const Opened& opened)
    {
        // Only published objects wait. An ordered failure comes before that of a missing peer.
        return !opened.isPublished ? kNoErr : WasDisturbed("successful") ? kDisturbed : m_isGone ? kNotOpenErr : kNoErr;
    }
    MgErr Connect(Opened& opened, uint32_t access, int32_t type, bool isExplicit, bool waits = true)
    {
        // The old connection ends first, so a failed attempt leaves the object closed even if it
        // was open before.
        CloseModel(opened);
        if (WasDisturbed("connect"))
            return kDisturbed;
        if (const MgErr err = waits ? FailureToWait(opened) : kNoErr)
            return err;
        opened.access = opened.granted = access;
        opened.type = type;
        opened.isExplicit = opened.readsTimes = isExplicit;  // an explicit open also includes time stamps
        // The reader starts anew, and the current value is new to it if it has no buffer. A buffer
        // size of 0 gives room for one value, as does an object that isn't published.
        opened.reader = {0, opened.isPublished ? std::max(opened.bufferSize, 1u) : 1, {}};
        return kNoErr;
    }
    // The buffer size, the granted rights and the reader keep their old contents until Connect
    // replaces the last two.
    static void CloseModel(Opened& opened)
    {
        opened.access = 0;
        opened.isExplicit = false;
    }

    void OpenAddress()
    {
        const bool isPublished = m_sequence->OneIn(2);
        m_sequence->Note(isPublished ? "open fq.var.wsq" : "open fq.var.net");
        m_opened.push_back({Open(isPublished ? "fq.var.wsq://rig/plant/flow" : "fq.var.net://rig/plant/flow"), isPublished});
    }
    void OpenExplicitly(Opened& opened)
    {
        constexpr int32_t kFlavors[] = {kOpenVariable, kOpenVariableLocked, kOpenVariableBuffered, kOpenVariableBufferedAsync};
        const VariableAccessOptions options{uint8_t(m_sequence->Below(3)), uint8_t(m_sequence->Below(3))};
        const int32_t flavor = kFlavors[m_sequence->Below(4)], type = SomeType();
        const uint32_t bufferSize = m_sequence->Below(4);
        m_sequence->Note("open " + Text(opened) + " explicitly, rights " + std::to_string(options.read) + std::to_string(options.write) + ", flavor " +
                         std::to_string(flavor) + ", type " + std::to_string(type) + ", buffer " + std::to_string(bufferSize));
        // An option of 2 asks for no right, while 0 and 1 both ask for it. Read 1 and write 2 give
        // kReads; 2 and 2 give no access at all, which is an error.
        const uint32_t access = (options.read != 2 ? kReads : 0) | (options.write != 2 ? kWrites : 0);
        const bool isBuffered = flavor == kOpenVariableBuffered || flavor == kOpenVariableBufferedAsync;
        isError = 0;
        MgErr err = SharedVariableDynamicOpenCallback(VariableOpenFlavor(flavor), &opened.refnum, &dataSpace, type, kRefnum, &options, bufferSize, &occurrence, &timeout, &isError);
        // An occurrence means that the open has only begun and that the second call must finish
        // it.
        if (!err && occurrence)
            err = SharedVariableDynamicFinishSyncOpenCallback(&opened.refnum, &dataSpace, type, kRefnum, access, &isError);
        // Without a buffered flavor the size is passed all the same, but the model expects it to
        // have no effect. The asynchronous flavor doesn't wait, so a missing peer isn't an error
        // of the open.
        EXPECT_EQ(err, ExpectedOpening(opened, access, isBuffered ? int32_t(bufferSize) : -1, flavor != kOpenVariableBufferedAsync, type));
        EXPECT_EQ(isError, err != 0);
    }
    // A buffer size below 0 means that the program gives none.
    MgErr ExpectedOpening(Opened& opened, uint32_t access, int32_t bufferSize, bool waits, int32_t type)
    {
        if (!access)
            return kArgErr;
        if (bufferSize >= 0 && !opened.isPublished)
            return kNotSupportedByObjectErr;
        // Stored before a size of 1 is refused: the refused open leaves an existing connection
        // alone, yet Compare expects the object to report the new size.
        if (bufferSize >= 0)
            opened.bufferSize = uint32_t(bufferSize);
        if (bufferSize == 1)
            return kBufferOfOneErr;
        return Connect(opened, access, type, true, waits);
    }

    // -- Values by refnum

    int32_t SomeType() { return m_sequence->OneIn(4) ? kInteger : kDouble; }
    static double As(int32_t type, const void* data) { return type == kInteger ? *static_cast<const int32_t*>(data) : *static_cast<const double*>(data); }

    // If a connection is possible, it is made at once.
    static void WaitFor(int32_t round)
    {
        // The first two rounds need no time. If the third is reached, the limit of 5000 ms must be
        // over, so the module has to give up.
        if (round > 1)
            AdvanceClock(5001);
    }
    void ReadOne(Opened& opened)
    {
        const int32_t type = SomeType();
        const bool explicitOnly = m_sequence->OneIn(8), isTimed = m_sequence->OneIn(3), readsTimes = m_sequence->OneIn(3);
        m_sequence->Note("read " + Text(opened) + ", type " + std::to_string(type) + (explicitOnly ? ", only if opened" : "") + (isTimed ? ", timed" : "") + (readsTimes ? ", when it was written" : ""));
        int64_t data = 0;
        ATime128 time;
        // An untimed read must leave the 7 as it is.
        uint8_t timedOut = 7, mustWait = 0;
        MgErr err = kNoErr;
        // A timed read says by mustWait whether its connection is still being made. Its occurrence
        // can't tell, since it may also stand for the next value.
        for (int32_t i = 0; i < 3 && (!i || (!err && (isTimed ? mustWait != 0 : occurrence != 0))); i++) {
            WaitFor(i);
            isError = 0;
            err = isTimed ? SharedVariableDynamicReadWithTimeoutCallback(explicitOnly, &opened.refnum, &dataSpace, type, 0, readsTimes, &data, &time, &timedOut, &mustWait,
                                                                         &occurrence, &isError)
                          : SharedVariableDynamicReadCallback(explicitOnly, kReadVariable, &opened.refnum, &dataSpace, type, 0, readsTimes, &data, &time, &occurrence, &timeout,
                                                              &isError);
        }
        MgErr expected = MakeReady(opened, kReads, type, explicitOnly, readsTimes);
        // The object is opened before the timed read is refused, so the model keeps it open, too.
        if (!expected && isTimed && !opened.isPublished)
            expected = kNotSupportedByObjectErr;
        else if (!expected)
            expected = WasDisturbed("read") ? kDisturbed : m_isGone ? kPeerGoneErr : kNoErr;
        EXPECT_EQ(err, expected);
        EXPECT_EQ(isError, expected != 0);
        if (expected)
            return;
        bool isNew = false;
        const double next = Next(opened.reader, &isNew);
        // When nothing new has come, a timed read gives 0, while an untimed one repeats the last
        // value.
        EXPECT_EQ(As(type, &data), isTimed && !isNew ? 0 : next);
        EXPECT_EQ(timedOut, isTimed ? !isNew : 7);
        // Depends on the object and not on this call: once time stamps were asked for, later reads
        // get them as well.
        EXPECT_EQ(time > k1970Time, opened.readsTimes);
    }
    void WriteOne(Opened& opened)
    {
        const int32_t type = SomeType(), number = int32_t(m_sequence->Below(1000));
        const bool explicitOnly = m_sequence->OneIn(8);
        m_sequence->Note("write " + std::to_string(number) + " to " + Text(opened) + ", type " + std::to_string(type) + (explicitOnly ? ", only if opened" : ""));
        // Both forms of the number are at hand, as the data must match the type. Numbers below
        // 1000 are exact in either.
        const double asDouble = number;
        const void* const data = type == kInteger ? static_cast<const void*>(&number) : &asDouble;
        MgErr err = kNoErr;
        for (int32_t i = 0; i < 3 && (!i || (!err && occurrence)); i++) {
            WaitFor(i);
            isError = 0;
            err = SharedVariableDynamicWriteCallback(explicitOnly, kWriteVariable, &opened.refnum, &dataSpace, type, 0, data, &occurrence, &timeout, &isError);
        }
        MgErr expected = MakeReady(opened, kWrites, type, explicitOnly);
        if (!expected)
            expected = WasDisturbed("write") ? kDisturbed : m_isGone ? kPeerGoneErr : kNoErr;
        EXPECT_EQ(err, expected);
        EXPECT_EQ(isError, expected != 0);
        if (!expected)
            NoteValue(number);
    }
    // The machine takes some time to connect, perhaps too long.
    void WaitForConnection(Opened& opened)
    {
        // The outcome is known only for a closed object whose peer is there and with no failure
        // pending.
        if (opened.access || !opened.isPublished || m_isGone || !m_entry.empty())
            return;
        const bool isTooLate = m_sequence->OneIn(2);
        m_sequence->Note("read " + Text(opened) + (isTooLate ? " in vain" : " behind a wait"));
        Tell("TaggerHold", 1);
        double value = 0;
        // The second read must find the connection still pending instead of failing or starting
        // over with an error.
        for (int32_t i = 0; i < 2; i++) {
            EXPECT_EQ(Read(opened.refnum, &value), kNoErr);
            EXPECT_TRUE(IsOccurrence(occurrence));
            EXPECT_LE(timeout, 5000);
        }
        if (isTooLate) {
            AdvanceClock(5001);
            EXPECT_EQ(Read(opened.refnum, &value), kNotOpenErr);
            // The model has the object closed already. Only the hold must go, or later steps would
            // wait in vain.
            return Tell("TaggerHold", 0);
        }
        Tell("TaggerHold", 0);
        EXPECT_EQ(Read(opened.refnum, &value), kNoErr);
        // Brings the model to the state that the read has just given the module.
        EXPECT_EQ(Connect(opened, kReads, kDouble, false), kNoErr);
        bool isNew = false;
        EXPECT_EQ(value, Next(opened.reader, &isNew));
    }
    // After any of these failures, the refnum can be closed, and other users aren't affected.
    void UseWithoutMemory(std::list<Opened>::iterator opened)
    {
        if (!m_entry.empty() || m_isGone)
            return;
        const bool isKept = std::ranges::any_of(m_opened, [](const Opened& other) { return other.reader.room > 1; });  // the number of writes isn't known
        const bool writes = !isKept && m_sequence->OneIn(2), opens = m_sequence->OneIn(3);
        m_sequence->Note(std::string(opens ? "open " : writes ? "write " : "read ") + Text(*opened) + " while each allocation fails once");
        double value = 5;
        const VariableAccessOptions options{0, 0};
        ForEachFailingAllocation([&] {
            MgErr err = opens ? SharedVariableDynamicOpenCallback(kOpenVariable, &opened->refnum, &dataSpace, kDouble, kRefnum, &options, 0, &occurrence, &timeout, &isError) : kNoErr;
            for (int32_t i = 0; !err && i < 3; i++)
                err = writes ? Write(opened->refnum, &value) : Read(opened->refnum, &value);
            // A wrong type, or another error of an explicitly opened object, comes from its state
            // and not from lack of memory. It counts like a success.
            return !err || (opened->isExplicit && err != kMemErr) || err == kWireTypeErr;
        });
        // The model can't tell how far the failed calls got, so the refnum is closed, and a known
        // value replaces whatever was written.
        Close(opened);
        PutFromElsewhere();
    }
    void Close(std::list<Opened>::iterator opened)
    {
        m_sequence->Note("close " + Text(*opened));
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(opened->refnum), kNoErr);
        double value = 0;
        // A closed refnum must be refused at once, by a read as well as by a second close.
        EXPECT_EQ(Read(opened->refnum, &value), kBadRefErr);
        EXPECT_EQ(fq_variable_dynamic_VariableObject_TagClose(opened->refnum), kArgErr);
        m_opened.erase(opened);
    }

    // -- Nodes

    void BeginNode()
    {
        Node node{nullptr, m_sequence->OneIn(2)};
        m_sequence->Note(node.writes ? "a node that writes begins" : "a node that reads begins");
        EXPECT_EQ(SharedVariableInit(node.writes, 1, 0, nullptr, m_record.get(), &node.data), kNoErr);
        EXPECT_EQ(SharedVariableReserve(&dataSpace, kDouble, node.data), kNoErr);
        // Reserving reports no error even if the connection failed. The node gives the error at
        // each later use.
        node.failure = WasDisturbed("connect") ? kDisturbed : 0;
        m_nodes.push_back(node);
    }
    void UseNode(Node& node)
    {
        int32_t isFailure = 7;
        uint8_t waitFlag = 1;  // asks for a wait
        double value = m_sequence->Below(1000);
        const double written = value;
        m_sequence->Note(node.writes ? "a node writes " + std::to_string(int32_t(value)) : "a node reads");
        const int32_t err = node.writes ? SharedVariableProcsWrite(&dataSpace, kDouble, node.data, &value, &isFailure, &waitFlag)
                                        : SharedVariableProcsRead(&dataSpace, kDouble, node.data, &value, nullptr, &isFailure, &waitFlag);
        // A node without a connection doesn't reach the module, so a pending "read" or "write"
        // failure stays for the next user.
        const int32_t failure = node.failure ? node.failure : WasDisturbed(node.writes ? "write" : "read") ? kDisturbed : m_isGone ? kPeerGoneErr : 0;
        // A node that works returns this error code, too. Only isFailure tells it from a real
        // failure.
        EXPECT_EQ(err, failure ? failure : int32_t(kAliasUnresolvedErr));
        EXPECT_EQ(isFailure, failure != 0);
        if (failure)
            return;
        if (node.writes)
            return NoteValue(written);
        bool isNew = false;
        EXPECT_EQ(value, Next(node.reader, &isNew));
        // The flag that asked for a wait stays set if there was no new value.
        EXPECT_EQ(waitFlag, !isNew);
    }
    void EndNode(std::list<Node>::iterator node)
    {
        m_sequence->Note("a node ends");
        EXPECT_EQ(SharedVariableUnreserve(&dataSpace, kDouble, node->data), kNoErr);
        EXPECT_EQ(SharedVariableDispose(node->data), kNoErr);
        m_nodes.erase(node);
    }

    // -- Other machines

    void Put(double number)
    {
        // A value that is put while the peer is gone counts for the model as well: readers get it
        // when the peer is back.
        Tell("TaggerPut", kPlantFlow, number);
        NoteValue(number);
    }
    void PutFromElsewhere()
    {
        const double number = m_sequence->Below(1000);
        m_sequence->Note("another machine writes " + std::to_string(int32_t(number)));
        Put(number);
    }
    void LoseOrReturn()
    {
        m_isGone = !m_isGone;
        m_sequence->Note(m_isGone ? "the peer is gone" : "the peer is back");
        Tell(m_isGone ? "TaggerLose" : "TaggerReturn", kPlantFlow);
    }
    void DisturbOne()
    {
        constexpr const char* kEntries[] = {"connect", "successful", "read", "write", "mode", "timestamps"};
        if (m_entry.empty())
            Disturb(kEntries[m_sequence->Below(6)]);
    }

    void Step()
    {
        const uint32_t kind = m_sequence->Below(20);
        // Kinds above 8 need an open refnum, so without one they open an address. At most 5
        // refnums and 4 nodes exist at a time.
        if (kind < 2 || (kind > 8 && m_opened.empty()))
            return m_opened.size() < 5 ? OpenAddress() : PutFromElsewhere();
        if (kind == 2)
            return m_nodes.size() < 4 ? BeginNode() : PutFromElsewhere();
        if (kind < 6)
            return m_nodes.empty() ? BeginNode() : UseNode(*Any(m_nodes));
        if (kind == 6)
            return m_nodes.empty() ? PutFromElsewhere() : EndNode(Any(m_nodes));
        if (kind == 7)
            return PutFromElsewhere();
        if (kind == 8)
            return m_sequence->OneIn(2) ? DisturbOne() : LoseOrReturn();
        const auto opened = Any(m_opened);
        if (kind == 9)
            return Close(opened);
        if (kind < 12)
            return OpenExplicitly(*opened);
        if (kind == 12)
            return m_sequence->OneIn(3) ? UseWithoutMemory(opened) : WaitForConnection(*opened);
        return kind < 17 ? ReadOne(*opened) : WriteOne(*opened);
    }
    // The list must not be empty, which Step checks before it calls this.
    template <class T> typename std::list<T>::iterator Any(std::list<T>& all) { return std::next(all.begin(), m_sequence->Below(uint32_t(all.size()))); }

    // Compares everything that can be read without taking a value away.
    void Compare()
    {
        for (const Opened& opened : m_opened) {
            if (!opened.isPublished)
                continue;
            // If the property can't be read, the 7 must still be there.
            uint32_t number = 7;
            uint8_t isConnected = 7;
            const MgErr expected = opened.access ? kNoErr : kClosedErr;
            EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(opened.refnum, 23, &number), expected) << Text(opened);
            EXPECT_EQ(number, expected ? 7 : opened.bufferSize) << Text(opened);
            EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(opened.refnum, 25, &isConnected), expected) << Text(opened);
            EXPECT_EQ(isConnected, expected ? 7 : !m_isGone) << Text(opened);
            if (!(opened.access & kReads))
                continue;
            EXPECT_EQ(fq_variable_dynamic_VariableObject_TagGet(opened.refnum, 24, &number), kNoErr) << Text(opened);
            EXPECT_EQ(number, opened.reader.waiting.size()) << Text(opened);
        }
    }
    static std::string Text(const Opened& opened) { return std::to_string(opened.refnum) + (opened.isPublished ? " (wsq)" : " (net)"); }

    static constexpr int32_t kDisturbed = -77;

    // Differs from the address in its folder. The nodes share the value of the refnums because the
    // configuration carries m_address.
    const std::string m_name = "\\\\Rig\\Tank\\Flow";
    // Must be declared before m_config, which is initialized from it.
    const dynamic::Text m_address{kPlantFlow};
    const SharedStaticConfig m_config{m_address, -1, 1};
    IVariableRunTimeBase* m_interface = nullptr;
    void* m_data = nullptr;
    SmartPtr<VariableRunTimeRecord> m_record;

    Sequence* m_sequence = nullptr;
    std::string m_entry;  // the module's entry whose next call fails
    Value m_value{};
    bool m_isGone = false;
    std::list<Opened> m_opened;
    std::list<Node> m_nodes;
};

TEST_F(VariableSequence, ShowsOneValueToAll)
{
    // All sequences run on one fixture, so the version of the value goes on counting from one to
    // the next.
    RunSequences(25, [&](Sequence& sequence) { Run(sequence); });
}

}  // namespace
