// Values of user-defined classes. A datum points to an instance: the class that the value really has, and the private data of
// all levels, ancestors first. Each class has one instance with its default value, which data share until they are written.
//
// Threads copy and release their own data; the counts of a class are the only thing that they share.
#pragma once
#include "types/core/descriptors/TDR.h"

class OMUDClass;

struct UDClassInstRecord {
    void* data = nullptr;
    OMUDClass* cls = nullptr;
    UDClassInstRecord* next = nullptr;  // of those that wait for their release
    bool mayUnload = false;             // then
};

// As it lies in data spaces: an instance, or null before its first value; then it can be written, but not copied. Nothing here runs by itself.
struct UDClassInstPtr {
    UDClassInstRecord* instance = nullptr;

    explicit operator bool() const { return instance; }
    OMUDClass* GetClass() const { return instance ? instance->cls : nullptr; }
    void* GetData() const { return instance ? instance->data : nullptr; }
    bool IsDefaultDefault() const;  // it shares its class's default value
    bool IsDefaultDefaultOf(OrNull<const OMUDClass*> cls) const;

    // Counted. The datum's old value is released.
    void PointToDefaultDefault(OMUDClass* cls);
    [[nodiscard]] MgErr SeparateFromDefaultDefault();  // after an error it still shares
    [[nodiscard]] MgErr ReinitToDefaultDefault(const TDR& classType);  // a copy of its own, of the type's class
    [[nodiscard]] MgErr ResetForZeroIteration(const UDClassInstPtr& pattern);  // ... of the pattern's class
    [[nodiscard]] MgErr AdoptFlatData(UHandle* flatGivenAway);  // of a placeholder class; takes the handle in any case

    // A null context: that of the destination's class. kArgErr: no value. kMemErr. kNotSupportedErr: the destination's class is no relative.
    [[nodiscard]] static MgErr Copy(const UDClassInstPtr& from, UDClassInstPtr* to, OrNull<const JQContext*> contextOrOwn);
    [[nodiscard]] static MgErr CopyFromOtherType(const UDClassInstPtr& from, UDClassInstPtr* to, const TDR& classType);
    static MgErr SwapAndDeflate(UDClassInstPtr* a, UDClassInstPtr* b, MgErr err);  // exchanged unless there is an error

    static bool NotEqual(const UDClassInstPtr& a, const UDClassInstPtr& b);
    static int32_t CompareData(const UDClassInstPtr& a, const UDClassInstPtr& b);  // negative, 0 or positive

    // Null afterwards. With mayUnload the class's library may go with its last value. Gives the bytes released.
    int32_t Deflate(bool mayUnload);

    // -- For the classes themselves
    [[nodiscard]] MgErr InflateForOMUDClass(OMUDClass* cls, OrNull<OMUDClass*> parent);  // the default value
    [[nodiscard]] MgErr NewZeroed(OMUDClass* cls);
    int32_t DeflateClassDefault();

private:
    [[nodiscard]] MgErr AllocAndCopyLevels();
    static MgErr CopyInSameContext(const UDClassInstPtr& from, UDClassInstPtr* to);
    static MgErr CopyCORE(const UDClassInstPtr& from, UDClassInstPtr* to, OMUDClass* target, OrNull<const JQContext*> contextOrOwn);
    int32_t FreeInstance();
    int32_t Release(bool mayUnload);
};
static_assert(sizeof(UDClassInstPtr) == sizeof(void*));
