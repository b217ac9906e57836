// The files of the typedefs in a variable's type. They are stored separately, because types are
// compared and saved without these paths.
#pragma once
#include "files/paths/PathRef.h"
#include "platform/OutsideApi.h"
#include "types/core/descriptors/QualifiedName.h"
#include "types/core/descriptors/TDR.h"
#include "variables/packs/Variable.h"
#include <map>

namespace fq::variable {

struct Variable::TypedefInfo {
    TypedefInfo(const QualifiedName& itsName, const PathRef& itsPathOrNone);  // reports a relative path

    QualifiedName name;
    PathRef path;  // "not a path" if it is unknown
};

class TypedefInfoSet {
public:
    explicit TypedefInfoSet(OrNull<JQContext*> context) : m_context(context) {}  // typedefs without a path are searched for in the context

    void insert(const Variable::TypedefInfo& info) { m_infos.emplace(info.name, info); }  // if the name exists already, nothing changes
    const Variable::TypedefInfo* find(const QualifiedName& name) const;                   // null if there is none
    JQContext* context() const { return m_context; }

private:
    struct Less {
        bool operator()(const QualifiedName& a, const QualifiedName& b) const { return a.Compare(b) < 0; }
    };

    JQContext* const m_context;
    std::map<QualifiedName, Variable::TypedefInfo, Less> m_infos;
};

// Callbacks for TDW::Traverse, whose argument is a TypedefInfoSet. VariableMoveTypedefInfoCore
// moves the paths from a type to the set, and CopyTypedefInfoToTDWCore puts them back.
CPP_API TDTraverseValue VariableMoveTypedefInfoCore(TDW& td, void* typedefInfoSet, bool& replaced);
CPP_API TDTraverseValue CopyTypedefInfoToTDWCore(TDW& td, void* typedefInfoSet, bool& replaced);

}  // namespace fq::variable
