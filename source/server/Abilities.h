// An ability is a fixed set of parameters that a unit must offer to serve a scriptable node. An
// object of GAbility checks whether a unit's connector pane has these parameters, and makes the
// list of parameters for a call.
//
// Only one thread at a time may use an ability. A copy is independent.
#pragma once
#include "platform/OutsideApi.h"
#include "server/KQCallParams.h"
#include "types/kinds/containers/TDFunction.h"
#include <memory>
#include <span>
#include <string_view>

enum GAbilityKind : int32_t {
    kXMutationMapAbility = 1,
    kXMutateObjectAbility = 2,
    kXSFPMapAbility = 3,
    kXSFPReplaceObjectAbility = 4,
    kXSFPChangeStateAbility = 5,
    kStateAbility = 6,
};

struct GAbilityParamInfo {
    enum Kind : int32_t { kPlain = 0, kState = 1, kData = 2, kErrorOut = 5 };

    const char* name;
    bool isOutput;
    const TDR& (*type)() = nullptr;  // null accepts any type
    Kind kind = kPlain;
};

struct GAbilityInfo {
    GAbilityKind kind;
    const char* name;
    std::span<const GAbilityParamInfo> params;
    int32_t flags = 0;
    const char* templateName = nullptr;         // the template for new units with this ability; null if there is none
    int16_t pattern = -1, orientation = -1;  // of the connector pane; -1 for any
};

// The reason why a unit doesn't have an ability.
struct GAbilityFault {
    enum Code : int32_t {
        kMissing = 62004,
        kOtherType = 62005,
        kOtherDirection = 62006,
        kNotWanted = 62007,  // the unit has an error output that the ability doesn't use
        kOtherPane = 62008,
    };
    Code code;
    std::string_view parameter;  // empty if the fault doesn't concern a single parameter
    bool operator==(const GAbilityFault& other) const = default;
};

class GAbility {
public:
    explicit GAbility(const GAbilityInfo& info);  // info must outlive the ability

    GAbilityKind GetKind() const { return m_info->kind; }
    const char* GetName() const { return m_info->name; }
    const char* GetTemplateKQName() const { return m_info->templateName; }
    int32_t GetFlags() const { return m_info->flags; }

    // If false, error outputs are neither required nor passed.
    void SetSupportsFatalErrorOut(bool supports) { m_fatalErrorOut = supports; }
    bool GetSupportsFatalErrorOut() const { return m_fatalErrorOut; }
    // These set the type of all parameters that represent the node's state, or its data.
    void SetStateType(const TDR& type) { SetTypes(GAbilityParamInfo::kState, type); }
    void SetDataType(const TDR& type) { SetTypes(GAbilityParamInfo::kData, type); }

    // Checks whether the connector pane has all parameters, and stores their terminals for calls.
    bool ValidateParamsAndGetErrors(const TDRFunction& paneOrNone, OrNull<std::vector<GAbilityFault>*> faults);
    // Makes the parameters for a call. data has one address for each parameter; those with a null
    // address are left out. Returns kArgErr, and reports it, if the number of addresses is wrong.
    [[nodiscard]] MgErr ConstructCallParams(std::span<const OrNull<void*>> data, KQCallParams* params) const;

private:
    struct Param {
        const GAbilityParamInfo* info;
        TDR type;
        int32_t terminal = -1;
    };

    void SetTypes(GAbilityParamInfo::Kind kind, const TDR& type);
    bool IsLeftOut(const Param& param) const { return param.info->kind == GAbilityParamInfo::kErrorOut && !m_fatalErrorOut; }
    bool FitsPane(const TDRFunction& pane) const;
    std::vector<GAbilityFault::Code> Check(const Param& param, const TDRFunction& pane) const;

    const GAbilityInfo* m_info;
    std::vector<Param> m_params;
    bool m_fatalErrorOut = false;
};

CPP_API std::unique_ptr<GAbility> CreateGAbility(GAbilityKind kind);  // returns null if there is no such kind
