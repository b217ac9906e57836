#include "opens.h"

struct LStr { int cnt; char str[]; };

/* Classes as programs bring them along: links and texts are offsets from the record. */
struct Class {
    unsigned marks, kindName, className, parent, nextSibling, firstChild;
    short unused, kind;
    int cleanupMode;
    unsigned library;
    int callingConvention;
    unsigned open, close, closeProxy, registerEvent, unregisterEvent, openWithContext, openProxy, leafClass;
};
static struct {
    struct Class variable, file, channel;
    char marks[6], kind[12], variableName[12], fileName[16], channelName[16], library[8], openVariable[48], openFile[48], openChannel[48], close[48], leafClass[48];
} classes;

int RT_ROUTINE(1, 11)(struct LStr* name, unsigned* refnum, DSTM*, int type);
int RT_ROUTINE(1, 343)(struct Class*);
int RT_ROUTINE(1, 347)(const struct Class*, int kind, unsigned* refnum, DSTM*, int type, int byName);
int RT_ROUTINE(1, 342)(unsigned refnum, const struct Class*, unsigned* session, int* hasId);
int RT_ROUTINE(1, 345)(unsigned refnum);
int RT_ROUTINE(1, 334)(int flavor, const unsigned* session, struct DSHeader*, int type, int refnumType, const char* options, unsigned, unsigned* occurrence,
                       int* timeout, int* isError);
int RT_ROUTINE(1, 333)(int explicitOnly, int id, const unsigned* session, struct DSHeader*, int type, int skipTypeCheck, const void* data,
                       unsigned* occurrence, int* timeout, int* isError);
int RT_ROUTINE(1, 332)(int explicitOnly, int id, const unsigned* session, struct DSHeader*, int type, int skipTypeCheck, int readTimestamps, void* data,
                       void* time, unsigned* occurrence, int* timeout, int* isError);

static void Put(char* to, const char* text)
{
    while ((*to++ = *text++))
        ;
}

#define FROM(record, place) ((unsigned)(place) - (unsigned)(record))

static void Describe(struct Class* cls, const char* marks, const char* name, const char* open)
{
    cls->marks = FROM(cls, marks);
    cls->kindName = FROM(cls, classes.kind);
    cls->className = FROM(cls, name);
    cls->kind = 21;
    cls->cleanupMode = 8;
    cls->library = FROM(cls, classes.library);
    cls->callingConvention = 1;
    cls->close = FROM(cls, classes.close);
    cls->openWithContext = FROM(cls, open);
    cls->leafClass = FROM(cls, classes.leafClass);
}

static void DescribeClasses(void)
{
    Put(classes.kind, "Variable");
    Put(classes.variableName, "Variable");
    Put(classes.fileName, "FileVariable");
    Put(classes.channelName, "IOVariable");
    Put(classes.library, "Quormex");
    Put(classes.openVariable, "fq_variable_dynamic_Variable_TagOpen");
    Put(classes.openFile, "fq_variable_dynamic_FileVariable_TagOpen");
    Put(classes.openChannel, "fq_variable_dynamic_IOVariable_TagOpen");
    Put(classes.close, "fq_variable_dynamic_VariableObject_TagClose");
    Put(classes.leafClass, "fq_variable_dynamic_TagLeafClassForTag");
    Describe(&classes.variable, classes.marks, classes.variableName, classes.openVariable);
    Describe(&classes.file, classes.marks + 2, classes.fileName, classes.openFile);
    Describe(&classes.channel, classes.marks + 4, classes.channelName, classes.openChannel);
    classes.variable.firstChild = FROM(&classes.variable, &classes.file);
    classes.file.parent = FROM(&classes.file, &classes.variable);
    classes.file.nextSibling = FROM(&classes.file, &classes.channel);
    classes.channel.parent = FROM(&classes.channel, &classes.variable);
}

/* The first error. */
static int Use(void)
{
    unsigned session = 0, occurrence = 0, refnum = 0;
    int timeout = 0, isError = 0, hasId = 0, error;
    const char readAndWrite[] = {1, 1};
    DescribeClasses();
    if ((error = RT_ROUTINE(1, 343)(&classes.variable)) || (error = RT_ROUTINE(1, 11)(*Get_address(), &refnum, gDataSpace->typeMap, TypeOf_opened)))
        return error;
    opened = refnum;
    if ((error = RT_ROUTINE(1, 347)(&classes.variable, 21, &refnum, gDataSpace->typeMap, TypeOf_opened, 1)) ||
        (error = RT_ROUTINE(1, 342)(refnum, &classes.variable, &session, &hasId)))
        return error;
    moved = Get_number();
    if (!(error = RT_ROUTINE(1, 334)(23779, &session, gDataSpace, TypeOf_moved, TypeOf_opened, readAndWrite, 0, &occurrence, &timeout, &isError)) &&
        !(error = RT_ROUTINE(1, 333)(0, 23782, &session, gDataSpace, TypeOf_moved, 0, &moved, &occurrence, &timeout, &isError))) {
        moved = 0;
        error = RT_ROUTINE(1, 332)(0, 23781, &session, gDataSpace, TypeOf_moved, 0, 0, &moved, 0, &occurrence, &timeout, &isError);
        Set_found(moved);
    }
    RT_ROUTINE(1, 345)(refnum);
    return error;
}

ResumePoint Main(struct QElement* element)
{
    Set_found(0);
    Set_failed(Use());
    return RunIsDone();
}
