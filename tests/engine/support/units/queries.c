/*
 * Sends an identification query to a device, reads the answer if that worked, and passes on the
 * error, the text and the device.
 */
#include "Instruments.h"
#include "queries.h"

static int Ask(void)
{
    struct VisaIOState state = {0, kIOWaits, 0, 0};
    unsigned device = Get_device(), count;
    /* `word` serves for both query and answer. */
    SetText(&word, "*IDN?");
    int error = VisaWrite((void*)device, word, &count, &state, gDataSpace->typeMap, TypeOf_device);
    if (!error && !state.status)
        error = VisaRead((void*)device, &word, 100, &count, &state, gDataSpace->typeMap, TypeOf_device);
    return error ? error : state.status;
}

ResumePoint Main(struct QElement* element)
{
    Set_error(Ask());
    Set_answer(word);
    Set_same(Get_device());
    return RunIsDone();
}
