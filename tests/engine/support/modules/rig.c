/* A library that turns a rig. The rig has to be taken before, and is given back afterwards. Calls may wait until the program is stopped. */
#include <sched.h>
#include <unistd.h>

struct Rig {
    volatile int taken, given, halted, isWaiting;
    void (*whenTaken)(void);
};

static struct Rig own, *seen = &own;

void rig_take(void** instance)
{
    *instance = &own;
    seen->taken++;
    if (seen->whenTaken)
        seen->whenTaken();
}
void rig_give(void** instance) { seen->given += *instance == &own; }
void rig_halt(void** instance) { seen->halted++; }

int rig_show(struct Rig* watcher)
{
    if (!watcher)
        return 0;
    *watcher = *seen;
    seen = watcher;
    return 1;
}
int rig_turn(int degrees, double factor) { return seen->taken > seen->given ? (int)(degrees * factor) : -1; }
/* Answers two callers at a time. */
int rig_ask(int number)
{
    static int asked;
    const int expected = (__atomic_fetch_add(&asked, 1, __ATOMIC_SEQ_CST) | 1) + 1;
    while (__atomic_load_n(&asked, __ATOMIC_SEQ_CST) < expected)
        sched_yield();
    return number;
}
/* Tells the caller by the first stage that it has the text, and reads its first letter in the second. */
struct Text { int length; char letters[]; };
int rig_hear(struct Text** text, int* stage)
{
    __atomic_store_n(stage, 1, __ATOMIC_SEQ_CST);
    while (__atomic_load_n(stage, __ATOMIC_SEQ_CST) < 2)
        usleep(1000);
    return (*text)->letters[0];
}
int rig_wait(void)
{
    seen->isWaiting = 1;
    while (!seen->halted)
        usleep(1000);
    return seen->halted;
}
