/* A library that keeps slides. Each slide has a colour, and has to be closed by its user. */
#include <string.h>

void* DSNewHClr(unsigned size);

enum { kMostSlides = 1000 };
static int colours[kMostSlides];  /* 0: closed. Slides count from 1 */
static int mistakes;

int slide_make(int colour)
{
    int expected = 0;
    for (int slide = 1; slide < kMostSlides; slide++, expected = 0)
        if (__atomic_compare_exchange_n(&colours[slide], &expected, colour, 0, __ATOMIC_SEQ_CST, __ATOMIC_SEQ_CST))
            return slide;
    return 0;
}
int slide_look(unsigned slide) { return slide < kMostSlides ? __atomic_load_n(&colours[slide], __ATOMIC_SEQ_CST) : 0; }

int slide_copy(unsigned slide, unsigned* copy)
{
    const int colour = slide_look(slide);
    if (!colour)
        __atomic_add_fetch(&mistakes, 1, __ATOMIC_SEQ_CST);
    *copy = colour ? slide_make(colour) : 0;
    return *copy ? 0 : 5001;
}
int slide_close(unsigned slide)
{
    if (slide >= kMostSlides || !__atomic_exchange_n(&colours[slide], 0, __ATOMIC_SEQ_CST))
        __atomic_add_fetch(&mistakes, 1, __ATOMIC_SEQ_CST);
    return 0;
}

/* Flattened slides consist of their colour. */
struct Text { int length; char characters[]; };
int slide_flatten(unsigned slide, int* length, struct Text*** text)
{
    const int colour = slide_look(slide);
    *length = sizeof colour;
    if (text)
        memcpy((**text)->characters, &colour, sizeof colour);
    return 0;
}
int slide_unflatten(unsigned* slide, struct Text*** text)
{
    int colour;
    memcpy(&colour, (**text)->characters, sizeof colour);
    *slide = slide_make(colour);
    return 0;
}

/* The engine asks for the name of each function by its number. */
int slide_names(int number, struct Text*** name)
{
    static const char* const names[] = {"slide_unflatten", "slide_flatten", 0, "slide_close", 0, "slide_copy"};
    if (number >= 6 || !names[number])
        return 0;
    const int length = strlen(names[number]);
    *name = DSNewHClr(sizeof(struct Text) + length);
    (**name)->length = length;
    memcpy((**name)->characters, names[number], length);
    return 0;
}

/* For tests that all slides are closed, and none twice. */
int slide_count(int which)
{
    int open = 0;
    for (int slide = 1; slide < kMostSlides; slide++)
        open += slide_look(slide) != 0;
    return which ? mistakes : open;
}
