/*
 * Runs two clumps in step: each counts its own rounds, adds itself to the shared arrived and spins
 * until the other has come too, then starts Alert and waits for it.
 */
#include "alerts.h"

ResumePoint Alert(struct QElement* element) { return 0; }

/* Starts it when both clumps have come here. */
static ResumePoint StartTogether(int* round, ResumePoint (*next)(struct QElement*))
{
    if (*round == Get_rounds())
        return ClumpIsDone(&running);
    ++*round;
    __atomic_add_fetch(&arrived, 1, __ATOMIC_SEQ_CST);
    /* arrived keeps growing over the rounds, so round 1 waits for 2 arrivals and round 2 for 4. */
    while (__atomic_load_n(&arrived, __ATOMIC_SEQ_CST) < 2 * *round) {
    }
    Start_Alert();
    return WaitFor(0, 1, next);
}
static ResumePoint Mine(struct QElement* element) { return StartTogether(&mine, Mine); }
static ResumePoint Theirs(struct QElement* element) { return StartTogether(&theirs, Theirs); }

ResumePoint Other(struct QElement* element) { return Theirs(element); }
ResumePoint Main(struct QElement* element)
{
    arrived = mine = theirs = 0;
    running = 2;
    Start_Other();
    return Mine(element);
}
