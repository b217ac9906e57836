/* Methods of a family of classes. Each counts in the data of its own level, and returns the object and what it has counted. */
#pragma once

static int* OwnNumber(struct ClassValue* value)
{
    int place = 0;
    GetOfstOfOneLvlDataOfstForOMUDClass(&place);
    return (int*)(value->data + *(int*)(own->cls + place));
}
static void TakeObject(struct ClassValue* given)
{
    UDClassInstCopy(&given, &copy);
    UDClassInstSeparateFromDefaultDefault(&copy);
}
static ResumePoint GiveBack(int result)
{
    if (IsStopped())
        return RunIsDone();
    *OwnNumber(copy) += number;
    Set_result(result + *OwnNumber(copy));
    Set_same(copy);
    copy = 0;
    return RunIsDone();
}
