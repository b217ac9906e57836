// Where the typedefs in a variable's type live, kept beside the type: types are compared and stored without their files.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/TDR.h"
#include "variables/packs/Variable.h"
#include <map>

namespace fq::variable {

struct Variable::TypedefInfo {
    TypedefInfo(const QualifiedName& itsName, const PathRef& itsPathOrNone);  // a relative path is reported

    QualifiedName name;
    PathRef path;  // not a path: nobody knows
};

class TypedefInfoSet {
public:
    explicit TypedefInfoSet(OrNull<JQContext*> context) : m_context(context) {}  // where typedefs without a path are looked for

    void insert(const Variable::TypedefInfo& info) { m_infos.emplace(info.name, info); }  // the first of a name stays
    const Variable::TypedefInfo* find(const QualifiedName& name) const;                   // null: there is none
    JQContext* context() const { return m_context; }

private:
    struct Less {
        bool operator()(const QualifiedName& a, const QualifiedName& b) const { return a.Compare(b) < 0; }
    };

    JQContext* const m_context;
    std::map<QualifiedName, Variable::TypedefInfo, Less> m_infos;
};

// For TDW::Traverse, with a TypedefInfoSet: the first takes the paths out of a type, the second puts them back.
OUTSIDE_API TDTraverseValue VariableMoveTypedefInfoCore(TDW& td, void* typedefInfoSet, bool& replaced);
OUTSIDE_API TDTraverseValue CopyTypedefInfoToTDWCore(TDW& td, void* typedefInfoSet, bool& replaced);

}  // namespace fq::variable
