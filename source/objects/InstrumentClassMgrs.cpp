#include "objects/InstrumentClassMgrs.h"
#include "objects/OMIds.h"
#include "objects/OMRCProps.h"
#include "types/catalogue/BuiltInTDs.h"

OMRCClass::OMRCClass(OrNull<ConstPath> path) : m_path(path) {}
OMRCClass::~OMRCClass() = default;

void OMRCClass::SetProps(std::unique_ptr<OMRCPropsLibraryResolver> props) { m_props = std::move(props); }

MgErr OMEventRegClassMgr::Init()
{
    if (std::exchange(m_isInited, true))
        return kNoErr;
    if (const MgErr err = LoadName(kEventRegistrationsName))
        return err;
    return AddMissingClass<OMClass>(DAZuFromTDR(GetEventRegRefTD()), "EventRegister", "EventReg", "EventReg");
}

MgErr OMEventRegClassMgr::AddClass(const TDROMId& id, const std::string& name, const std::string& localNameOrNone, const std::string& dataNameOrNone)
{
    return AddMissingClass<OMRCClass>(id, name, localNameOrNone, dataNameOrNone);
}
