/* Reads and writes shared variables. UnitCode.h includes this file. */
#pragma once

/* A shared variable. The linker fills its record. When the unit is loaded, it creates one node for reading
   and one for writing. This doesn't happen in a clump, so the functions use the data space that they are
   given, not the clump's registers. */
struct UnitVariable {
    void* record;
    void* nodes[2];      /* for reading and for writing */
    void* access[2];     /* the nodes that transfer the values: the same ones, or nodes behind them */
    void* data;          /* value of a variable stored in the engine; 0 if it is accessed by calls */
    unsigned waiter;
    int error;
    int kind;
    unsigned fifos[2];   /* only for variables whose nodes transfer values through FIFOs */
};
enum { kPlainVariable, kChannelVariable, kFifoVariable, kNetworkFifoVariable };
_Static_assert(sizeof(struct UnitVariable) == kVariableRecordSize, "see Sizes.h");
struct VariablePlace { int record; unsigned type; int kind; };

#define VARIABLE_AT(place) ((struct UnitVariable*)UNIT_AT(place))
static inline int* ErrorOfVariable(int place) { return &VARIABLE_AT(place)->error; }  /* not a macro: see ErrorOfOutsideCall */

static inline void LoadSharedVariable(struct UnitVariable* variable, int kind)
{
    unsigned char isLocal = 1;
    variable->kind = kind;
    for (int i = 0; i < 2; i++) {
        SharedVariableInit(i, 0, 0, 0, variable->record, &variable->nodes[i]);
        variable->access[i] = variable->nodes[i];
        if (kind == kChannelVariable)
            SharedVariableIndustrialInit(variable->nodes[i], &variable->access[i], &isLocal);
        if (!isLocal)  /* a channel of another machine */
            variable->kind = kNetworkFifoVariable;
    }
    SharedVariableDataPointerInit(variable->nodes[0], &variable->data);
    variable->waiter = variable->error = 0;
}

static inline void ReserveFifos(struct DSHeader* dataSpace, struct UnitVariable* variable, unsigned type, int reserve)
{
    unsigned word;
    long long datum = 0;
    for (int i = 0; i < 2 && variable->nodes[i]; i++)
        if (reserve && variable->kind == kFifoVariable)
            GlobalVariableRTGlobalReserve(dataSpace, type, variable->access[i], &datum, &variable->fifos[i], &variable->error, 0);
        else if (reserve)
            SharedVariableRTSharedReserve(dataSpace, type, variable->access[i], &datum, &variable->fifos[i], &word, &variable->error, 0, 0);
        else if (variable->kind == kFifoVariable)
            GlobalVariableRTGlobalUnreserve(variable->access[i], variable->fifos[i]);
        else
            SharedVariableRTSharedUnreserve(variable->access[i], variable->fifos[i]);
}

static inline void ReserveVariable(struct DSHeader* dataSpace, struct UnitVariable* variable, unsigned type, int reserve)
{
    if (variable->kind >= kFifoVariable)
        return ReserveFifos(dataSpace, variable, type, reserve);
    for (int i = 0; i < 2 && variable->nodes[i]; i++)
        if (reserve)
            SharedVariableReserve(dataSpace, type, variable->nodes[i]);
        else
            SharedVariableUnreserve(dataSpace, type, variable->nodes[i]);
}

/* Reading and writing return this code for most variables on the network. It only means that the engine has no alias for the
   machine, and used the address of the variable as it is. The value is sound. */
static inline int WithoutAliasWarning(int error)
{
    enum { kHasNoAlias = (int)0x8BBB0045 };
    return error == kHasNoAlias ? 0 : error;
}

/* Copies a value between the variable and the code. */
static inline void CopyVariable(struct UnitVariable* variable, void* to, const void* from, int size)
{
    variable->error = SharedVariableDataPointerAcquire(variable->nodes[0]);
    for (int i = 0; i < size; i++)
        ((char*)to)[i] = ((const char*)from)[i];
    SharedVariableDataPointerRelease(variable->nodes[0]);
}

static inline void ReadSharedVariable(struct UnitVariable* variable, unsigned type, void* value, int size)
{
    int status;
    unsigned char flag = 0;
    if (variable->data)
        CopyVariable(variable, value, variable->data, size);
    else if (variable->kind >= kFifoVariable)
        variable->error = variable->fifos[0] ? RTFIFORead(&variable->fifos[0], value, 0, &flag, 0, 0, 0) : variable->error;
    else
        variable->error = WithoutAliasWarning(SharedVariableProcsRead(gDataSpace, type, variable->access[0], value, 0, &status, &flag));
}

static inline void WriteSharedVariable(struct UnitVariable* variable, unsigned type, const void* value, int size)
{
    enum { kIsFull = 115 };
    int status;
    unsigned char flag = 0, isFull = 0;
    if (variable->data)
        CopyVariable(variable, variable->data, value, size);
    else if (variable->kind >= kFifoVariable)
        variable->error = variable->fifos[1] ? RTFIFOWrite(&variable->fifos[1], value, 0, &isFull, 0, 0, 0) : variable->error;
    else
        variable->error = WithoutAliasWarning(SharedVariableProcsWrite(gDataSpace, type, variable->access[1], value, &status, &flag));
    if (isFull && !variable->error)
        variable->error = kIsFull;
}

/* Waits for a new value. The engine creates the waiter for the first clump that calls this. */
static inline MUST_BE_RETURNED ResumePoint WatchVariable(struct UnitVariable* variable, int milliseconds, ResumePoint (*next)(struct QElement*))
{
    if (!variable->waiter)
        variable->error = SharedVariableProcsReserve(variable->access[0], &variable->waiter, gElement);
    return variable->waiter ? WaitFor(variable->waiter, milliseconds, next) : next;
}

/* The functions that the unit's code calls. Some variables are copied as 8 bytes, whatever their type. */
#define UNIT_VARIABLE(name, Type, place, entry)                                       \
    static inline Type Read_##name(void)                                              \
    {                                                                                 \
        union { Type value; long long whole; } copy = {.whole = 0};                   \
        ReadSharedVariable(VARIABLE_AT(place), entry, &copy, sizeof copy.value);            \
        return copy.value;                                                            \
    }                                                                                 \
    static inline void Write_##name(Type value)                                       \
    {                                                                                 \
        union { Type value; long long whole; } copy = {.whole = 0};                   \
        copy.value = value;                                                           \
        WriteSharedVariable(VARIABLE_AT(place), entry, &copy, sizeof copy.value);           \
    }                                                                                 \
    static inline MUST_BE_RETURNED ResumePoint Watch_##name(int milliseconds, ResumePoint (*next)(struct QElement*)) \
    {                                                                                 \
        return WatchVariable(VARIABLE_AT(place), milliseconds, next);                 \
    }

/* The unit's procedures for shared variables. Loading and reserving end by calling the unit's other procedure for the
   same purpose, or the engine's. ReserveVariables both reserves and releases: when it releases, reservationCount
   is 0. */
#define UNIT_VARIABLES(places)                                                                                  \
    static int UnitReserve(struct DSHeader* dataSpace);                                                         \
    enum { kVariableCount = sizeof places / sizeof places[0] };                                                 \
    static int LoadVariables(struct DSHeader* dataSpace)                                                        \
    {                                                                                                           \
        for (int i = 0; i < kVariableCount; i++)                                                                \
            LoadSharedVariable((struct UnitVariable*)((char*)dataSpace + places[i].record), places[i].kind);          \
        return NormalKQLoadProc(dataSpace);                                                                     \
    }                                                                                                           \
    static int ReserveVariables(struct DSHeader* dataSpace)                                                     \
    {                                                                                                           \
        for (int i = 0; i < kVariableCount; i++) {                                                              \
            struct UnitVariable* variable = (struct UnitVariable*)((char*)dataSpace + places[i].record);        \
            if (!dataSpace->reservationCount && variable->waiter) {                                             \
                SharedVariableProcsUnreserve(variable->waiter);                                                 \
                variable->waiter = 0;                                                                           \
            }                                                                                                   \
            ReserveVariable(dataSpace, variable, places[i].type, dataSpace->reservationCount != 0);             \
        }                                                                                                       \
        return UnitReserve(dataSpace);                                                                          \
    }                                                                                                           \
    static void DisposeVariables(struct DSHeader* dataSpace)                                                    \
    {                                                                                                           \
        for (int i = 0; i < kVariableCount; i++)                                                                \
            for (int node = 0; node < 2; node++) {                                                              \
                void** place = &((struct UnitVariable*)((char*)dataSpace + places[i].record))->nodes[node];     \
                if (places[i].kind == kChannelVariable)                                                         \
                    SharedVariableIndustrialDispose(*place);                                                    \
                SharedVariableDispose(*place);                                                                  \
                *place = 0;                                                                                     \
            }                                                                                                   \
    }                                                                                                           \
    static void SetVariableProcs(struct DSHeader* dataSpace)                                                    \
    {                                                                                                           \
        dataSpace->procs[kProcLoad] = (CodeProc)LoadVariables;                                                  \
        dataSpace->procs[kProcReserveUnreserve] = (CodeProc)ReserveVariables;                                   \
        dataSpace->procs[kProcDispose] = (CodeProc)UnitDispose;                                                 \
    }
#define UNIT_PROCS(dataSpace) SetVariableProcs(dataSpace);
