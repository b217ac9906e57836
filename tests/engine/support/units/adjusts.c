#include "adjusts.h"

enum { kDefaultAmount = 5, kDefaultAlarm = -1 };

static void Expect(int value, int expected, int what)
{
    if (value == expected)
        return;
    if (!failures++)
        firstOne = what;
}
static int Length(struct I32Array** array) { return array ? (*array)->size[0] : 0; }
static int Last(struct I32Array** array) { return Length(array) ? (*array)->items[Length(array) - 1] : -1; }
static int Is(struct LStr** text, const char* expected)
{
    int i = 0;
    while (expected[i] && text && i < (*text)->cnt && (*text)->str[i] == expected[i])
        i++;
    return !expected[i] && (text ? (*text)->cnt : 0) == i;
}
static int Amount(void) { return round % 2 ? 1000 + round : round; }
static int Alarm(void) { return Amount() > 100 ? Amount() : kDefaultAlarm; }

static ResumePoint Begin(struct QElement* element);

static ResumePoint SubFewDone(struct QElement* element)
{
    Expect(SubFew_total, kDefaultAmount, 1000);
    Expect(Length(SubFew_longer), 1, 1001);
    Expect(Last(SubFew_longer), kDefaultAmount, 1002);
    Expect(Is(SubFew_note, "unset"), 1, 1003);
    Expect(SubFew_peak, 2 * kDefaultAmount, 1004);
    return ++round < Get_rounds() && !IsStopped() ? Begin(element) : (Set_wrong(failures), Set_first(firstOne), Set_made(round), RunIsDone());
}
static ResumePoint SubDone(struct QElement* element)
{
    Expect(Sub_total, Amount() + 4, 900);
    Expect(Length(numbers), 5, 901);
    Expect(Last(Sub_longer), Amount(), 902);
    Expect(Is(Sub_note, "word"), 1, 903);
    Expect(Sub_peak, 2 * Amount(), 904);
    Expect(Sub_alarm, Alarm(), 905);
    return Call_SubFew(SubFewDone);
}
static ResumePoint PoolReadyDone(struct QElement* element)
{
    Expect(PoolReady_total, kDefaultAmount + 3, 800);
    Expect(Length(numbers), 4, 801);
    Expect(Last(PoolReady_longer), kDefaultAmount, 802);
    Expect(PoolReady_alarm, kDefaultAlarm, 803);
    Expect(PoolReady_calls > round, 1, 804);  /* no other caller has the instance */
    return Call_Sub(Amount(), &word, &numbers, SubDone);
}
static ResumePoint PoolNoneDone(struct QElement* element) { return Call_PoolReady(&word, &numbers, PoolReadyDone); }
static ResumePoint PoolFewDone(struct QElement* element)
{
    Expect(PoolFew_total, kDefaultAmount, 700);
    Expect(Length(PoolFew_longer), 1, 701);
    Expect(Last(PoolFew_longer), kDefaultAmount, 702);
    Expect(Is(PoolFew_note, "unset"), 1, 703);
    Expect(PoolFew_alarm, kDefaultAlarm, 704);
    return Call_PoolNone(PoolNoneDone);
}
static ResumePoint PoolDone(struct QElement* element)
{
    Expect(Pool_total, Amount() + 2, 600);
    Expect(Length(numbers), 3, 601);
    Expect(Last(Pool_longer), Amount(), 602);
    Expect(Is(Pool_note, "word"), 1, 603);
    Expect(Pool_peak, 2 * Amount(), 604);
    Expect(Pool_alarm, Alarm(), 605);
    return Call_PoolFew(PoolFewDone);
}
static ResumePoint CloneFewDone(struct QElement* element)
{
    Expect(CloneFew_total, kDefaultAmount, 500);
    Expect(Length(CloneFew_longer), 1, 501);
    Expect(CloneFew_peak, 2 * kDefaultAmount, 502);
    Expect(CloneFew_alarm, kDefaultAlarm, 503);
    return Call_Pool(Amount(), &word, &numbers, PoolDone);
}
static ResumePoint CloneDone(struct QElement* element)
{
    Expect(Clone_total, Amount() + 1, 400);
    Expect(Length(numbers), 2, 401);
    Expect(Clone_peak, 2 * Amount(), 402);
    Expect(Clone_alarm, Alarm(), 403);
    return Call_CloneFew(CloneFewDone);
}
static ResumePoint SerialNoneDone(struct QElement* element) { return Call_Clone(Amount(), &word, &numbers, CloneDone); }
static ResumePoint SerialFewDone(struct QElement* element)
{
    Expect(SerialFew_total, kDefaultAmount + 1, 200);
    Expect(Last(SerialFew_longer), kDefaultAmount, 201);
    Expect(Length(numbers), 2, 202);
    Expect(SerialFew_peak, 2 * kDefaultAmount, 203);
    Expect(SerialFew_alarm, kDefaultAlarm, 204);
    if (numbers)  /* not if the program is stopped in its first call */
        (*numbers)->size[0] = 1;
    return Call_SerialNone(SerialNoneDone);
}
static ResumePoint SerialDone(struct QElement* element)
{
    Expect(Serial_total, Amount(), 100);
    Expect(Length(numbers), 1, 101);
    Expect(Last(Serial_longer), Amount(), 102);
    Expect(Is(Serial_note, "word"), 1, 103);
    Expect(Serial_peak, 2 * Amount(), 104);
    Expect(Serial_alarm, Alarm(), 105);
    return Call_SerialFew(&numbers, SerialFewDone);
}
static ResumePoint Begin(struct QElement* element)
{
    if (numbers)
        (*numbers)->size[0] = 0;
    SetText(&word, "word");
    return Call_Serial(Amount(), &word, &numbers, SerialDone);
}
ResumePoint Main(struct QElement* element)
{
    round = failures = firstOne = 0;
    return Begin(element);
}
