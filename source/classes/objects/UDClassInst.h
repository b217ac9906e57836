// Values of user-defined classes. A datum points to an instance, which has the value's actual class and the private
// data of all levels, ancestors first. Each class has one instance with its default value. Data share that instance
// until they are written.
//
// Each thread copies and releases its own data. Threads share only the reference counts of a class.
#pragma once
#include "types/core/descriptors/TDR.h"

class OMUDClass;

struct UDClassInstRecord {
    void* data = nullptr;
    OMUDClass* cls = nullptr;
    UDClassInstRecord* next = nullptr;  // next instance that waits for its release
    bool mayUnload = false;             // when it is released, the class's library may be unloaded
};

// A value in a data space: a pointer to an instance, or null until the first value is written. A null value can be
// written to, but not copied. No constructor or destructor counts instances.
struct UDClassInstPtr {
    UDClassInstRecord* instance = nullptr;

    explicit operator bool() const { return instance; }
    OMUDClass* GetClass() const { return instance ? instance->cls : nullptr; }
    void* GetData() const { return instance ? instance->data : nullptr; }
    bool IsDefaultDefault() const;  // whether it shares its class's default value
    bool IsDefaultDefaultOf(OrNull<const OMUDClass*> cls) const;

    // Counts the value for its class, and releases the datum's old value.
    void PointToDefaultDefault(OMUDClass* cls);
    [[nodiscard]] MgErr SeparateFromDefaultDefault();  // after an error it still shares the default value
    [[nodiscard]] MgErr ReinitToDefaultDefault(const TDR& classType);  // gives it a copy of the default value of the type's class
    // Gives it a copy of the default value of the pattern's class.
    [[nodiscard]] MgErr ResetForZeroIteration(const UDClassInstPtr& pattern);
    // For a value of a placeholder class. Always takes over the handle.
    [[nodiscard]] MgErr AdoptFlatData(UHandle* flatGivenAway);

    // Without a context, uses that of the destination's class. Returns kArgErr if `from` has no value, kMemErr, and
    // kNotSupportedErr if the destination's class is neither the value's class nor an ancestor.
    [[nodiscard]] static MgErr Copy(const UDClassInstPtr& from, UDClassInstPtr* to, OrNull<const JQContext*> contextOrOwn);
    [[nodiscard]] static MgErr CopyFromOtherType(const UDClassInstPtr& from, UDClassInstPtr* to, const TDR& classType);
    // Exchanges the values unless `err` is an error. Then releases *a and returns `err`.
    static MgErr SwapAndDeflate(UDClassInstPtr* a, UDClassInstPtr* b, MgErr err);

    static bool NotEqual(const UDClassInstPtr& a, const UDClassInstPtr& b);
    static int32_t CompareData(const UDClassInstPtr& a, const UDClassInstPtr& b);  // negative, 0 or positive

    // Releases the value, which is null afterwards, and returns the number of bytes freed. With mayUnload, the class's
    // library may be unloaded when its last value is released.
    int32_t Deflate(bool mayUnload);

    // -- For the classes themselves
    [[nodiscard]] MgErr InflateForOMUDClass(OMUDClass* cls, OrNull<OMUDClass*> parent);  // makes the class's default value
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
