#include "variables/objects/VariableClasses.h"
#include "hyx/StringBase.h"
#include "objects/ObjManagers.h"
#include "variables/addresses/URL.h"
#include "variables/objects/IObject.h"
#include <algorithm>

namespace fq::variable::dynamic {

namespace {

struct ClassRow {
    const char* name;
    const char* parent;      // null if the class has none
    const char16_t* scheme;  // null if any scheme fits
};

constexpr ClassRow kClasses[] = {
    {fileVariableClassName, variableClassName, FileURL::scheme},
    {fileVariableEngineClassName, variableEngineClassName, FileURL::scheme},
    {ioVariableClassName, variableClassName, IO_URL::scheme},
    {ioVariableContainerClassName, variableContainerClassName, IO_URL::scheme},
    {ioVariableEngineClassName, variableEngineClassName, IO_URL::scheme},
    {wsqVariableClassName, variableClassName, WSQ_URL::scheme},
    {wsqVariableContainerClassName, variableContainerClassName, WSQ_URL::scheme},
    {wsqVariableEngineClassName, variableEngineClassName, WSQ_URL::scheme},
    {networkVariableClassName, variableClassName, NetworkURL::scheme},
    {networkVariableEngineClassName, variableEngineClassName, NetworkURL::scheme},
    {singleProcessVariableClassName, variableClassName, GlobalURL::scheme},
    {singleProcessVariableEngineClassName, variableEngineClassName, GlobalURL::scheme},
    {variableClassName, variableObjectClassName, nullptr},
    {variableContainerClassName, variableObjectClassName, nullptr},
    {variableEngineClassName, variableObjectClassName, nullptr},
    {variableObjectClassName, nullptr, nullptr},
    {networkStreamClassName, nullptr, nullptr},
};

}  // namespace

static const ClassRow* FindClass(const std::string& name)
{
    const auto* const found = std::ranges::find_if(kClasses, [&](const ClassRow& row) { return name == row.name; });
    return found == std::end(kClasses) ? nullptr : found;
}

TDRUserDefinedDAZu ClassId(const std::string& className) { return TDRUserDefinedDAZu(kRefUserDefinedTag, variableGenericTypeName, className.c_str()); }

// Asks the object manager only about classes that aren't in the table. It knows a class only after a program has registered it, and takes
// two unknown classes for the same one.
bool ClassNameIsKindOf(const std::string& className, const std::string& ancestor)
{
    if (className == ancestor)
        return true;
    const ClassRow* row = FindClass(className);
    if (!row)
        return ObjManagers::IsParent(ClassId(ancestor), ClassId(className));
    while (row && row->parent && ancestor != row->parent)
        row = FindClass(row->parent);
    return row && row->parent;
}

bool AsksForKindOf(const std::string& className, const std::string& ancestor) { return !className.empty() && ClassNameIsKindOf(className, ancestor); }

const char16_t* SchemeForClassName(const std::string& className)
{
    const auto* const found = std::ranges::find_if(kClasses, [&](const ClassRow& row) { return row.scheme && ClassNameIsKindOf(className, row.name); });
    return found == std::end(kClasses) ? nullptr : found->scheme;
}

std::string SchemeForClassId(const TDROMId& id)
{
    const TDRUserDefinedDAZu userDefined(id);
    const char* const name = userDefined.GetIOClassName();
    const ClassRow* const row = name ? FindClass(name) : nullptr;
    return row && row->scheme ? hyx::String(row->scheme).c_str() : "";
}

}  // namespace fq::variable::dynamic
