// Refnums for the configuration of a shared variable. Their type names the kind of variable, and has attributes of its
// own while it is being built; they are no part of its identity, so that a copy and the shared type have none.
//
// A datum is a handle of big-endian words: 1, then records. A record begins with the distance to the next one, negative
// for the end, and with a word that is not 0 while it is in use. Null is a configuration without records.
#pragma once
#include "types/kinds/refnums/TDRefnum.h"
#include "types/kinds/refnums/VariableConfiguration.h"
#include <map>
#include <string>

class TDVarConfDAZuImp final : public TDOMIdImp {
public:
    explicit TDVarConfDAZuImp(const std::string& name) : TDOMIdImp(kRefVarConf), m_name(name) {}
    const std::string& GetName() const { return m_name; }  // of the kind of variable

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override { return new TDVarConfDAZuImp(m_name); }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;  // kFailureErr: of another layout
    void Accept(ITDVisitor* visitor) override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override;
    bool IsVarConfDAZu() const override { return true; }

private:
    uint32_t m_version = 0;
    std::string m_name;
};

class TDRVarConfDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsVarConfDAZu> {
public:
    static constexpr char kAnyVarType[] = "Any";  // takes every kind of variable

    using TDROMIdOfKind::TDROMIdOfKind;
};

class TDWVarConfDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsVarConfDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
};

inline TDOMIdImpPtr MakeVarConfDAZu(const char* name) { return new TDVarConfDAZuImp(name); }

class TDVarConfRefnumImp final : public TDRefnumImp, public fq::variable::MVariableConfiguration {
public:
    explicit TDVarConfRefnumImp(const TDOMIdImpPtr& daZu = MakeVarConfDAZu(TDRVarConfDAZu::kAnyVarType)) : TDRefnumImp(daZu) {}

    using MVariableConfiguration::getAttribute;
    using MVariableConfiguration::setAttribute;
    // Each has "<kind of variable>:Enabled", which is true.
    bool hasAttribute(const fq::hyx::String& name) const override;
    bool getAttribute(const fq::hyx::String& name, fq::hyx::String& value) const override;
    void setAttribute(const fq::hyx::String& name, const fq::hyx::String& value) override;  // a shared type stays as it is, reported

    TDImpPtr NewInstance() const override { return new TDVarConfRefnumImp; }
    void Accept(ITDVisitor* visitor) override;
    uint32_t RefnumCmpTD(const TDRefnumImp* other, CmpFlags flags) const override { return CmpDAZuTD(*other, flags); }
    bool IsVarConfRef() const override { return true; }

    int32_t VerifyData(const void* datum, OrNull<const JQContext*> context) const override;  // kVarConfBadHandle
    int32_t DataSizeCore(OrNull<ITargetPlatformAlignment*> target) const override;
    int32_t DataShape(ShapeType shape) const override { return 1; }
    MgErr ResetToDefaultData(void* datum) const override;
    MgErr DeflateData(OrNull<void*> datum, void* datumEnd, Bool32 dispose) const override;  // the bytes released; without dispose no records stay
    MgErr ShrinkData(void* datum, void* datumEnd, Bool32 keepElements) const override;
    // Flattened data have the number of records, and nothing of them: reading gives null.
    int32_t FlatDataSize(JQDataWriter* writer, OrNull<const void*> datum) const override { return 4; }
    bool IsFlatDataFixedSize() const override { return false; }
    void ReadDatum(JQDataReader* reader, OrNull<void*> datum) const override;
    void WriteDatum(JQDataWriter* writer, OrNull<const void*> datum) const override;
    MgErr CopyData(const void* source, void* destination, CopyFlags flags, OrNull<const JQContext*> context) const override;
    // kArgErr: for another kind of variable.
    MgErr CopyDataConvertCore(const TDImp* destinationTD, const void* source, void* destination, ConvertFlags flags) const override;

private:
    const std::string& VariableType() const;
    fq::hyx::String EnabledName() const;

    std::map<fq::hyx::String, fq::hyx::String> m_attributes;
};

constexpr int32_t kVarConfBadHandle = 0x400;

class TDWVarConfRefnum : public TDWOfKind<TDWRefnum, &TDImp::IsVarConfRef> {
public:
    using TDWOfKind::TDWOfKind;
    TDVarConfRefnumImp* Imp() const { return static_cast<TDVarConfRefnumImp*>(m_td.Get()); }
};

class TDRVarConfRefnum : public TDROfKind<TDRRefnum, &TDImp::IsVarConfRef> {
public:
    using TDROfKind::TDROfKind;
    const TDVarConfRefnumImp* Imp() const { return static_cast<const TDVarConfRefnumImp*>(m_td.Get()); }
};

using TDVarConfRefnumFactory = TDRefnumFactoryOf<TDVarConfRefnumImp>;
inline constinit TDVarConfRefnumFactory gVarConfRefnumFactory;
