#include "Checks.h"
#include "reminds.h"

/* Flattened, these values are larger than in memory. The port is a reference, which the engine has made from its name. */
#define HAS_WIDE(call) (call##_ratio == 1.5 && call##_wave.real == 5 && call##_wave.imaginary == 6 && call##_last == 8 && call##_port > 0xFFFF && call##_port != other)
#define HAS_ALL(call)                                                                                                          \
    (call##_number == 2.5 && IsText(call##_note, "a note") && call##_rows && (*call##_rows)->size[0] == 2 &&                   \
     IsText((*call##_rows)->items[1], "the second row") && call##_fault.code == 7 && IsText(call##_fault.source, "a source") && \
     call##_mode == 3 && call##_level == 5 && IsText(call##_word, "a word") && (other = call##_port) > 0xFFFF)
#define HAS_NONE(call)                                                                                                       \
    (call##_number == 0 && !TextLength(call##_note) && (!call##_rows || !(*call##_rows)->size[0]) && !call##_fault.code &&   \
     !TextLength(call##_fault.source) && !call##_mode && call##_level == -7 && IsText(call##_word, "none") && HAS_WIDE(call))

static ResumePoint FirstIsBack(struct QElement* element);
static ResumePoint SecondIsBack(struct QElement* element)
{
    CHECK(round % 2 ? HAS_ALL(Second) : HAS_NONE(Second));
    return ++round < 5 && !IsStopped() ? Call_First(round % 2 == 0, FirstIsBack) : ChecksAreDone();
}
static ResumePoint FirstIsBack(struct QElement* element)
{
    CHECK(round % 2 ? HAS_NONE(First) : HAS_ALL(First));
    return Call_Second(round % 2, SecondIsBack);
}

ResumePoint Main(struct QElement* element)
{
    round = 0;
    return Call_First(1, FirstIsBack);
}
