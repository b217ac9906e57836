#include "objects/SimpleClassMgrs.h"

MgErr OMSimpleClassMgr::AddClass(const TDROMId& id, const std::string& name, const std::string& localName, const std::string& dataName)
{
    return AddMissingClass<OMClass>(id, name, localName.empty() ? name : localName, dataName);
}
