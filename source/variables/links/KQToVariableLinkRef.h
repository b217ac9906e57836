// From a unit to a shared variable that it uses. It makes the linker load the variable, and keeps what the unit was compiled
// for: a unit whose code would take the variable's data for others can't run.
#pragma once
#include "variables/links/RunTimeInfoLinkObj.h"

class KQToVariableLinkRefBase : public LinkKind<KQToContainerItemLinkRef, MakeQuadChar("KQVB")> {
public:
    // Marks a variable that the unit names relative to itself.
    static const fq::hyx::Guid kKQRelativePersistIDGuid;

    const VariableLinkerInfo& GetInfo() const { return m_info; }

    int32_t LinkObjMatch(LinkObj* object, OrNull<LoadState*> load) const override;
    bool PatchStatusBad() const override { return !m_fits; }  // nothing else is wrong with a unit that names a variable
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
    TypedefSaveInfos m_typedefs;  // until a variable is there that fits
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
