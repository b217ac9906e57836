#include "core/JQExcept.h"
#include "platform/Tasks.h"
#include <algorithm>
#include <iterator>

namespace {

struct ErrorOfSystem {
    uint32_t code;
    MgErr err;
};

// Error codes of the target's C library, with 0x8000 added: 0x8011 is "file exists".
constexpr ErrorOfSystem kLibraryErrors[] = {
    {0x8000, kNoErr},             {0x8001, kPermissionErr},     {0x8002, kNotFoundErr},       {0x8009, kArgErr},
    {0x800B, kPermissionErr},     {0x800C, kMemErr},            {0x800D, kPermissionErr},     {0x8011, kExistsErr},
    {0x8016, kArgErr},            {0x8017, kTooManyFilesErr},   {0x8018, kTooManyFilesErr},   {0x801C, kDiskFullErr},
    {0x801D, kEndOfFileErr},      {0x8021, kPermissionErr},     {0x8022, kPermissionErr},     {0x803F, kFileLockedErr},
};

// Error codes of the target's two file systems. The high bytes are the number of the file system's module.
constexpr ErrorOfSystem kFileSystemErrors[] = {
    {0x000000, kNoErr},           {0x380002, kDiskFullErr},     {0x380003, kNotFoundErr},     {0x380004, kTooManyFilesErr},
    {0x380006, kArgErr},          {0x380009, kExistsErr},       {0x38000A, kArgErr},          {0x38000B, kArgErr},
    {0x38000C, 12},  // callers only know this error by its number
    {0x38000D, kNotFoundErr},     {0x38000E, kArgErr},          {0x38000F, kArgErr},          {0x380010, kPermissionErr},
    {0x380011, kPermissionErr},   {0x380012, kTooManyFilesErr}, {0x380016, kNotFoundErr},     {0x380018, kPermissionErr},
    {0x380019, kArgErr},          {0x38001A, kEndOfFileErr},    {0x38001B, kPermissionErr},   {0xD40001, kDiskFullErr},
    {0xD40003, kNotFoundErr},     {0xD40004, kPermissionErr},   {0xD40005, kNotFoundErr},     {0xD40006, kTooManyFilesErr},
    {0xD4000A, kPermissionErr},   {0xD4000B, kExistsErr},       {0xD4000C, kArgErr},          {0xD4000E, kArgErr},
    {0xD4000F, kPermissionErr},   {0xD40010, kEndOfFileErr},    {0xD40011, kArgErr},
};

template <size_t N> MgErr LookUp(const ErrorOfSystem (&table)[N], uint32_t code)
{
    auto found = std::ranges::find(table, code, &ErrorOfSystem::code);
    return found == std::end(table) ? kIOErr : found->err;
}

}  // namespace

MgErr ErrnoToMgErr(int32_t resultOrErrno)
{
    uint32_t code = resultOrErrno < 0 ? errnoGet() : resultOrErrno;
    return code & 0x8000 ? LookUp(kLibraryErrors, code & 0xFFFF) : LookUp(kFileSystemErrors, code);
}
