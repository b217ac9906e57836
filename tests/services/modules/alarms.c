/* A timing library that only records its calls. */
typedef struct { unsigned char status; int code; void* source; } Error;
typedef struct { unsigned words[2]; int reference; } Alarm;
char gAlarmName[300];
/* The counters rise with each creation and fall with each deletion, so they are back at 0 if a
   caller has cleaned up. */
int gSources, gAlarms, gActivation[4], gDeactivation[2], gAbort[6];

/* Answers b only if the first number arrives twice alike; -1 shows that the arguments got mixed
   up. */
int Wait80__TARSENIC_jqalarms(void* node, int a, int again, int b, int c, int d) { return a == again ? b : -1; }
/* Adding 10 instead of 1 keeps the kinds of sources apart: one of these and two tick timers make
   12. */
void TSrcNewTSC__TARSENIC_jqalarms(int argument, void* source, Error* error) { gSources += 10; }
void TSrcNewTickTimer__TARSENIC_jqalarms(int argument, void* source, Error* error)
{
    /* A negative argument reports an error and creates no source, so the counter stays as it is. */
    error->status = argument < 0;
    gSources += argument >= 0;
}
void AlarmNew__TARSENIC_jqalarms(const char* name, int argument, Alarm* alarm, Error* error)
{
    char* to = gAlarmName;
    /* The terminator is copied too, so a name may have up to 299 characters. */
    while ((*to++ = *name++))
        ;
    alarm->reference = 7;
    gAlarms++;
}
void TSrcDeleteName__TARSENIC_jqalarms(int argument, void* source, Error* error) { gSources--; }
void AlarmDeleteRef__TARSENIC_jqalarms(Alarm* alarm, Error* error) { gAlarms--; }
int AlarmActivate80__TARSENIC_jqalarms(Alarm* alarm, void* node, int primary, int secondary, int mode, int isClone)
{
    gActivation[0] = primary, gActivation[1] = secondary, gActivation[2] = mode, gActivation[3] = isClone;
    return 0;
}
int DeactivateAlarm__TARSENIC_jqalarms(int a, int b) { return gDeactivation[0] = a, gDeactivation[1] = b, 0; }
int AbortAlarm__TARSENIC_jqalarms(int a, int b, int c, int d, int e, int f)
{
    gAbort[0] = a, gAbort[1] = b, gAbort[2] = c, gAbort[3] = d, gAbort[4] = e, gAbort[5] = f;
    return 0;
}
