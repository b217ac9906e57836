/* A script server. Its scripts say how often a number is halved. It has a few instances, each with its own number. */
typedef struct { double number; int halvings, isUsed; } Instance;
static Instance gInstances[4];
int gBegun, gInUse;

/* Just the low byte of the second word is compared; the high byte may hold anything. */
static int IsDouble(const short* type) { return (type[1] & 0xFF) == 10; }

void* jqsnInitNew(int version)
{
    /* Gives null for a version other than 1, and also if all four instances are in use. */
    for (Instance* instance = gInstances; version == 1 && instance < gInstances + 4; instance++)
        if (!instance->isUsed) {
            instance->number = 0;
            instance->isUsed = 1;
            gInUse++;
            return instance;
        }
    return 0;
}
void jqsnCleanup(Instance* instance)
{
    /* Subtracting the flag instead of 1 keeps the count right if an instance is cleaned up twice. */
    gInUse -= instance->isUsed;
    instance->isUsed = 0;
}
void jqsnBeginExecute(Instance* instance) { gBegun++; }
void jqsnEndExecute(Instance* instance) { gBegun--; }
int jqsnSetScript(Instance* instance, const char* script)
{
    /* The first character is the number of halvings: "3" turns 8 into 1. Anything but a digit is
       refused. */
    instance->halvings = script[0] - '0';
    return instance->halvings >= 0 && instance->halvings <= 9;
}
int jqsnExecute(Instance* instance, int* line, int* column, char* text)
{
    const char* why = "too much";
    /* Scripts 8 and 9 are accepted when set but fail when run, with different columns. The text
       needs room for 9 bytes, the terminator included. */
    if (instance->halvings < 8) {
        for (int i = 0; i < instance->halvings; i++)
            instance->number /= 2;
        return 1;
    }
    *column = instance->halvings == 9 ? 0 : 4;
    while ((*text++ = *why++))
        ;
    return 0;
}
int jqsnSetQuormexDataEx(Instance* instance, const char* name, double* data, const short* type, char* text)
{
    if (name[0] != 'x' || !IsDouble(type))
        return 0;
    /* The number is stored here, halved in place by running the script and then read as y, so
       running twice halves it further. */
    instance->number = *data;
    return 1;
}
int jqsnGetQuormexData(Instance* instance, const char* name, double* data, const short* type)
{
    if (name[0] != 'y' || !IsDouble(type))
        return 0;
    *data = instance->number;
    return 1;
}
