/* A script server whose scripts say how often a number is halved. */
typedef struct { double number; int halvings, failed; } Instance;
static Instance gInstance;
int gBegun;

static int IsDouble(const short* type) { return (type[1] & 0xFF) == 10; }

void* jqsnInitNew(int version) { return version == 1 ? &gInstance : 0; }
void jqsnCleanup(Instance* instance) { instance->number = 0; }
void jqsnBeginExecute(Instance* instance) { gBegun++; }
void jqsnEndExecute(Instance* instance) { gBegun--; }
int jqsnSetScript(Instance* instance, const char* script)
{
    instance->halvings = script[0] - '0';
    return instance->halvings >= 0 && instance->halvings <= 9;
}
int jqsnExecute(Instance* instance, int* line, int* column, char* text)
{
    const char* why = "too much";
    for (int i = 0; i < instance->halvings; i++)
        instance->number /= 2;
    if (instance->halvings < 8)
        return 1;
    *column = instance->halvings == 9 ? 0 : 4;
    while ((*text++ = *why++))
        ;
    return 0;
}
int jqsnSetQuormexDataEx(Instance* instance, const char* name, double* data, const short* type, char* text)
{
    instance->number = *data;
    return name[0] == 'x' && IsDouble(type);
}
int jqsnGetQuormexData(Instance* instance, const char* name, double* data, const short* type)
{
    *data = instance->number;
    return name[0] == 'y' && IsDouble(type);
}
