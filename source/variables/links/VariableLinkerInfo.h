// What a unit's file says about a shared variable that the unit uses: who serves it, its type and its configuration.
#pragma once
#include "hyx/Guid.h"
#include "types/core/descriptors/TDR.h"
#include <memory>
#include <vector>

class JQDataReader;
namespace fq::variable {
class IVariableRunTimeBase;
}

// A variable's configuration as its run-time interface reads it. Nobody changes it, so many may have one.
class VariableConfigData {
public:
    VariableConfigData(const TDR& typeOrNone, JQDataReader* reader);  // std::bad_alloc; other errors are the reader's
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

    // An error leaves no interface, no configuration, and void types.
    [[nodiscard]] MgErr UnFlatten(JQDataReader* reader);

    // What the source has, if there is a link change, or a run-time change that is to be applied. The Change bits of all that
    // differs, in either case. A configuration without data always counts as changed. std::bad_alloc changes nothing.
    uint32_t UpdateFrom(const VariableLinkerInfo& source, bool relative, bool applyOnRunTimeChange, bool samePackedLibrary);

    // Whether code that was compiled for the one may work with the data of the other.
    bool HasSameData(const VariableLinkerInfo& other) const;
    // The interface reads the configuration without looking at its type.
    bool IsReadableBy(const fq::variable::IVariableRunTimeBase& interface) const;
    const void* Config() const { return configData ? configData->Get() : nullptr; }

    fq::hyx::Guid itemGuid, persistentId;  // of the variable in its library
    fq::hyx::Guid runTimeInterfaceId;
    TDR variableType, configType;
    std::shared_ptr<const VariableConfigData> configData;  // null: none
    std::vector<fq::hyx::String> textList;
    uint32_t extraWord = 0;

private:
    MgErr Read(JQDataReader* reader);
    bool HasSameConfigData(const VariableLinkerInfo& other) const;
};
