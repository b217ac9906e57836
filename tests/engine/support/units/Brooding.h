/* Prepares its run until a test sets its own word, and looks whether it was stopped only if that word says so. */
#pragma once

ResumePoint Prepare(struct QElement* element)
{
    enum { kMayEnd = 1, kEndsIfStopped = 2 };
    const unsigned word = ((volatile struct QElement*)gElement)->codeWord;
    if (word == kEndsIfStopped && IsStopped())
        return RunIsDone();
    if (word != kMayEnd)
        return Prepare;
    prepared++;
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    Set_result(41 + prepared);
    return RunIsDone();
}
