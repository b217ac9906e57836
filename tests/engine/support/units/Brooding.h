/* Prepares its run until a test sets the clump's code word, which also says whether a stop ends the preparation. */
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
