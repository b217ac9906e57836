/*
 * Reads the description of a variable from a unit's file and compares descriptions. HasSameData
 * decides whether compiled code can work with other data, and leaves the configuration to the
 * interface if that can read both sides. UpdateFrom finds out what has changed in a description,
 * and can take over the new one.
 */
#include "variables/links/VariableLinkerInfo.h"
#include "core/JQExcept.h"
#include "core/Temporarily.h"
#include "core/memory/MemoryManager.h"
#include "data/space/CompareData.h"
#include "links/items/ItemLinkRef.h"
#include "types/core/descriptors/TDCompare.h"
#include "types/core/variants/JQDataReader.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/numbers/TDVoid.h"
#include "variables/nodes/InterfaceRegistry.h"

using fq::variable::IVariableRunTimeBase;
using fq::variable::VariableRunTimeInterfaceRegistry;

// The destructor deflates the datum even if reading stops at an error, so the memory has to begin
// cleared.
VariableConfigData::VariableConfigData(const TDR& typeOrNone, JQDataReader* reader) : m_type(typeOrNone), m_data(OrThrow(DSNewPClr(uint32_t(typeOrNone.DataSize()))))
{
    reader->ReadData(m_type, m_data, 1);
}

VariableConfigData::~VariableConfigData()
{
    (void)m_type.DeflateDatum(m_data, 1);
    DSDisposePtr(m_data);
}

static bool IsSameType(const TDR& a, const TDR& b, uint32_t options) { return a && b ? !a.CmpTD(b, int32_t(options)) : !a && !b; }

bool VariableLinkerInfo::HasSameConfigData(const VariableLinkerInfo& other) const
{
    // The data is compared by the own type, so callers check first that both types are equal. Two
    // descriptions without data are equal; one with data and one without are not.
    const void *const own = Config(), *const its = other.Config();
    return own && its ? IsEqualData(configType, own, its) : own == its;
}

static bool BeginsWithText(const TDR& type)
{
    // Only the first element counts, at each level: a cluster that begins with a cluster of a text
    // and a number begins with text, but an empty cluster doesn't.
    return type.IsClust() ? TDRCluster(type).GetNumElts() > 0 && BeginsWithText(TDRCluster(type).GetEltTD(0)) : type.IsStringOnly();
}

bool VariableLinkerInfo::IsReadableBy(const IVariableRunTimeBase& interface) const
{
    const uint32_t size = interface.GetConfigSize();
    // A configuration may be larger than the interface needs, but not smaller: for a size of 16,
    // 20 bytes pass and 12 fail. For a size of 0, the data may be missing.
    return configType.DataSize() >= int32_t(size) && (configData || !size) && (!interface.HasConfigAddress() || BeginsWithText(configType));
}

bool VariableLinkerInfo::HasSameData(const VariableLinkerInfo& other) const
{
    if (runTimeInterfaceId != other.runTimeInterfaceId || !IsSameType(variableType, other.variableType, kCmpAnyTypedef))
        return false;
    const IVariableRunTimeBase* const interface = VariableRunTimeInterfaceRegistry::lookup(runTimeInterfaceId);
    if (interface && IsReadableBy(*interface) && other.IsReadableBy(*interface))
        return interface->HaveSameDatum(Config(), other.Config());
    // without an interface that can read both, all configuration data must be equal
    return IsSameType(configType, other.configType, kCmpAnyTypedef) && HasSameConfigData(other);
}

uint32_t VariableLinkerInfo::UpdateFrom(const VariableLinkerInfo& source, bool relative, bool applyOnRunTimeChange, bool samePackedLibrary)
{
    const bool configTypeChanged = !IsSameType(source.configType, configType, kCmpInnerLabels);
    const bool configDataChanged = configTypeChanged || configType.DataSize() == 0 || !HasSameConfigData(source);
    const bool idChanged = persistentId != source.persistentId;
    // If only persistentId differs and there is configuration data, an absolute variable has a
    // run-time change and the result is 1, but a relative one has a link change and the result is
    // 2.
    const bool runTimeChanged = runTimeInterfaceId != source.runTimeInterfaceId || (!relative && idChanged) || configDataChanged ||
                                !IsSameType(source.variableType, variableType, samePackedLibrary ? kCmpAnyTypedef : kCmpInnerLabels);
    const bool linkChanged = itemGuid != source.itemGuid || (relative && idChanged) || textList != source.textList || extraWord != source.extraWord;
    if (linkChanged || (runTimeChanged && applyOnRunTimeChange)) {
        VariableLinkerInfo updated(source);
        // Without a run-time change the configurations are equal, so the own block is kept, and
        // pointers from Config stay valid.
        if (!runTimeChanged) {
            updated.configType = configType;
            updated.configData = configData;
        }
        std::swap(*this, updated);
    }
    return uint32_t(runTimeChanged) * kRunTimeChange | uint32_t(linkChanged) * kLinkChange;
}

MgErr VariableLinkerInfo::Read(JQDataReader* reader)
{
    if (const MgErr err = ReadBracedGuid(reader, &runTimeInterfaceId))
        return err;
    variableType = reader->ReadTD();
    configType = reader->ReadTD();
    if (reader->GetError())
        return reader->GetError();
    if (configType.DataSize() > 0)
        configData = std::make_shared<VariableConfigData>(configType, reader);
    const uint32_t count = reader->ReadU32();
    // Each text needs at least four bytes, so 40 remaining bytes allow 10 texts at most. A larger
    // count sets the error, and the loop doesn't start.
    if (count > BytesLeft(reader) / sizeof(int32_t))
        reader->SetError(kCorruptErr);
    for (uint32_t i = 0; i < count && !reader->GetError(); i++) {
        const std::string text = ReadSavedText(reader);
        textList.emplace_back(text.data(), text.size());
    }
    return reader->GetError();
}

MgErr VariableLinkerInfo::UnFlatten(JQDataReader* reader)
{
    // Files of versions before 8604005 have complete types here, even if the rest of the file refers to types by index.
    JQDataOptions* const options = reader->GetDataOptions();
    const Temporarily suppressed(&options->suppressIndices, options->VersionShouldMutateFrom8604005());
    *this = {};
    // Read can throw std::bad_alloc while it creates the configuration; CodeOf turns this into an
    // error code.
    const MgErr err = CodeOf([&] { return Read(reader); });
    if (err) {
        *this = {};
        variableType = configType = GetVoidTD();
    }
    return err;
}
