/* Doesn't check whether it was stopped, until a test sets the clump's code word. */
#pragma once

ResumePoint Turn(struct QElement* element)
{
    Set_count(++turns);
    return ((volatile struct QElement*)gElement)->codeWord && IsStopped() ? RunIsDone() : Turn;
}
