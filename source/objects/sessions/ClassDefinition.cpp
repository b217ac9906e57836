#include "objects/sessions/ClassDefinition.h"
#include "core/JQExcept.h"
#include "objects/sessions/GMSession.h"
#include "objects/sessions/GenClass.h"

const GMRCClassDefinition* ClassDefFindDescendant(OrNull<const GMRCClassDefinition*> definition, const std::string& name)
{
    if (!definition || definition->Text(definition->className) == name)
        return definition;
    for (const GMRCClassDefinition* child = definition->At(definition->firstChild); child; child = child->At(child->nextSibling))
        if (const GMRCClassDefinition* const found = ClassDefFindDescendant(child, name))
            return found;
    return nullptr;
}

static GMClassInfo InfoOf(const GMRCClassDefinition& definition)
{
    GMClassInfo info{TDRUserDefinedDAZu(definition.kind, definition.Text(definition.kindName), definition.Text(definition.className)),
                     definition.Text(definition.library), {}, definition.cleanupMode, definition.callingConvention, false, {},
                     definition.Text(definition.registerEvent)};
    info.procs[kProcOpen] = definition.Text(definition.open);
    info.procs[kProcClose] = definition.Text(definition.close);
    info.procs[kProcCloseProxy] = definition.Text(definition.closeProxy);
    info.procs[kProcEventFree] = definition.Text(definition.unregisterEvent);
    info.procs[kProcOpenWithContext] = definition.Text(definition.openWithContext);
    return info;
}

MgErr GMRegisterRCGenSessionInfoViaClassDef(const GMRCClassDefinition* definition)
{
    return definition ? CodeOf([&] { return GMRegisterClass(InfoOf(*definition)); }) : kArgErr;
}

static void RegisterMember(const GMRCClassDefinition& definition, OrNull<const GMRCClassDefinition*> parent)
{
    uint8_t& isRegistered = definition.Marks()[0];
    if (isRegistered)
        return;
    GMClassInfo info = InfoOf(definition);
    info.procs[kProcOpenWithContextProxy] = definition.Text(definition.openProxy);
    info.procs[kProcLeafClassForTag] = definition.Text(definition.leafClass);
    info.isStrict = true;
    if (parent)
        info.parent = TDRUserDefinedDAZu(definition.kind, definition.Text(definition.kindName), parent->Text(parent->className));
    OrThrow(GMRegisterClass(info));
    isRegistered = true;
}

static void RegisterWithAncestors(const GMRCClassDefinition& definition)
{
    const GMRCClassDefinition* const parent = definition.At(definition.parent);
    if (parent)
        RegisterWithAncestors(*parent);
    RegisterMember(definition, parent);
}

static void RegisterDescendants(const GMRCClassDefinition& definition)
{
    uint8_t& areRegistered = definition.Marks()[1];
    if (areRegistered)
        return;
    for (const GMRCClassDefinition* child = definition.At(definition.firstChild); child; child = child->At(child->nextSibling)) {
        RegisterMember(*child, &definition);
        RegisterDescendants(*child);
    }
    areRegistered = true;
}

MgErr GMRegisterRCGenSessionInfoWithParent(GMRCClassDefinition* definition)
{
    return definition ? CodeOf([&] {
        RegisterWithAncestors(*definition);
        RegisterDescendants(*definition);
    }) : kArgErr;
}
