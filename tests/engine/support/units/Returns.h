/* The code of "returns" and its kin, which give themselves back to their callers. */
#pragma once

/* The class says how callers take turns. */
static ResumePoint GiveBack(struct QElement* element)
{
    struct QElement* const caller = gDataSpace->entry.caller;
    Set_next(Get_number() + 1);
    Set_both(__atomic_sub_fetch(&inside, 1, __ATOMIC_ACQ_REL));
    GiveOutputs(CallOfUnit());
    return ReleaseDSStaticProc(gDataSpace, caller, gDataSpace->subKQCallClass) ? 0 : caller->resumePoint;
}

ResumePoint Main(struct QElement* element)
{
    __atomic_add_fetch(&inside, 1, __ATOMIC_ACQ_REL);
    return GiveBack;
}
