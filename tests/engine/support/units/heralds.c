#include "heralds.h"

/* Each of the called units must have received the last number. */
static ResumePoint End(int last, int wrong)
{
    if (!IsStopped() && (wrong || last != Get_count() + 1))
        Set_wrong(last ? last : -1);
    return ClumpIsDone(&running);
}
static ResumePoint FirstEnded(struct QElement* element) { return End(First_last, First_wrong); }
static ResumePoint SecondEnded(struct QElement* element) { return End(Second_last, Second_wrong); }
static ResumePoint ThirdEnded(struct QElement* element) { return End(Third_last, Third_wrong); }
ResumePoint One(struct QElement* element) { return Call_First(notifier, FirstEnded); }
ResumePoint Two(struct QElement* element) { return Call_Second(notifier, SecondEnded); }
ResumePoint Three(struct QElement* element) { return Call_Third(notifier, ThirdEnded); }

static ResumePoint Say(struct QElement* element)
{
    if (IsStopped())
        return ClumpIsDone(&running);
    const int isLast = said == Get_count();
    number = isLast ? -said - 1 : said + 1;
    if (NotifierSend(gElement, notifier, &number, gDataSpace->typeMap, TypeOf_number, 0))
        return Say;
    Set_last(++said);
    return isLast ? ClumpIsDone(&running) : Say;
}

ResumePoint Main(struct QElement* element)
{
    notifier = said = 0;
    Set_wrong(0);
    NotifierObtain(gElement, 0, gDataSpace->typeMap, TypeOf_number, 1, 0, &notifier, 0);
    running = 4;
    Start_One();
    Start_Two();
    Start_Three();
    return Say;
}
