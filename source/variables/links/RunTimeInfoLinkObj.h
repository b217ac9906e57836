// A shared variable in the link graph. All units that use the variable share one object, even if
// their files describe it differently. The first unit decides. Units that were compiled for other
// data can't run while the object exists, but their nodes are created when they are loaded, with an
// instance of their own. When the object is later changed to their data, it takes over that
// instance.
#pragma once
#include "links/items/ItemLinkRef.h"
#include "units/graph/TypedefLinks.h"
#include "variables/links/VariableInstance.h"

using TypedefSaveInfos = std::vector<std::shared_ptr<const NonKQNonHeapToTypedefSaveInfo>>;

class VariableRunTimeInfoLinkObj final : public LinkKind<ContainerItemLinkObj, MakeQuadChar("VRTI")> {
public:
    // Returns the object with that identity, or creates it. Errors are reported; the result may be
    // an object even then.
    static VariableRunTimeInfoLinkObj* Load(MgErr* err, const LinkIdentity& identity, bool relative, const VariableLinkerInfo& info,
                                            const TypedefSaveInfos& typedefs, OrNull<LoadState*> load);

    const VariableLinkerInfo& GetInfo() const { return m_info; }
    const fq::variable::SmartPtr<fq::variable::VariableInstance>& GetInstance() const { return m_instance; }
    // Returns the instance for code that was compiled for such data. Throws std::bad_alloc, or an
    // exception of the interface.
    fq::variable::SmartPtr<fq::variable::VariableInstance> InstanceFor(const VariableLinkerInfo& info);
    bool IsRelative() const { return m_relative; }  // the variable belongs to a unit, and its name begins with the unit's
    // Changes the variable to the data of another unit, which couldn't run until now. After an
    // error nothing has changed.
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
        void UpdateTDR(const TDR& type) override;  // does nothing if the variable is in use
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
    std::vector<OtherInstance> m_others;  // instances for other data, with which no unit has run yet
    TypedefHelper m_typedefs{this};
};
