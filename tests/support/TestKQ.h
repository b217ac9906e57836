// A unit as execution sees it, without the code in the folder of units: a connector pane of terminals, one clump, and flags
// that a test sets. Several of them can exist at the same time.
#pragma once
#include "exec/dataspace/CProcs.h"
#include "exec/dataspace/CodeMsg.h"
#include "exec/dataspace/DataSpace.h"
#include "exec/interfaces/IExecKQ.h"
#include "support/QuietKQ.h"
#include "types/core/TDHooks.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDFunction.h"
#include <gtest/gtest.h>
#include <memory>

// Builds a small unit in memory whose address passes for a Gexon pointer. The constructor turns a
// list of terminals into a connector pane and a type map. MakeDataSpace creates a data space from
// that map and fills its tables, and MakeReady also adds the entry record, the procedures and the
// execution system. Execution code reaches the unit through the shared IExecKQ component, which
// casts the pointer back to the TestKQ. The destructor disposes of the data space if the test
// hasn't done so.
struct TestTerminal {
    TDR type;
    uint8_t copyRoutine;
    bool isFlat = true;
    // Adds the output flag in the pane and makes the element an indicator.
    bool isOutput = false;
    uint32_t flags = 0;  // TerminalFlags
};

class TestKQ : public QuietKQ {
public:
    // The first entries of the type map, in their order. The terminals' records follow.
    enum Place : int32_t { kHeader, kInit, kElements, kLists, kSlots, kParams, kClumps, kTerminals };

    explicit TestKQ(std::vector<TestTerminal> terminals = {}) : m_terminals(std::move(terminals))
    {
        SetDSAlignment(8);
        s_alive++;
        Component<IExecKQ>::Provide(&s_units);
        const int32_t count = int32_t(m_terminals.size());
        TDWFunction pane("");
        for (const TestTerminal& terminal : m_terminals) {
            pane << terminal.type;
            EXPECT_EQ(pane.AppendTerminalFlags(TerminalFlags(terminal.flags | (terminal.isOutput ? kTerminalOutput : kTerminalPlain))), kNoErr);
        }
        m_pane = pane.CheckIn();
        // These calls must keep the order of Place, whose values are used as indexes into the map.
        // Without terminals, some entries have no words, but they are still added so that the
        // later indexes stay right.
        AddWords(sizeof(DSHeader) / 4, 0);
        AddWords(sizeof(DSInit) / 4, kTMEWhole);
        AddWords(count * sizeof(FPDCOInfoTableEntry) / 4, kTMEWhole);
        AddWords(2, kTMEWhole);
        AddWords(count, 0);
        AddWords((sizeof(KQParamTable) + count * sizeof(KQParam)) / 4, 0);
        AddWords(sizeof(QElement) / 4, 0);
        // One record for each terminal: a status and three values of its type. FillElement takes
        // the transfer and operate offsets from elements 2 and 3 of this cluster, so the two
        // places must change together.
        for (const TestTerminal& terminal : m_terminals)
            Add(TDRCluster(TDWCluster("terminal") << TDRAlignedBlock(sizeof(FPDCOStatus), 4) << terminal.type << terminal.type << terminal.type),
                kTMEOperateData);
    }
    ~TestKQ() override
    {
        // The data space goes before the code, because its header's codeBase may point into the
        // code block.
        Dispose();
        if (code)
            DisposeAlignedBlock(code);
        // The last unit withdraws the component, but only if it is still the one of this class. A
        // test may have provided another in the meantime.
        if (--s_alive == 0 && &Component<IExecKQ>::Get() == &s_units)
            Component<IExecKQ>::Provide(nullptr);  // later tests may have units of other kinds
    }

    // Can be called early or twice, since a null data space ends it at once. Call it before making
    // a second data space, or the pointer to the first is lost.
    void Dispose()
    {
        if (!dataSpace)
            return;
        // These steps need the header, which is reached through the data space, so the data space
        // itself goes last.
        CodeDisposeMsg(dataSpace);
        CodeDisposeCodePtrs(Header());
        DisposeKQEntryRec(&Header()->entry);
        DataSpaceDispose(dataSpace);
        dataSpace = nullptr;
    }

    // Makes the data space that a file would contain.
    DSHeader* MakeDataSpace()
    {
        MgErr err;
        dataSpace = DataSpaceCreate(&err, Unit(), 16);
        EXPECT_EQ(err, kNoErr);
        FillInit(DSInitBlock(Header()));
        for (int32_t i = 0; i < int32_t(m_terminals.size()); i++)
            FillElement(i);
        if (code)
            Header()->codeBase = code->data;
        return Header();
    }
    // Makes the data space, and prepares it to run with the engine's own procedures.
    DSHeader* MakeReady()
    {
        MakeDataSpace();
        // The entry record takes isSubroutine as it is now, so a test must set it before this
        // call. A later change would alter only the answer of IsSubroutineKQ.
        EXPECT_EQ(InitKQEntryRec(&Header()->entry, true, isSubroutine), kNoErr);
        // The braces clear the table, so an entry that the helper doesn't fill holds no random
        // value.
        Header()->procs = new CodeProc[kCodeProcs]{};
        KQNormalInitCProcsHelper(Header());
        EXPECT_EQ(CodeSetExecSystemMsg(dataSpace), kNoErr);
        return Header();
    }

    // The pointer is a TestKQ in disguise, fit only for code that passes it on to IExecKQ. Reading
    // a member of Gexon through it would read the memory of this object.
    Gexon* Unit() { return reinterpret_cast<Gexon*>(this); }
    DSHeader* Header() const { return dataSpace->Header(); }
    DSTM& Map() { return m_map; }
    FPDCOInfoTableEntry* Element(int32_t i) const { return DSFPElement(Header(), i); }
    // The second argument selects which offset of the element to follow, such as transferOffset or
    // opDataOffset. T must fit the terminal's type, as nothing checks it, and the reference is
    // valid only as long as the data space.
    template <class T> T& ValueOf(int32_t i, int32_t FPDCOInfoTableEntry::*offset) const
    {
        return *DSDatum<T>(Header(), Element(i)->*offset);
    }

    DataSpace* dataSpace = nullptr;
    // Belongs to this object once set, and is disposed of by the destructor. It must be set before
    // MakeDataSpace for the header's codeBase to point to its data.
    AlignedBlock* code = nullptr;
    int16_t kind = 2;
    // isPooled counts only together with isReentrant. Both give a pooled reentrant unit,
    // isReentrant alone gives a full reentrant one, and isPooled alone changes no answer.
    bool isSubroutine = false, isReentrant = false, isPooled = false, isCompileBad = false, isForOtherCode = false, hasClones = false;
    uint32_t serverID = 0;
    bool isWatched = true;  // false: anything that watches the unit is told that it no longer exists
    int32_t terminalsOfPane = -1;  // -1: as many as there are
    IDebugger* debugger = nullptr;
    IKQExecutionState* execution = nullptr;  // if null, the functions below answer
    std::vector<void*> operateValues;  // the panel's values by terminal; if empty, there is no panel

    // IKQExecutionState
    bool IsReentrantKQ() const override { return isReentrant; }
    bool IsFullReentrantKQ() const override { return isReentrant && !isPooled; }
    bool IsSubroutineKQ() const override { return isSubroutine; }
    bool IsPooledReentrantKQ() const override { return isReentrant && isPooled; }
    bool IsCompileBad() const override { return isCompileBad; }
    bool CloneListInstances() override { return hasClones; }
    bool CanReset() const override { return true; }
    void SetCompiledBad() override { isCompileBad = true; }
    AlignedBlock* CodeBlock() const override { return code; }
    DataSpace* DataBlock() const override { return dataSpace; }
    Gexon* OwnerKQ() const override { return const_cast<TestKQ*>(this)->Unit(); }
    KQTypes KQType() const override { return KQTypes(kind); }
    bool IsKQCompiledForDifferentCodeID() const override { return isForOtherCode; }
    void SetKQCompiledForDifferentCodeID() override { isForOtherCode = true; }

private:
    struct Units : IExecKQ {
        static TestKQ* Of(const Gexon* unit) { return const_cast<TestKQ*>(reinterpret_cast<const TestKQ*>(unit)); }

        IKQExecutionState* GetKQExecutionInterface(Gexon* unit) override { return Of(unit)->execution ? Of(unit)->execution : Of(unit); }
        // A null unit gets a null map here, whereas functions such as IsValidKQ and KQType read
        // through the pointer and need a real unit.
        DSTM* GetDSTM(const Gexon* unit) override { return unit ? &Of(unit)->m_map : nullptr; }
        bool IsValidKQ(const Gexon* unit) override { return Of(unit)->isWatched; }
        KQTypes KQType(const Gexon* unit) override { return KQTypes(Of(unit)->kind); }
        int16_t KQPriority(const Gexon*) override { return 1; }
        IDebugger* GetDebugger(Gexon* unit) override { return Of(unit)->debugger; }
        DSHeader* GetDSHeader(Gexon* unit) override { return Of(unit)->Header(); }
        uint32_t GetServerKQID(const Gexon* unit) override { return Of(unit)->serverID; }
        // The watcher is the unit's own address under another type, so WatchedKQ can cast it back
        // without a lookup. It must not be used as a real watcher.
        LinkObjWatcher* GetLinkObjWatcherForKQ(Gexon* unit) override { return reinterpret_cast<LinkObjWatcher*>(unit); }
        Gexon* WatchedKQ(const LinkObjWatcher* watcher) override
        {
            auto* const unit = reinterpret_cast<Gexon*>(const_cast<LinkObjWatcher*>(watcher));
            return Of(unit)->isWatched ? unit : nullptr;
        }
        uint32_t GetObjAPIVersion(const Gexon*) override { return 0x10008000; }
        const TDR* GetCPTM(Gexon* unit) override { return &Of(unit)->m_pane; }
        int32_t CPTMNumParams(Gexon* unit) override
        {
            return Of(unit)->terminalsOfPane < 0 ? int32_t(Of(unit)->m_terminals.size()) : Of(unit)->terminalsOfPane;
        }
        bool GetIsDSInSync(Gexon* unit) override { return !Of(unit)->operateValues.empty(); }
        // Throws if the vector has no entry for the terminal, so a test with a panel must give a
        // value for each terminal that is asked for.
        void* GetOperateDataPtr(Gexon* unit, int32_t element) override { return Of(unit)->operateValues.at(element); }
        TDR GetOpDataTDR(Gexon* unit, int32_t element) override { return Of(unit)->m_terminals[element].type; }
        int32_t CPTMParamDataSize(Gexon* unit, int32_t terminal) override { return Of(unit)->m_terminals[terminal].type.DataSize(); }
    };
    static inline Units s_units;
    // A plain counter, so units must not be made or destroyed on several threads at once.
    static inline int32_t s_alive = 0;

    void Add(const TDR& type, uint32_t flags) { EXPECT_EQ(m_map.AddEntry(TypeMapEntry(type, flags)), kNoErr); }
    void AddWords(int32_t words, uint32_t flags) { Add(TDRAlignedBlock(words * 4, 4), flags); }

    void FillInit(DSInit* init)
    {
        init->fpElementCount = init->paramCount = int32_t(m_terminals.size());
        init->fpElementTablePlace = kElements;
        init->clumpCount = 1;
        init->clumpsPlace = kClumps;
        init->paramTable = 1;
        init->paramTablePlace = kParams;
        init->listsPlace = kLists;
        // The map has no entries for these three parts. They get -1, since 0 would mean kHeader.
        init->callOffsetsPlace = init->listHPlace = init->profilerResultsPlace = -1;
    }

    void FillElement(int32_t i)
    {
        const TestTerminal& terminal = m_terminals[i];
        // The records follow the seven fixed entries: terminal 2 has the map index 7 + 2 = 9.
        const int32_t place = kTerminals + i;
        const TDRCluster record(m_map.GetTME(place).GetTD());
        FPDCOInfoTableEntry& element = DSDatum<FPDCOInfoTableEntry>(Header(), m_map.GetDSOffset(kElements))[i];
        element.dcoIdx = i;
        element.connNum = i;
        element.isIndicator = terminal.isOutput;
        element.isFlat = terminal.isFlat;
        element.copyProcIdx = terminal.copyRoutine;
        element.statusOffset = m_map.GetDSOffset(place);
        element.tmi = place;
        element.valueTmi = element.opTmi = -1;
        // The offset within the record is added to the record's place in the data space: a record
        // at 400 with this value at 24 gives 424.
        element.transferOffset = element.statusOffset + record.GetEltOffset(2);
        element.opDataOffset = element.statusOffset + record.GetEltOffset(3);
        // Each terminal has a slot of 4 bytes, matching the one word for each that the constructor
        // adds. Terminal 2 has its slot 8 bytes after the first.
        element.valueSlot = m_map.GetDSOffset(kSlots) + 4 * i;
    }

    std::vector<TestTerminal> m_terminals;
    TDR m_pane;
    DSTM m_map;
};
