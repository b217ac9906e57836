/*
 * Creates a user event, registers the callback for it and posts count numbers, then gives out the
 * event and any error.
 */
#include "Events.h"  /* before the names of this unit's data */
#include "calls.h"

ResumePoint Main(struct QElement* element)
{
    one = UserEventCreate(gDataSpace->typeMap, TypeOf_number);
    regs = 0;
    /* Registered before the first post, so that the callback misses none. */
    int error = WantEvent(&regs, &one, TypeOf_one, Get_callback());
    /* A first of 5 and a count of 3 post 5, 6 and 7; an error ends the posting early. */
    for (number = Get_first(); !error && number - Get_first() < Get_count(); number++)
        error = UserEventPost(0, one, gDataSpace->typeMap, TypeOf_number, &number, 0);
    Set_event(one);
    Set_error(error);
    return RunIsDone();
}
