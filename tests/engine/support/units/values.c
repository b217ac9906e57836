#include "values.h"

ResumePoint Main(struct QElement* element)
{
    DSTM* const types = gDataSpace->typeMap;

    /* The waveform has the numbers as its samples, and each output a value of its own. */
    struct DBLArray **numbers = Get_numbers(), **doubled = 0;
    int error = InflateDefDataDSTM(types, TypeOf_wave, &wave);
    error = error ? error : CopyDataDSTM(types, TypeOf_numbers, &numbers, &wave.y, 0);
    error = error ? error : CopyDataDSTM(types, TypeOf_numbers, &numbers, &doubled, 0);
    if (error)
        return StopWith(error, 0);
    double sum = 0;
    for (int i = 0; i < (*numbers)->size[0]; i++) {
        sum += (*wave.y)->items[i];
        (*doubled)->items[i] *= 2;
    }
    Set_sum(sum);
    Set_doubled(doubled);

    struct StringArray2** words = Get_words();
    struct LStr** last = 0;
    error = CopyDataDSTM(types, TypeOf_last, &(*words)->items[(*words)->size[0] * (*words)->size[1] - 1], &last, 0);
    Set_last(last);

    const struct Place place = Get_place();
    Set_moved((struct Place){place.x + 1, place.y + 1});

    struct JqVariant* found = 0;
    wave.dt = 0.5;
    error = error ? error : ConvertGDataToJqVariantExec(&wave, types, TypeOf_wave, &found);
    Set_found(found);
    return error ? StopWith(error, 0) : RunIsDone();
}
