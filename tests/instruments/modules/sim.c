/* IVI drivers for an instrument that exists in memory only. They differ in how they explain errors: the last one can't.
   Each session keeps the value of each attribute, by type, except for these attributes. */
#include <stdint.h>
#include <stdio.h>
#include <string.h>

/* The first three have to agree with the enum in IVIAttributesTest.cpp, and kFailure with the
   constant there. The last is the attribute by which a driver tells its own prefix. */
enum { kFails = 7, kWarns = 8, kWaits = 9, kSpecificPrefix = 1050302 };
enum { kFailure = -7, kWarning = 8 };

enum { kSessions = 16 };
/* Shared by the drivers of all three prefixes: a value that sim sets can be read through old in
   the same session. Each type has a field of its own, so setting one leaves the others alone. */
static struct Session {
    int32_t number;
    int64_t longNumber;
    double real;
    uint16_t isTrue;
    char text[300];
} sessions[kSessions];

/* Sessions whose numbers differ by 16 share a slot. */
static struct Session* Of(uint32_t session) { return &sessions[session % kSessions]; }

/* The setters store the value before this decides the status, so even a failing call changes the
   session. It is also applied to a session's number, which makes session 8 answer with a warning. */
static int32_t StatusOf(uint32_t attribute) { return attribute == kFails ? kFailure : attribute == kWarns ? kWarning : 0; }

/* Sets the value to 1 when the call is inside, and returns when the test sets it to 2. */
static int32_t Wait(volatile int32_t* value)
{
    /* volatile makes the loop read memory each time; without it the compiler could read once and
       never see the 2 from the other thread. */
    for (*value = 1; *value != 2;) {
    }
    return 0;
}
static int32_t Copy(const char* from, int32_t size, char* to)
{
    /* Texts are fetched in two calls: size 0 returns the room needed with the terminator, 4 for
       "SIM", and the next call copies. A smaller size cuts the text but still ends it. */
    if (!size)
        return (int32_t)strlen(from) + 1;
    snprintf(to, (size_t)size, "%s", from);
    return 0;
}

/* Makes the eight functions that the drivers have in common, with P pasted in front of their
   names. The channel is used by the string setter alone, which puts it before the text. Reading a
   string fails before Copy, so that a failure isn't taken for a length. */
#define DRIVER(P)                                                                                                                                            \
    int32_t P##_SetAttributeViBoolean(uint32_t s, const char* c, uint32_t a, uint16_t v) { return Of(s)->isTrue = v, StatusOf(a); }                          \
    int32_t P##_SetAttributeViString(uint32_t s, const char* c, uint32_t a, const char* v) { return snprintf(Of(s)->text, 300, "%s%s", c, v), StatusOf(a); } \
    int32_t P##_SetAttributeViReal64(uint32_t s, const char* c, uint32_t a, double v) { return Of(s)->real = v, StatusOf(a); }                               \
    int32_t P##_SetAttributeViInt32(uint32_t s, const char* c, uint32_t a, int32_t v) { return Of(s)->number = v, StatusOf(a); }                             \
    int32_t P##_GetAttributeViBoolean(uint32_t s, const char* c, uint32_t a, uint16_t* v) { return *v = Of(s)->isTrue, StatusOf(a); }                        \
    int32_t P##_GetAttributeViReal64(uint32_t s, const char* c, uint32_t a, double* v) { return *v = Of(s)->real, StatusOf(a); }                             \
    int32_t P##_GetAttributeViInt32(uint32_t s, const char* c, uint32_t a, int32_t* v)                                                                       \
    {                                                                                                                                                        \
        return a == kWaits ? Wait(v) : (*v = Of(s)->number, StatusOf(a));                                                                                    \
    }                                                                                                                                                        \
    int32_t P##_GetAttributeViString(uint32_t s, const char* c, uint32_t a, int32_t size, char* v)                                                           \
    {                                                                                                                                                        \
        return a == kFails ? kFailure : Copy(a == kSpecificPrefix ? "SIM" : Of(s)->text, size, v);                                                           \
    }
/* sim gets 64-bit values, reset, specific sessions and GetError below; old gets the two older
   error functions; mute gets nothing more, so it has no way to explain an error. */
DRIVER(sim)
DRIVER(old)
DRIVER(mute)

int32_t sim_SetAttributeViInt64(uint32_t s, const char* c, uint32_t a, int64_t v) { return Of(s)->longNumber = v, StatusOf(a); }
int32_t sim_GetAttributeViInt64(uint32_t s, const char* c, uint32_t a, int64_t* v) { return *v = Of(s)->longNumber, StatusOf(a); }
/* Resets the 32-bit number only, to a value that differs from the initial 0. */
int32_t sim_ResetAttribute(uint32_t s, const char* c, uint32_t a) { return Of(s)->number = -1, StatusOf(a); }
/* The handle is written even when the status is a warning, so the caller can and should keep it. */
int32_t sim_GetSpecificDriverCHandle(uint32_t s, uint32_t* specific) { return *specific = s + 1, StatusOf(s); }
/* code is read, not written: the caller passes the code to be explained. For -7 in session 5 a
   size of 0 returns 16, the 15 characters and the terminator. */
int32_t sim_GetError(uint32_t s, int32_t* code, int32_t size, char* message)
{
    char explained[50];
    snprintf(explained, sizeof explained, "%d in session %u", (int)*code, (unsigned)s);
    return Copy(explained, size, message);
}

/* Gives two codes and a text in one call, while old_error_message explains one code at a time.
   Neither is told a size, so the caller has to bring enough room. */
int32_t old_GetErrorInfo(uint32_t s, int32_t* first, int32_t* second, char* elaboration)
{
    *first = -1;
    *second = -2;
    return strcpy(elaboration, "too hot"), 0;
}
int32_t old_error_message(uint32_t s, int32_t code, char* message) { return sprintf(message, "Error %d", (int)code), 0; }
