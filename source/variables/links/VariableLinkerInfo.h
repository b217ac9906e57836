// The description of a shared variable in the file of a unit that uses it: the interface that
// serves the variable, its type and its configuration.
#pragma once
#include "hyx/Guid.h"
#include "types/core/descriptors/TDR.h"
#include <memory>
#include <vector>

class JQDataReader;
namespace fq::variable {
class IVariableRunTimeBase;
}

// A variable's configuration in the form that its run-time interface reads. It never changes, so
// several objects can share it.
class VariableConfigData {
public:
    VariableConfigData(const TDR& typeOrNone, JQDataReader* reader);  // throws std::bad_alloc; other errors are in the reader
    ~VariableConfigData();
    VariableConfigData(const VariableConfigData&) = delete;
    VariableConfigData& operator=(const VariableConfigData&) = delete;
    const void* Get() const { return m_data; }

private:
    const TDR m_type;
    void* const m_data;
};

struct VariableLinkerInfo {
    enum Change : uint32_t { kRunTimeChange = 0x1, kLinkChange = 0x2 };

    // Reads the description. After an error there is no interface and no configuration, and the
    // types are void.
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader);

    // Compares this description with source, and returns the Change bits of all differences. Copies
    // source if there is a link change, or if there is a run-time change and applyOnRunTimeChange
    // is set. A configuration without data always counts as changed. If it throws std::bad_alloc,
    // nothing has changed.
    uint32_t UpdateFrom(const VariableLinkerInfo& source, bool relative, bool applyOnRunTimeChange, bool samePackedLibrary);

    // Returns whether code that was compiled for one description can work with the data of the
    // other.
    bool HasSameData(const VariableLinkerInfo& other) const;
    // Returns whether the interface can read the configuration. Check this first, because
    // interfaces don't look at the configuration's type.
    bool IsReadableBy(const fq::variable::IVariableRunTimeBase& interface) const;
    const void* Config() const { return configData ? configData->Get() : nullptr; }

    fq::hyx::Guid itemGuid, persistentId;  // GUIDs of the variable in its library
    fq::hyx::Guid runTimeInterfaceId;
    TDR variableType, configType;
    std::shared_ptr<const VariableConfigData> configData;  // null if there is none
    std::vector<fq::hyx::String> textList;
    uint32_t extraWord = 0;

private:
    MgErr Read(JQDataReader* reader);
    bool HasSameConfigData(const VariableLinkerInfo& other) const;
};
