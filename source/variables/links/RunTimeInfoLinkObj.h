// A shared variable in the link graph: one object for all units that use it, whatever they say of it. The first one decides;
// those that were compiled for other data can't run as long as it is there. Their nodes are made all the same, once, when they are
// loaded: from an instance of their own, which becomes the variable's when its turn has come.
#pragma once
#include "links/items/ItemLinkRef.h"
#include "units/graph/TypedefLinks.h"
#include "variables/links/VariableInstance.h"

using TypedefSaveInfos = std::vector<std::shared_ptr<const NonKQNonHeapToTypedefSaveInfo>>;

class VariableRunTimeInfoLinkObj final : public LinkKind<ContainerItemLinkObj, MakeQuadChar("VRTI")> {
public:
    // The one of that identity, or a new one. An error is reported; there may be an object all the same.
    static VariableRunTimeInfoLinkObj* Load(MgErr* err, const LinkIdentity& identity, bool relative, const VariableLinkerInfo& info,
                                            const TypedefSaveInfos& typedefs, OrNull<LoadState*> load);

    const VariableLinkerInfo& GetInfo() const { return m_info; }
    const fq::variable::SmartPtr<fq::variable::VariableInstance>& GetInstance() const { return m_instance; }
    // What serves code that was compiled for such data. std::bad_alloc, or an exception of the interface.
    fq::variable::SmartPtr<fq::variable::VariableInstance> InstanceFor(const VariableLinkerInfo& info);
    bool IsRelative() const { return m_relative; }  // it belongs to a unit, whose name begins its own
    // The variable as another unit has it, which couldn't run until now. An error changes nothing.
    [[nodiscard]] MgErr MakeAnew(const VariableLinkerInfo& info, const TypedefSaveInfos& typedefs);

    LinkObj::ContainingLibraryResult CheckContainingLibrary(LinkObj::ContainingLibraryType type, OrNull<JQLibrary**> library,
                                                            OrNull<const LinkIdentity**> identity) override;
    AbstractNonKQNonHeapTypedefReferHelper* GetNonKQNonHeapTypedefReferHelper() override { return &m_typedefs; }
    MgErr CompleteCreationTail(OrNull<LoadState*> load) override;
    int32_t SetSelfErrorsCORE(OrNull<LinkObjSet*> ownErrorObjs, OrNull<bool*> secondary) const override;
    MgErr TellRefersThatSubObjStateChanged(LinkObj* subObj, LinkObjBadEnum state) override;

private:
    class TypedefHelper final : public AbstractNonKQNonHeapTypedefReferHelper {
    public:
        explicit TypedefHelper(VariableRunTimeInfoLinkObj* owner) : m_owner(owner) {}
        LinkObj* GetLinkObj() const override { return m_owner; }
        TDR GetTDR() const override { return m_owner->m_info.variableType; }
        void UpdateTDR(const TDR& type) override;  // the type of a variable in use stays as it is
        void CreateTypedefLinkRef(const LinkIdentity& typedefKQ, const TDR& type) override;
        void UpdateFromTypedefLinkRefsCore() override {}

    private:
        VariableRunTimeInfoLinkObj* const m_owner;
    };

    VariableRunTimeInfoLinkObj(const LinkIdentity& identity, bool relative, const VariableLinkerInfo& info,
                               const fq::variable::SmartPtr<fq::variable::VariableInstance>& instance)
        : LinkKind(identity), m_relative(relative), m_info(info), m_instance(instance)
    {
    }
    void LinkToTypedef(const NonKQNonHeapToTypedefSaveInfo& saved, OrNull<LoadState*> load);

    struct OtherInstance {
        VariableLinkerInfo info;
        fq::variable::SmartPtr<fq::variable::VariableInstance> instance;
    };

    const bool m_relative;
    VariableLinkerInfo m_info;
    fq::variable::SmartPtr<fq::variable::VariableInstance> m_instance;
    std::vector<OtherInstance> m_others;  // nobody has run with them yet
    TypedefHelper m_typedefs{this};
};
