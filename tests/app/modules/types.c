/* An outside library that makes and reads types of variants. */
int JqVariantAllocateIfNeeded(void** slot);
int JqVariantSetI32(void* variant, int value);
int JqVariantDestroy(void* variant);
int GVariantTDR_ModifyRefnum(void** slot, int kind, int classCode, void** containedType);
int GVariantTDR_GetRefnumInfo(void** slot, short* kind, int* classCode, void** containedType, void** name);
int GVariantTDR_GetNumericInfo(void** slot, unsigned* representation);

/* Of a refnum of that kind to a container of numbers: what sort of numbers. Or the error, as a negative number. */
int ContainedNumber(int wanted)
{
    void *number = 0, *refnum = 0, *contained = 0, *name = 0;
    short kind = 0;
    int classCode = 0;
    unsigned representation = 0;
    JqVariantAllocateIfNeeded(&number);
    JqVariantSetI32(number, 1);
    JqVariantAllocateIfNeeded(&refnum);
    int error = GVariantTDR_ModifyRefnum(&refnum, wanted, 0, &number);
    if (!error)
        error = GVariantTDR_GetRefnumInfo(&refnum, &kind, &classCode, &contained, &name);
    if (!error)
        error = GVariantTDR_GetNumericInfo(&contained, &representation);
    JqVariantDestroy(number);
    JqVariantDestroy(refnum);
    JqVariantDestroy(contained);
    return error ? -error : kind == wanted ? (int)representation : -100;
}
