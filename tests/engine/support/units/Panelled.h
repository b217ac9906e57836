#pragma once

ResumePoint Main(struct QElement* element)
{
    Set_seen(Local_level());
    Set_both(1000 * Local_level() + Get_level());
    return RunIsDone();
}
