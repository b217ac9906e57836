/* The classes of shared variables that a unit opens by their address. The first class is the parent of the others. */
#pragma once
#include "Classes.h"

enum { kMostClasses = 5 };
static struct {
    struct Class records[kMostClasses];
    char marks[2 * kMostClasses], names[kMostClasses][24], opens[kMostClasses][52];
} classes;

static void AddClass(int i, const char* name)
{
    static const char kKind[] = "Variable", kLibrary[] = "Quormex", kClose[] = "fq_variable_dynamic_VariableObject_TagClose",
                      kLeafClass[] = "fq_variable_dynamic_TagLeafClassForTag";
    struct Class* cls = &classes.records[i];
    Put(classes.names[i], name);
    Put(Put(Put(classes.opens[i], "fq_variable_dynamic_"), name), "_TagOpen");
    DescribeClass(cls, classes.marks + 2 * i, kKind, classes.names[i], kLibrary, classes.opens[i], kClose, kLeafClass);
    if (i)
        cls->parent = FROM(cls, classes.records);
    if (i == 1)
        classes.records->firstChild = FROM(classes.records, cls);
    if (i > 1)
        cls[-1].nextSibling = FROM(cls - 1, cls);
}
