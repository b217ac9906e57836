/* The library that IVI drivers are made with. An attribute's number is the type code of its value. */
#include <stdarg.h>
#include <stdint.h>
#include <stdio.h>
#include <string.h>

enum { kSessions = 16 };
/* The slot is the session modulo 16, so sessions 5 and 21 would share one. */
static char sets[kSessions][100];  /* the last value that was set, as text */
/* Counts the calls of Ivi_ClearErrorInfo for each slot; attribute 3 reads it. */
static int cleared[kSessions];

int32_t Sim_Set(uint32_t session, const char* channel, uint32_t attribute, uint32_t options, ...)
{
    char* const last = sets[session % kSessions];
    va_list value;
    va_start(value, options);
    /* va_arg has to name the type that the caller passed, and the attribute is the only hint to
       it: a wrong pairing is undefined behaviour. */
    switch (attribute) {
    case 4: snprintf(last, sizeof sets[0], "%lld", va_arg(value, long long)); break;
    case 10: snprintf(last, sizeof sets[0], "%g", va_arg(value, double)); break;
    case 0x30: snprintf(last, sizeof sets[0], "%s", va_arg(value, const char*)); break;
    default: snprintf(last, sizeof sets[0], "%d", va_arg(value, int));
    }
    va_end(value);
    /* The caller has to pass 1 as options; the value is stored even if it didn't. */
    return options == 1 ? 0 : -1;
}
int32_t Sim_Get(uint32_t session, const char* channel, uint32_t attribute, uint32_t options, void* value)
{
    switch (attribute) {
    case 3: return *(int32_t*)value = cleared[session % kSessions], 0;
    /* True, but with a low byte of 0, which catches a caller that keeps 8 bits. */
    case 0x21: return *(uint16_t*)value = 256, 0;
    default: return -9;
    }
}
int32_t Ivi_GetAttributeViString(uint32_t session, const char* channel, uint32_t attribute, uint32_t options, int32_t size, char* text)
{
    const char* const from = attribute == 1050302 ? "sim" : sets[session % kSessions];
    /* A size of 0 asks for the room needed, terminator included: 4 for "sim". */
    return size ? (strcpy(text, from), 0) : (int32_t)strlen(from) + 1;
}
int32_t Ivi_ClearErrorInfo(uint32_t session) { return cleared[session % kSessions]++, 0; }
