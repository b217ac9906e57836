#include "unitfile/Queues.h"
#include "pledges.h"

static ResumePoint Wait(struct QElement* element)
{
    const int hasAll = Get_queue() == made && Get_notifier() == told && Get_event() == rung && Get_value() == held;
    if (!hasAll && !IsStopped())
        return Wait;
    DeleteDataValueReference(gDataSpace, &held, &real, TypeOf_real);
    return RunIsDone();
}

ResumePoint Main(struct QElement* element)
{
    unsigned char isNew;
    unsigned notifier = 0, value = 0;
    NotifierObtain(gElement, 0, gDataSpace->typeMap, TypeOf_text, 1, &isNew, &notifier, 0);
    real = 2.5;
    NewDataValueReference(gDataSpace, &value, &real, TypeOf_real);
    made = NewQueue(TypeOf_number, -1);
    told = notifier;
    rung = UserEventCreate(gDataSpace->typeMap, TypeOf_number);
    held = value;
    Set_itsQueue(made);
    Set_itsNotifier(told);
    Set_itsEvent(rung);
    Set_itsValue(held);
    Set_ready(1);
    return Wait;
}
