#include "objects/SimpleClassMgrs.h"

MgErr OMSimpleClassMgr::AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone)
{
    return AddMissingClass<OMClass>(id, name, localNameOrNone.empty() ? name : localNameOrNone, dataNameOrNone);
}
