/* What all units that add two numbers do, however they are called. */

ResumePoint Add(struct QElement* element)
{
    Set_total(Get_left() + Get_right());
    return RunIsDone();
}
