/* A tag driver whose device needs some time to answer. It knows only one name. */
#include <string.h>
#include <unistd.h>

void* DSNewHClr(unsigned size);

struct Text { int length; char characters[4]; };
struct Texts { int count; struct Text** texts[1]; };

static volatile int isAsked, mayAnswer;

int SlowTagsAreAsked(void) { return isAsked; }
void LetSlowTagsAnswer(void) { mayAnswer = 1; }

static int Answer(struct Texts*** texts)
{
    struct Text** const name = DSNewHClr(sizeof(struct Text));
    int patience;
    isAsked = 1;
    for (patience = 20000; !mayAnswer && patience > 0; patience--)
        usleep(1000);
    if (!mayAnswer)
        return 1;
    (*name)->length = 4;
    memcpy((*name)->characters, "pump", 4);
    *texts = DSNewHClr(sizeof(struct Texts));
    (**texts)->count = 1;
    (**texts)->texts[0] = name;
    return 0;
}

int GetIOControlNames(unsigned appRef, const unsigned char* tagClass, struct Texts*** names, void* details, const void* filter, int flags, void* context)
{
    return Answer(names);
}
int GetIOControlAttributes(unsigned appRef, const unsigned char* tagClass, void* name, struct Texts*** attributes, const void* filter, void* context)
{
    return Answer(attributes);
}
int GetInfo(unsigned appRef, unsigned kind, const unsigned char* tagClass, const void* tag, int flags, const void* in, void* out) { return 0; }
