/*
 * Opens a folder of shared variables by its address and gives out its title, how many children it
 * has and how many variables match a pattern. Main adds the classes that OpenAddress is given,
 * Look does the reading, and the first error ends up in failed.
 */
#include "browses.h"
#include "Records.h"
#include "Variables.h"

/* The engine's routine for properties, by its name. */
static struct {
    int record;
    struct LStr **function, **reserve, **unreserve, **abort;
} getter;
static struct {
    int (*get)(unsigned object, int property, void* value);
    void* rest[7];
} library;
/* The engine gets places as distances from gDataSpace, not as pointers. */
#define PLACE(pointer) ((int)((char*)(pointer) - (char*)gDataSpace))

static int Look(unsigned folder)
{
    enum { kName = 1, kChildren = 3 };
    const char anyRights[2] = {0, 0};
    getter.record = PLACE(&library);
    FStringToPath(SetText(&word, "Quormex"), &engine);
    /* The path has been made from word by now, so word can take the routine's name. */
    getter.function = SetText(&word, "fq_variable_dynamic_VariableObject_TagGet");
    int error = ExtFuncDynLibWrapper(engine, gDataSpace, PLACE(&getter));
    /* From here each step runs only if those before it had no error. */
    error = error ? error : library.get(folder, kName, &word);
    error = error ? error : library.get(folder, kChildren, &texts);
    error = error ? error : SharedVariableDynamicSearchCallback(&folder, 0, gDataSpace->typeMap, 0, Get_pattern(), 0, anyRights, &hits);
    /* Without a path this undoes the loading above, so it runs after errors too. */
    ExtFuncDynLibWrapper(0, gDataSpace, PLACE(&getter));
    Set_children(texts ? (*texts)->size[0] : 0);
    Set_matches(hits ? (*hits)->size[0] : 0);
    Set_title(word);
    /* The text now belongs to the title, and word must not be used to change it. */
    word = 0;
    return error;
}

ResumePoint Main(struct QElement* element)
{
    unsigned refnum = 0, folder = 0;
    AddClass(0, "VariableObject");
    AddClass(1, "VariableContainer");
    AddClass(2, "WSQVariableContainer");
    int error = OpenAddress(classes.records, *Get_address(), TypeOf_own, &refnum, &folder);
    own = refnum;
    error = error ? error : Look(folder);
    /* An opened folder is closed even if Look failed. */
    if (refnum)
        GMCloseSesn((void*)refnum);
    Set_failed(error);
    return RunIsDone();
}
