// An ability is a fixed set of parameters that a unit has to offer to serve a scriptable node. It tells whether a unit's
// connector pane fits, and makes the list of parameters for a call.
//
// One thread at a time uses an ability. A copy is an ability of its own.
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
    const TDR& (*type)() = nullptr;  // null: any
    Kind kind = kPlain;
};

struct GAbilityInfo {
    GAbilityKind kind;
    const char* name;
    std::span<const GAbilityParamInfo> params;
    int32_t flags = 0;
    const char* templateName = nullptr;         // of the unit that a new one begins as; null: none
    int16_t pattern = -1, orientation = -1;  // of the connector pane; -1: any
};

// Why a unit doesn't fit.
struct GAbilityFault {
    enum Code : int32_t {
        kMissing = 62004,
        kOtherType = 62005,
        kOtherDirection = 62006,
        kNotWanted = 62007,  // an error output that the ability does without
        kOtherPane = 62008,
    };
    Code code;
    std::string_view parameter;  // empty: it is not about one
    bool operator==(const GAbilityFault& other) const = default;
};

class GAbility {
public:
    explicit GAbility(const GAbilityInfo& info);  // which outlives it

    GAbilityKind GetKind() const { return m_info->kind; }
    const char* GetName() const { return m_info->name; }
    const char* GetTemplateKQName() const { return m_info->templateName; }
    int32_t GetFlags() const { return m_info->flags; }

    // Without it, error outputs are neither wanted nor passed.
    void SetSupportsFatalErrorOut(bool supports) { m_fatalErrorOut = supports; }
    bool GetSupportsFatalErrorOut() const { return m_fatalErrorOut; }
    // Of all parameters that stand for the node's state, or for its data.
    void SetStateType(const TDR& type) { SetTypes(GAbilityParamInfo::kState, type); }
    void SetDataType(const TDR& type) { SetTypes(GAbilityParamInfo::kData, type); }

    // Whether the ability has its terminals. Remembers where they are, for calls. faults may be null.
    bool ValidateParamsAndGetErrors(const TDRFunction& paneOrNone, OrNull<std::vector<GAbilityFault>*> faults);
    // One address for each parameter; those without one are left out. kArgErr, reported: another number of them.
    [[nodiscard]] MgErr ConstructCallParams(std::span<const OrNull<void*>> data, KQCallParams* params) const;  // data: one address for each parameter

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

OUTSIDE_API std::unique_ptr<GAbility> CreateGAbility(GAbilityKind kind);  // null: no such kind
