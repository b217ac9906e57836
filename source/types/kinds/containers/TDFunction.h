// The connector pane of a callable program unit: a type with one element for each terminal, flags for the terminals,
// and the pattern in which they are laid out. A terminal can have thralls, which are terminals that follow it. There
// are no data of this type.
#pragma once
#include "core/Flags.h"
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/containers/TDContainer.h"
#include <map>

enum TerminalFlags : uint32_t {
    kTerminalPlain = 0,
    kTerminalInplaceInput = 0x1F,  // number of the input whose buffer an in-place output shares
    kTerminalOutput = 0x100,
    kTerminalStomped = 0x200,      // the unit changes the data of this input
    kTerminalInplace = 0x400,      // this output uses the buffer of an input
    kTerminalRequired = 0x1000,
    kTerminalDynamicDispatch = 0x8000,
};
FLAGS(TerminalFlags)

enum FunctionFlags : int16_t {
    kFunctionPlain = 0,
    kFunctionFlag0100 = 0x100,
    kFunctionFlag0200 = 0x200,
    kFunctionFlag0400 = 0x400,
    kFunctionExtraWords = 0x800,  // the extra words count as part of the type
};
FLAGS(FunctionFlags)

class TDFunctionImp : public TDMultiContainerImp {
public:
    using ThrallMap = std::map<uint16_t, std::vector<uint16_t>>;

    explicit TDFunctionImp(const TDNameImpPtr& nameOrNone = gNullNameImpPtr, const TDTypedefImpPtr& typedefOrNone = gNullTypedefImpPtr)
        : TDMultiContainerImp(nameOrNone, typedefOrNone)
    {
    }

    uint32_t ComputeHashValue() const override;
    TDTypeCode GetTypeCode() const override { return kTCFunction; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    TDImpPtr NewInstance() const override { return new TDFunctionImp; }
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    int32_t DefinedType(Bool32 fallback) const override;
    bool IsFunction() const override { return true; }
    bool IsSemiGeneric() const override;

    // There are no data of this type, so calling any of these, except for the sizes, is a mistake of the caller and
    // is reported.
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override { return 0; }
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override {}
    int32_t GetAlignment(OrNull<ITargetPlatformAlignment*> target) const override;
    MgErr InflateDefData(void* datum, InflateKeep keep, InflateClear clear) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override;
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;
    MgErr ResetToDefaultData(void* datum) const override;

    // The parts of a function type besides its elements. Code that changes them must clear the hash.
    struct Pane {
        std::vector<uint32_t> terminalFlags;  // in the order of the elements; the builder adds one flag word for each element
        ThrallMap thralls;
        int16_t pattern = 0;
        FunctionFlags functionFlags = kFunctionPlain;
        uint32_t extraWords[2] = {};          // the time of the last change: seconds and milliseconds
        friend bool operator==(const Pane&, const Pane&) = default;
    };
    const Pane& GetPane() const { return m_pane; }
    Pane& ChangePane();
    // Adds a thrall unless the terminal already has it. Returns kArgErr if `thrall` is above 254: files store it in
    // one byte.
    [[nodiscard]] MgErr AddThrall(uint16_t terminal, uint16_t thrall);

private:
    std::vector<uint8_t> SavedThralls(uint32_t version) const;
    [[nodiscard]] MgErr ReadThralls(TDDataReader* reader);
    uint32_t CmpTerminal(const TDFunctionImp& other, uint32_t terminal, CmpFlags flags, bool matchThralls) const;

    Pane m_pane;
};

class TDWFunction : public TDWOfKind<TDWMultiContainer, &TDImp::IsFunction> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWFunction(OrNull<const char*> label) : TDWOfKind(TDLabelled(new TDFunctionImp, label)) {}

    // `pattern` is the number of the connector pane's pattern, from 0, with its variant in the lowest three bits.
    void SetConPanePattern(int16_t pattern);
    void SetFunctionFlags(FunctionFlags flags);
    void SetFunctionFlag(FunctionFlags flag, bool on);
    // Sets words that the type only keeps, as its file has them.
    void SetExtraFlagWords(uint32_t first, uint32_t second);
    [[nodiscard]] MgErr AppendTerminalFlags(TerminalFlags flags);
    [[nodiscard]] MgErr SetTerminalFlags(TerminalFlags flags, uint32_t terminal);  // returns kArgErr if there is no such terminal
    [[nodiscard]] MgErr ReserveTerminals(uint32_t count);
    [[nodiscard]] MgErr AddThrall(uint16_t terminal, uint16_t thrall);
};

class TDRFunction : public TDROfKind<TDRMultiContainer, &TDImp::IsFunction> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRFunction(OrNull<const char*> label) : TDROfKind(TDWFunction(label)) {}  // without terminals

    uint32_t NumTerminals() const { return Pane().terminalFlags.size(); }
    TerminalFlags GetTerminalFlags(uint32_t terminal) const;  // returns 0 if there is no such terminal
    bool IsOutputTerminal(uint32_t terminal) const { return GetTerminalFlags(terminal) & kTerminalOutput; }
    bool IsInputTerminal(uint32_t terminal) const { return m_td && !IsOutputTerminal(terminal); }
    bool IsStompedInput(uint32_t terminal) const { return GetTerminalFlags(terminal) & kTerminalStomped; }
    bool IsInplaceOutput(uint32_t terminal) const { return GetTerminalFlags(terminal) & kTerminalInplace; }
    bool IsRequiredTerminal(uint32_t terminal) const { return GetTerminalFlags(terminal) & kTerminalRequired; }
    bool IsDynamicDispatchTerminal(uint32_t terminal) const { return GetTerminalFlags(terminal) & kTerminalDynamicDispatch; }
    TerminalFlags GetInplaceTerminal(uint32_t terminal) const { return GetTerminalFlags(terminal) & kTerminalInplaceInput; }

    int32_t GetFunctionFlags() const { return Pane().functionFlags; }
    int32_t GetConPanePattern() const { return Pane().pattern; }
    bool HasFunctionFlag(FunctionFlags flag) const { return GetFunctionFlags() & flag; }
    void GetExtraFlagWords(OrNull<uint32_t*> first, OrNull<uint32_t*> second) const;

    const TDFunctionImp::ThrallMap& GetThralls() const { return Pane().thralls; }
    std::span<const uint16_t> GetThralledTerminals(uint16_t terminal) const;
    // Returns true if `terminal` is the only thrall of the output.
    bool IsThralledTo(uint16_t output, uint16_t terminal) const;

private:
    const TDFunctionImp::Pane& Pane() const;  // returns an empty pane for a null reference
};

const TDR& GetFctnTD();  // without terminals
using TDFunctionFactory = TDFactoryOf<TDFunctionImp, GetFctnTD>;
inline constinit TDFunctionFactory gFunctionFactory;
