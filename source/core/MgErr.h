// The engine's error codes. Files, peers and compiled programs know them by number,
// so a number never changes. 0 is success everywhere.
#pragma once
#include <cstdint>

using MgErr = int32_t;

enum : MgErr {
    kNoErr = 0,
    kArgErr = 1,                // bad argument, also a null output pointer
    kMemErr = 2,                // out of memory
    kHandleErr = 3,             // not a valid handle or pointer
    kEndOfFileErr = 4,          // end of file or bad position
    kFileLockedErr = 5,
    kIOErr = 6,                 // any other input or output failure
    kNotFoundErr = 7,           // file, folder or library
    kPermissionErr = 8,         // no permission, or read-only
    kDiskFullErr = 9,
    kExistsErr = 10,
    kTooManyFilesErr = 11,
    kNotResourceFileErr = 13,   // also a resource refnum that is not open
    kDuplicateResourceErr = 14,
    kResourceNotFoundErr = 15,  // resource, resource type or symbol
    kConfigNoTypeErr = 19,      // no configuration type of that code
    kConfigNotSetErr = 20,      // the caller keeps its default
    kConfigBadTextErr = 21,     // configuration text that cannot be parsed
    kConfigMemErr = 22,
    kCodeLinkErr = 23,          // code resource that cannot be linked
    kDeviceNotOpenErr = 36,
    kDriverErr = 37,            // driver missing or failed
    kNoRequestBlockErr = 38,
    kFailureErr = 42,           // general failure, also any foreign exception
    kCancelledErr = 43,
    kNotSupportedErr = 53,      // not supported on this target
    kNoOccurWaitErr = 68,       // occurrence wait never created
    kOccurGoneErr = 69,         // handler armed for a vanished occurrence
    kOccurRingFullErr = 70,
    kCorruptErr = 74,           // buffer overrun, corrupt record, failed check of the memory zone
    kNoAttributeErr = 90,       // a variant has no attribute of that name
    kMismatchedTypeErr = 91,    // a value cannot be converted to the type asked for
    kFlattenedDataErr = 116,    // corrupt flattened data
    kNewerFileErr = 122,        // file format newer than this engine
    kTimeoutErr = 123,
    kZeroByteErr = 124,         // a text meant for a C string contains a 0 byte
    kNoTypedAccessErr = 8383,   // a variant's value is of another kind than the one asked for
};
