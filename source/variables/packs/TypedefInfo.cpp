#include "variables/packs/TypedefInfo.h"
#include "core/DebugStream.h"
#include "linker/graph/LinkTable.h"
#include "types/core/descriptors/TDAttributes.h"
#include "units/graph/KQLinkObj.h"

namespace fq::variable {

Variable::TypedefInfo::TypedefInfo(const QualifiedName& itsName, const PathRef& itsPathOrNone) : name(itsName), path(itsPathOrNone)
{
    if (path.IsOfType(PathRef::kRelative))
        DBG_REPORT(kDWarn, "fq::variable::Variable::TypedefInfo expects absolute paths");
}

const Variable::TypedefInfo* TypedefInfoSet::find(const QualifiedName& name) const
{
    const auto found = m_infos.find(name);
    return found == m_infos.end() ? nullptr : &found->second;
}

static void SetTypedefPath(TDW& td, OrNull<ConstPath> path)
{
    const TDRTypedef attribute = td.GetTypedef();
    TDWTypedef changed(attribute.GetQualifiedName(), attribute.GetFlags());
    (void)changed.SetPath(path);  // can't fail, because the type has a typedef attribute
    td.SetTypedef(TDRTypedef(changed));
}

static PathRef PathOfLoadedTypedef(const QualifiedName& name, OrNull<JQContext*> context)
{
    if (!context) {
        DBG_REPORT(kDWarn, "VariableMoveTypedefInfoCore: No path on TDW and no context: " << name);
        return PathRef();
    }
    if (const LinkObj* const unit = LinkObjFindByName(name, context, kAnyKQLinkObjType))
        return PathRef(unit->Identity().GetPath());
    DBG_REPORT(kDWarn, "VariableMoveTypedefInfoCore:  No path on TDW and not found in context: "
                           << LinkIdentity::LinkIdentityOrEmptyPath(name, context, nullptr));
    return PathRef();
}

TDTraverseValue VariableMoveTypedefInfoCore(TDW& td, void* typedefInfoSet, bool&)
{
    auto* const set = static_cast<TypedefInfoSet*>(typedefInfoSet);
    if (!td.IsTypedef())
        return kTDTraverseOn;
    const TDRTypedef attribute = td.GetTypedef();
    const QualifiedName& name = attribute.GetQualifiedName();
    if (const ConstPath path = attribute.GetPath()) {
        set->insert({name, PathRef(path)});
        SetTypedefPath(td, nullptr);
    } else {
        set->insert({name, PathOfLoadedTypedef(name, set->context())});
    }
    return kTDTraverseOn;
}

TDTraverseValue CopyTypedefInfoToTDWCore(TDW& td, void* typedefInfoSet, bool&)
{
    if (!td.IsTypedef())
        return kTDTraverseOn;
    const TDRTypedef attribute = td.GetTypedef();
    if (const Variable::TypedefInfo* const info = static_cast<const TypedefInfoSet*>(typedefInfoSet)->find(attribute.GetQualifiedName()))
        SetTypedefPath(td, info->path.IsValid() ? &info->path : nullptr);
    else
        DBG_REPORT(kDWarn, "CopyTypedefInfoToTDWCore: typedef in TDW not found in info: " << attribute.GetQualifiedName());
    return kTDTraverseOn;
}

}  // namespace fq::variable
