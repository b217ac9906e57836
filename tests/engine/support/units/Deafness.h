/* Doesn't look whether it was stopped, until a test sets its own word. */
#pragma once

ResumePoint Turn(struct QElement* element)
{
    Set_count(++turns);
    return ((volatile struct QElement*)gElement)->codeWord && IsStopped() ? RunIsDone() : Turn;
}
