/* Classes of objects that programs open by address, in the form that compiled programs contain: links and texts are offsets from the record. */
#pragma once

struct Class {
    unsigned marks, kindName, className, parent, nextSibling, firstChild;
    short unused, kind;
    int cleanupMode;
    unsigned library;
    int callingConvention;
    unsigned open, close, closeProxy, registerEvent, unregisterEvent, openWithContext, openProxy, leafClass;
};

enum { kClassKind = 21, kCloseWhatIsLeftOpen = 8 };

static inline char* Put(char* to, const char* text)
{
    while ((*to = *text++))
        to++;
    return to;
}

#define FROM(record, place) ((unsigned)(place) - (unsigned)(record))

/* The routines are the engine's own. The texts aren't copied. */
static void DescribeClass(struct Class* cls, const char* marks, const char* kind, const char* name, const char* library, const char* open,
                          const char* close, const char* leafClass)
{
    cls->marks = FROM(cls, marks);
    cls->kindName = FROM(cls, kind);
    cls->className = FROM(cls, name);
    cls->kind = kClassKind;
    cls->cleanupMode = kCloseWhatIsLeftOpen;
    cls->library = FROM(cls, library);
    cls->callingConvention = 1;
    cls->close = FROM(cls, close);
    cls->openWithContext = FROM(cls, open);
    cls->leafClass = FROM(cls, leafClass);
}

/* Registers the classes and opens the address. *refnum leads to the object, whose routines use *objectNumber. Returns the first error. */
static inline int OpenAddress(struct Class* classes, struct LStr* address, int type, unsigned* refnum, unsigned* objectNumber)
{
    int hasId = 0, error;
    if ((error = GMRegisterRCGenSessionInfoWithParent(classes)) || (error = FindRefObj(address, refnum, gDataSpace->typeMap, type)))
        return error;
    error = GMOpenSesnWithClassDef(classes, kClassKind, refnum, gDataSpace->typeMap, type, 1);
    return error ? error : GMCookieAndClassToSesn((void*)*refnum, classes, objectNumber, &hasId);
}
