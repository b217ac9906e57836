/* The code of returns.unit and its variants. They release themselves for their callers, as called units with compiled code do. */
#pragma once

/* The class says how callers take turns. The class of an instance doesn't tell that the instance came from a pool, to which it must return. */
static ResumePoint GiveBack(struct QElement* element)
{
    struct QElement* const caller = gDataSpace->entry.caller;
    Set_next(Get_number() + 1);
    Set_both(__atomic_sub_fetch(&inside, 1, __ATOMIC_ACQ_REL));
    GiveOutputs(CallOfUnit());
    const int callClass = gDataSpace->clonePool ? kCallPooled : gDataSpace->subKQCallClass;
    return ReleaseDSStaticProc(gDataSpace, caller, callClass) ? 0 : caller->resumePoint;
}

ResumePoint Main(struct QElement* element)
{
    __atomic_add_fetch(&inside, 1, __ATOMIC_ACQ_REL);
    return GiveBack;
}
