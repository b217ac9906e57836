#include "types/core/SanityCheck.h"
#include "config/Settings.h"
#include "core/DebugStream.h"
#include "core/MgErr.h"
#include "types/core/descriptors/TDVisitor.h"
#include "types/kinds/containers/TDAlignmentMarker.h"
#include "types/kinds/containers/TDArrayBase.h"
#include "types/kinds/containers/TDBlock.h"
#include "types/kinds/containers/TDExtData.h"
#include "types/kinds/containers/TDFunction.h"
#include "types/kinds/containers/TDPtrTo.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDFixedPoint.h"
#include "types/kinds/refnums/RefnumServices.h"
#include "types/kinds/refnums/TDEventRegDAZu.h"
#include "types/kinds/refnums/TDJQObjDAZu.h"
#include "types/kinds/refnums/TDUDClassInst.h"
#include "types/kinds/texts/TDStringBase.h"
#include <atomic>

namespace {
// Each visit first does the checks of the more general kinds.
class TDSanityCheckVisitor final : public TDVisitor {
public:
    uint32_t Faults() const { return m_faults; }

    using TDVisitor::Visit;
    void Visit(const TDR& td) override;
    void Visit(const TDROMId& id) override { Expect(uint16_t(id.GetKind()) < kRefNone, kUnknownIdentity); }
#define TD_VISIT(kind, parent)                           \
    void Visit(const TDR##kind& td) override             \
    {                                                    \
        Visit(reinterpret_cast<const TDR##parent&>(td)); \
        Check(td);                                       \
    }
    TD_DESCRIPTOR_KINDS(TD_VISIT)
    TD_OMID_KINDS(TD_VISIT)
#undef TD_VISIT

private:
    // Called for kinds that need no checks beyond those of their parent kind.
    template <class Any> void Check(const Any&) {}

    void Check(const TDRBasicNumeric& td);
    void Check(const TDRFixedPoint& td);
    void Check(const TDRStringBase& td) { Expect(td.GetSize() == kVariableSize || AllowsFixedSizes(), kBadDimension); }
    void Check(const TDRExtData& td) { Expect(td.GetExtDataTypeKind() >= kExtDataOleVariant && td.GetExtDataTypeKind() <= kExtDataIUnknown, kBadExtDataKind); }

    void Check(const TDRSizedBlock& td) { Expect(td.GetSize() >= 0, kBadSize); }
    void Check(const TDRAlignedBlock& td) { Expect(td.GetAlignment(), kBadSize); }
    void Check(const TDRRepeatedBlock& td) { Expect(td.GetRepeatCount(), kBadDimension); }
    void Check(const TDRBlockContainer& td) { CheckPart(td.GetEltTD()); }
    void Check(const TDRPtrTo& td) { CheckPart(td.GetEltTD()); }
    void Check(const TDRAlignmentMarker& td) { td.GetEltTD().Accept(this); }
    void Check(const TDRMeasureData& td) { CheckPart(td.GetMDTElement()); }
    void Check(const TDRMultiContainer& td);
    void Check(const TDRArrayBase& td);
    void Check(const TDRFunction& td);

    void Check(const TDRRefnum& td) { Expect(td.GetDAZu().Accept(this), kMissingPart); }
    void Check(const TDRContainerDAZuBase& id) { id.GetEltTD().Accept(this); }
    void Check(const TDRJQObjDAZu& id);
    void Check(const TDREventRegDAZu& id);
    void Check(const TDRUDClassInstDAZu& id);

    void Expect(bool isSound, uint32_t fault) { m_faults |= isSound ? 0 : fault; }
    void CheckPart(const TDR& part) { Expect(part.Accept(this), kMissingPart); }
    static bool AllowsFixedSizes() { return GetSetting("preAllocateUIEnabled"); }

    uint32_t m_faults = 0;
};

void TDSanityCheckVisitor::Visit(const TDR& td)
{
    Expect(!td.HasName() || td.GetName(), kLostLabel);
    Expect(!td.IsTypedef() || td.GetTypedef().GetQualifiedName().GetNumParts(), kMissingPart);
}

// Numbers

void TDSanityCheckVisitor::Check(const TDRBasicNumeric& td)
{
    const TDTypeCode code = td.GetTypeCode();
    Expect(td.HasEnum() == (kTCEnumUInt8 <= code && code <= kTCEnumUInt32), kMissingPart);
    Expect(td.HasUnits() == (kTCUnitFloat32 <= code && code <= kTCUnitComplexExt), kMissingPart);
    if (const TDEnumImp* const items = td.Imp()->GetEnum().Get())
        for (int32_t i = 0; i < items->GetNumStrings(); ++i)
            Expect(items->GetString(i), kMissingPart);
    if (!td.HasUnits())
        return;
    std::vector<TDUnitEntry> entries(td.GetUnits().GetUnitsCount());
    td.GetUnits().GetUnits(int32_t(entries.size()), entries.data());
    for (const TDUnitEntry& entry : entries) {
        Expect(-9 <= entry.index && entry.index <= 9, kUnknownIdentity);
        Expect(entry.exponent, kBadDimension);
    }
}

void TDSanityCheckVisitor::Check(const TDRFixedPoint& td)
{
    const bool isInRange = td.RangeMin() >= td.EncodingMin() && td.RangeMax() <= td.EncodingMax() && td.Delta() >= td.EncodingDelta();
    Expect(isInRange && td.GetFormVersion() == 1 && !td.GetReservedBit() && td.GetContainerWidth() == 64, kMissingPart);
}

// Containers

void TDSanityCheckVisitor::Check(const TDRMultiContainer& td)
{
    for (uint32_t i = 0; i < td.GetNumElts(); ++i)
        CheckPart(td.GetEltTD(i));
}

// Dimensions must be all variable, all bounded or all fixed. The one exception has two dimensions: the first bounded, the second variable.
void TDSanityCheckVisitor::Check(const TDRArrayBase& td)
{
    const uint32_t dimensions = td.GetNumDims();
    if (!dimensions)
        return Expect(false, kMissingPart);
    const int32_t first = td.GetDimSize(0);
    for (uint32_t i = 0; i < dimensions; ++i) {
        const int32_t size = td.GetDimSize(i);
        const bool isFixed = AllowsFixedSizes() && size >= 0 && first >= 0;
        const bool isVariable = size == kVariableSize && first == kVariableSize;
        const bool isBounded = size < kVariableSize && first < kVariableSize;
        Expect(isFixed || isVariable || isBounded || (dimensions == 2 && size == kVariableSize && first < kVariableSize), kBadDimension);
    }
    CheckPart(td.GetEltTD());
}

bool TDRIsUDClassOrFPGAInterface(const TDR& td) { return td.IsUDClassInst() || td.IsFPGAInterfaceType(); }

// Checks the thralls: outputs whose class follows that of inputs.
bool HasSoundThralls(const TDRFunction& td)
{
    for (const auto& [output, inputs] : td.GetThralls()) {
        if (output >= td.NumTerminals() || !TDRIsUDClassOrFPGAInterface(td.GetEltTD(output)) || !td.IsOutputTerminal(output))
            return false;
        for (const uint16_t input : inputs)
            if (input == output || input >= td.NumTerminals() || !TDRIsUDClassOrFPGAInterface(td.GetEltTD(input)) || !td.IsInputTerminal(input))
                return false;
    }
    return td.GetThralls().empty() || td.GetThralls().size() < td.NumTerminals();
}

void TDSanityCheckVisitor::Check(const TDRFunction& td)
{
    Expect(td.NumTerminals() == td.GetNumElts() && HasSoundThralls(td), kMissingPart);
    Expect(!td.IsRecursiveType() || td.IsTypedef(), kMissingPart);
}

// Refnums

bool MayHold(IJQObjectManagerForTDCore& classes, int32_t classCode, const TDR& held)
{
    constexpr int32_t kFirstTagClass = 70, kLastTagClass = 71;
    if (!held)
        return true;
    if (!classes.JQClassHasSubType(classCode))
        return false;
    if (classes.JQClassInheritsFrom(classCode, kClassUnit))
        return held.IsFunction() || held.IsVoid();
    return classCode < kFirstTagClass || classCode > kLastTagClass || held.IsVoid() || held.HasEnum() || held.IsUserDefinedTagFlattenRef();
}

void TDSanityCheckVisitor::Check(const TDRJQObjDAZu& id)
{
    constexpr uint16_t kLastClass = 16537;
    const int16_t classCode = id.GetClassID();
    Expect(uint16_t(classCode) <= kLastClass, kBadObjectClass);
    if (!gJQObjectManagerForTDCore)
        return;
    Expect(gJQObjectManagerForTDCore->GetJQObjInfo(classCode), kUnknownIdentity);
    Expect(MayHold(*gJQObjectManagerForTDCore, classCode, id.GetEltTD()), kUnknownIdentity);
}

void TDSanityCheckVisitor::Check(const TDREventRegDAZu& id)
{
    constexpr uint32_t kMostEvents = 255;
    if (id.GetNumEvents() > kMostEvents)
        return Expect(false, kBadSize);
    for (uint32_t i = 0; i < id.GetNumEvents(); ++i)
        CheckPart(id.GetEventInfo(i).td);
}

// A class name with several parts ends with an empty part, so its last byte is 0.
void TDSanityCheckVisitor::Check(const TDRUDClassInstDAZu& id)
{
    const ConstPStr name = id.GetClassName();
    if (!name || !name[0])
        return Expect(false, kBadSize);
    const std::string_view text(reinterpret_cast<const char*>(name + 1), name[0]);
    Expect(text.back() == 0 || text == g_kUltBaseClassLinkNameC, kMissingPart);
}

// Reads the setting on the first call. If that throws, the next call tries again.
bool IsSwitchedOn()
{
    enum { kUnread, kOff, kOn };
    static constinit std::atomic<int32_t> state = kUnread;
    if (state != kUnread)
        return state == kOn;
    state = ReadSetting("TDSanityChecking") ? kOn : kOff;
    return state == kOn;
}
}  // namespace

uint32_t TDSanityCheck(const TDR& td)
{
    if (!IsSwitchedOn())
        return 0;
    TDSanityCheckVisitor visitor;
    td.Accept(&visitor);
    return visitor.Faults();
}
