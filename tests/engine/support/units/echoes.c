#include "echoes.h"

/* An output takes over its value, so it gets a copy. */
#define ECHO(input, output)                                                               \
    {                                                                                     \
        __typeof__(Get_##input()) given = Get_##input(), shown = {0};                     \
        CopyDataDSTM(gDataSpace->typeMap, TypeOf_##output, &given, &shown, 0);       \
        Set_##output(shown);                                                              \
    }

/* Returns null if there is no memory: that is an empty array. */

static struct I32Array2** Tracks(int rows, int plots, int first)
{
    struct I32Array2** tracks = DSNewHClr(sizeof **tracks + rows * plots * sizeof(int));
    if (!tracks)
        return 0;
    (*tracks)->size[0] = rows, (*tracks)->size[1] = plots;
    for (int i = 0; i < rows * plots; i++)
        (*tracks)->items[i] = first + i;
    return tracks;
}

static struct WaveformArray** Waves(int plots, int seconds)
{
    struct WaveformArray** waves = DSNewHClr(sizeof **waves + plots * sizeof(struct Waveform));
    if (!waves)
        return 0;
    (*waves)->size[0] = plots;
    for (int i = 0; i < plots; i++) {
        struct Waveform* wave = &(*waves)->items[i];
        wave->t0.seconds = seconds, wave->dt = 0.5;
        wave->y = DSNewHClr(sizeof **wave->y + 2 * sizeof(double));
        if (wave->y)
            (*wave->y)->size[0] = 2, (*wave->y)->items[1] = i;
    }
    return waves;
}

/* A chart begins anew if there is another number of plots, or a time before the last one. */
static void DrawAll(int number)
{
    const int tracks = 1 + number / 200, waves = 1 + number / 500;
    if (number % 8 == 0) {
        Draw_tracks(Tracks(1, tracks % 5 + 1, 0));
        Draw_waves(Waves(waves, 2000));
    }
    Draw_tracks(Tracks(1 + number % 3, tracks, number));
    for (int i = 0; i <= number % 3; i++)
        Draw_waves(Waves(waves, number + i));
}

/* The number can be anything, and a clump that draws for minutes without a yield can't be stopped meanwhile. */
static int FewEnough(int number)
{
    const int most = 100000;
    return number < 0 ? 0 : number > most ? most : number;
}

ResumePoint Main(struct QElement* element)
{
    const int number = FewEnough(Get_number());
    for (int left = number % 8 ? 0 : number / 4; left >= 0; left--)
        Draw_drawn(number + left);
    DrawAll(number);
    ECHO(small, sameSmall)
    ECHO(large, sameLarge)
    ECHO(real, sameReal)
    ECHO(ready, sameReady)
    ECHO(word, sameWord)
    ECHO(list, sameList)
    ECHO(words, sameWords)
    ECHO(reading, sameReading)
    ECHO(series, sameSeries)
    ECHO(table, sameTable)
    return RunIsDone();
}
