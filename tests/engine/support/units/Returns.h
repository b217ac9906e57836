/* The code of "returns" and its kin, which give themselves back to their callers. */
#pragma once

/* The class says how callers take turns. That of an instance alone doesn't tell that it came from a pool, to which it must return. */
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
