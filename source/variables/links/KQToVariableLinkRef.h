// The reference from a unit to a shared variable that it uses. It makes the linker load the
// variable, and stores for which data the unit was compiled. If the variable has other data, the
// unit can't run.
#pragma once
#include "variables/links/RunTimeInfoLinkObj.h"

class KQToVariableLinkRefBase : public LinkKind<KQToContainerItemLinkRef, kVariableRef> {
public:
    // Marks a variable whose name is relative to the unit's.
    static const fq::hyx::Guid kKQRelativePersistIDGuid;

    const VariableLinkerInfo& GetInfo() const { return m_info; }

    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    bool PatchStatusBad() const override { return !m_fits; }  // the only error that a reference to a variable can cause
    MgErr RefeeChanged() override;
    MgErr RemoveRecurse() override;
    MgErr RemoveNoRecurse() override;

protected:
    KQToVariableLinkRefBase(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageNameOrNone, bool relative, const VariableLinkerInfo& info,
                            const TypedefSaveInfos& typedefs)
        : LinkKind(refee, refer, linkageNameOrNone, fq::hyx::Guid()), m_relative(relative), m_info(info), m_typedefs(typedefs)
    {
    }
    MgErr PatchCore(OrNull<LinkObj*> newRefee) override;
    MgErr LoadRefeeInternal(LoadState* load) override;

private:
    void TakeOver(const VariableLinkerInfo& now);
    void GiveNodesTheirData() const;
    static void ServeThoseWhoAreLeft(LinkObj* variable);

    const bool m_relative;
    VariableLinkerInfo m_info;
    TypedefSaveInfos m_typedefs;  // kept until a variable with matching data is loaded
    bool m_fits = true;
};

template <QuadChar kind, bool relative> class KQToVariableLinkRef final : public LinkKind<KQToVariableLinkRefBase, kind> {
public:
    KQToVariableLinkRef(const LinkIdentity& refee, LinkObj* refer, const std::string& linkageNameOrNone, const VariableLinkerInfo& info,
                        const TypedefSaveInfos& typedefs)
        : LinkKind<KQToVariableLinkRefBase, kind>(refee, refer, linkageNameOrNone, relative, info, typedefs)
    {
    }
};
using KQToAbsoluteVariableLinkRef = KQToVariableLinkRef<MakeQuadChar("KQVr"), false>;
using KQToRelativeVariableLinkRef = KQToVariableLinkRef<MakeQuadChar("KQVl"), true>;
