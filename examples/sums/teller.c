/*
 * Prints one numbered line per call; lines isn't reset here.
 */
#include "teller.h"

ResumePoint Tell(struct QElement* element)
{
    Print("%d. With %d the %s numbers make %d", ++lines, Get_number(), Get_number() % 2 ? "odd" : "even", Get_total());
    return RunIsDone();
}
