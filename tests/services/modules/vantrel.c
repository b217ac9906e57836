/* Stands in for "vantrel.out". Its files have a format of their own: the values in the order of writing, and then their description. Data
   of a call are first buffered, then pending, then committed. The program that loads the module may choose which calls fail. */
#include "services/vantrel/Routines.h"
#include <errno.h>
#include <stdio.h>
#include <stdlib.h>
#include <string.h>

/* Being weak, this is null if the program doesn't define it, and then no call is made to fail. */
__attribute__((weak)) int VantrelCalled(const char* routine); /* returns 0, or the code that the call has to throw */

/* These symbols belong to the engine. */
extern char _ZTV12vntException[], _ZTI12vntException[];
void* __cxa_allocate_exception(size_t);
void __cxa_throw(void* exception, void* type, void (*destroy)(void*)) __attribute__((noreturn));

#define DECLARE(name, arguments) int32_t name arguments;
/* Routines without a behaviour of their own become further names of DoNothing, which returns 0. */
#define ALIAS(name) int name(void) __attribute__((alias("DoNothing")));
static int DoNothing(void) { return 0; }
VANTREL_ROUTINES(DECLARE, ALIAS)

enum { kNotFound = 7, kReadOnly = 8, kBroken = 74, kOpenExisting = 4, kAdvancedFlag = 0x1000, kNamesFirst = 4713 };
/* A level is an index into the arrays of each object and property. Move carries data from one
   level to the next, or back to drop what is newer. */
enum Level { kCommitted, kPending, kBuffered, kLevels };

/* One value may stand at several levels at once, and users counts these places. The bytes follow
   the header in the same allocation. */
typedef struct Value {
    int users, type;
    unsigned size;
    char bytes[];
} Value;
typedef struct {
    char* name;
    /* Null means that the property doesn't exist at that level. */
    Value* values[kLevels];
} Property;
/* The length counts, as a text may contain zeros; one more zero is allocated behind it. */
typedef struct {
    unsigned length;
    char* text;
} Text;
/* The place is in bytes from the start of the file, the count in values. */
typedef struct {
    unsigned place, count;
} Segment; /* a row of values in the file */
/* Texts and segments are stored once, for the buffered level. The older levels own the first count
   values of them, which is why going back only has to cut. */
typedef struct {
    char* path;
    int kind, type, next, place; /* next: of the same bucket; place: in the buffer, or -1 */
    char exists[kLevels];
    unsigned count[kLevels], room, scanBytes, scans, minimum;
    Text* texts; /* values of other types are only in the file */
    Segment* segments;
    int segmentCount;
    Property* properties;
    int propertyCount;
} Object;
/* Holds all that is known of an open file. Objects are referred to by index and not by pointer,
   since adding one may move the whole array. */
typedef struct {
    char* path;
    FILE* stream;
    unsigned end; /* length of the file, and its position unless something has been read */
    int hasRead;
    int version, isAdvanced, isReadOnly, error, isPending, hasNewPath;
    Object* objects;
    int objectCount, *buffer, bufferCount, buckets[1024];
    struct { char* text; int mode; } filters[64];
    int filterCount;
    char* group; /* the iterator's group */
    unsigned disk[2], rawSize, readPlace, writePlace;
    char* raw;
} File;
/* The number of a file is its index here plus 1, so 0 is never a valid number. */
static File* gFiles[16];

/* -- Errors */

static void Throw(int code)
{
    /* The engine's exception is rebuilt by hand: a pointer to its table and the code. These 8
       bytes assume pointers of 4 bytes. */
    struct { char* table; int code; }* exception = __cxa_allocate_exception(8);
    /* An object points behind the first two entries of its table, which take 4 bytes each here. */
    exception->table = _ZTV12vntException + 8;
    exception->code = code;
    __cxa_throw(exception, _ZTI12vntException, 0);
}
/* The routines call this before anything else, so a call that is made to fail has changed nothing. */
static void Enter(const char* routine)
{
    const int code = VantrelCalled ? VantrelCalled(routine) : 0;
    if (code)
        Throw(code);
}
/* Throws for a number out of range and for a file that has been closed, so callers can use the
   result without a check. */
static File* FileOf(int file)
{
    if (file < 1 || file > 16 || !gFiles[file - 1])
        Throw(1);
    return gFiles[file - 1];
}
/* The number is a place in the buffer, not an index into objects. It loses its meaning when the
   buffer is emptied. */
static Object* ObjectOf(int file, int object)
{
    File* in = FileOf(file);
    if (object < 0 || object >= in->bufferCount)
        Throw(1);
    return &in->objects[in->buffer[object]];
}

/* -- Values */

static unsigned SizeOf(int type)
{
    static const unsigned char sizes[] = {0, 1, 2, 4, 8, 1, 2, 4, 8, 4, 8, 8, 8, 16, 16};
    /* Bit 16 doesn't change the size: 25 is looked up like 9 and takes 4 bytes. Unknown types have
       size 0. */
    return type == kVntString ? sizeof(Text) : type == kVntTime ? 16 : type == kVntBoolean ? 1 : type == 79 ? 8 : (type & ~16) < 15 ? sizes[type & 15] : 0;
}
static Value* NewValue(int type, const void* bytes)
{
    /* The terminator of a string is stored too, so "ab" takes 3 bytes. */
    const unsigned size = type == kVntString ? strlen(bytes) + 1 : SizeOf(type);
    Value* value = malloc(sizeof(Value) + size);
    /* No one owns the value yet; the first Put makes its place the owner. */
    value->users = 0, value->type = type, value->size = size;
    memcpy(value->bytes, bytes, size);
    return value;
}
/* Replaces what a place holds and frees the old value with its last user. Null just empties the
   place. */
static void Put(Value** place, Value* value)
{
    /* The new value is counted before the old one is released, so putting a value where it already
       stands doesn't free it. */
    if (value)
        value->users++;
    if (*place && !--(*place)->users)
        free(*place);
    *place = value;
}
/* Removes the values after the first `count`. */
static void Cut(Object* object, unsigned count)
{
    /* This goes by the buffered count, so Cut has to run before that count is lowered. */
    for (unsigned i = count; object->type == kVntString && i < object->count[kBuffered]; i++)
        free(object->texts[i].text);
    unsigned total = 0;
    int kept = 0;
    while (kept < object->segmentCount && total < count)
        total += object->segments[kept++].count;
    /* Segments of 10 and 10 cut to 15 add up to 20, so the second one loses 5. The bytes stay in
       the file but nothing refers to them. */
    if (total > count)
        object->segments[kept - 1].count -= total - count;
    object->segmentCount = kept;
}
/* Makes one level of all objects equal to another. Values of properties are shared by counting,
   not copied. */
static void Move(File* file, enum Level from, enum Level to)
{
    for (Object* object = file->objects; object < file->objects + file->objectCount; object++) {
        /* Cutting is needed on the way back to the buffered level, and before its count is
           overwritten, because Cut reads it. */
        if (to == kBuffered && object->count[from] != object->count[to])
            Cut(object, object->count[from]);
        object->exists[to] = object->exists[from];
        object->count[to] = object->count[from];
        for (int i = 0; i < object->propertyCount; i++)
            if (object->properties[i].values[to] != object->properties[i].values[from])
                Put(&object->properties[i].values[to], object->properties[i].values[from]);
    }
}

static void ReadBytes(File* file, unsigned place, void* to, unsigned size)
{
    /* The stream no longer stands at its end; Append sees this and seeks before it writes. */
    file->hasRead = 1;
    /* A size of 0 is left out, since fread returns 0 for it and that would pass for an error. */
    if (size && (fseek(file->stream, place, SEEK_SET) || fread(to, size, 1, file->stream) != 1))
        Throw(kBroken);
}
static void Append(File* file, const void* bytes, unsigned size)
{
    /* A stream opened for both needs a seek between reading and writing. Without a read in
       between, it already stands at the end. */
    const int isBad = file->hasRead && fseek(file->stream, file->end, SEEK_SET);
    file->hasRead = 0;
    if (isBad || (size && fwrite(bytes, size, 1, file->stream) != 1))
        Throw(kBroken);
    file->end += size;
}
static void BeginValues(Object* object, int type)
{
    /* The type is free to change until there are values; after that another type is refused. */
    if (object->type != type && object->count[kBuffered])
        Throw(-2525);
    object->type = type;
}
static void AddValues(File* file, Object* object, int type, unsigned count, const void* values)
{
    BeginValues(object, type);
    const Segment* last = &object->segments[object->segmentCount - 1];
    /* The last segment is extended if the file still ends right behind it. With 100 values of 4
       bytes from place 0 and the end at 400, 50 more make it 150 long; if something else was
       written since, a new segment begins. */
    if (!object->segmentCount || last->place + last->count * SizeOf(type) != file->end) {
        object->segments = realloc(object->segments, ++object->segmentCount * sizeof(Segment));
        object->segments[object->segmentCount - 1] = (Segment){file->end, 0};
    }
    /* A failing write throws here, before the values are counted. */
    Append(file, values, count * SizeOf(type));
    object->segments[object->segmentCount - 1].count += count;
    object->count[kBuffered] += count;
}
static void ReadValues(File* file, const Object* object, unsigned offset, unsigned count, char* to)
{
    const unsigned size = SizeOf(object->type);
    /* Walks the segments and uses up the offset on the way. For 5 values from 12 in segments of 10
       and 10, the first gives none and lowers the offset to 2, and the second gives all 5. The
       caller must not ask for more than there is, as the walk ends with the count. */
    for (const Segment* from = object->segments; count; offset -= offset < from->count ? offset : from->count, from++) {
        const unsigned there = offset < from->count ? from->count - offset : 0, taken = there < count ? there : count;
        ReadBytes(file, from->place + offset * size, to, taken * size);
        to += taken * size, count -= taken;
    }
}
/* Returns the place of the new texts, which are counted already but not yet set, so the caller
   must fill all of them. The pointer holds until the next call for this object. */
static Text* AddTexts(Object* object, unsigned count)
{
    BeginValues(object, kVntString);
    const unsigned needed = object->count[kBuffered] += count;
    if (needed > object->room)
        object->texts = realloc(object->texts, (object->room = needed * 2) * sizeof(Text));
    return object->texts + needed - count;
}

/* -- Objects: "|", "|group" and "|group|channel" */

static unsigned Bucket(const char* path)
{
    unsigned hash = 0;
    /* "|" gives 124, and "|a" gives 124 * 31 + 97 = 3941, which falls into bucket 869. */
    while (*path)
        hash = hash * 31 + (unsigned char)*path++;
    return hash % 1024;
}
/* Gives the index, or -1. An object whose creation was dropped is still found, so callers have to
   look at exists. */
static int Find(File* file, const char* path)
{
    int i = file->buckets[Bucket(path)];
    while (i >= 0 && strcmp(file->objects[i].path, path))
        i = file->objects[i].next;
    return i;
}
/* Sets just the buffered value. The older levels keep theirs, so clearing the buffer brings the
   old one back. */
static void SetProperty(Object* object, const char* name, int type, const void* bytes)
{
    int i = 0;
    while (i < object->propertyCount && strcmp(object->properties[i].name, name))
        i++;
    if (i == object->propertyCount) {
        object->properties = realloc(object->properties, ++object->propertyCount * sizeof(Property));
        object->properties[i] = (Property){strdup(name), {0}};
    }
    Put(&object->properties[i].values[kBuffered], NewValue(type, bytes));
}
/* The index counts properties with a buffered value and skips the others: if the second of three
   has none, the third is number 1. PropertyAt counts the same way. */
static int FindProperty(const Object* object, const char* name)
{
    int index = 0;
    for (int i = 0; i < object->propertyCount; i++)
        if (object->properties[i].values[kBuffered]) {
            if (!strcmp(object->properties[i].name, name))
                return index;
            index++;
        }
    return -1;
}
static const Property* PropertyAt(const Object* object, int index)
{
    for (int i = 0; i < object->propertyCount; i++)
        if (object->properties[i].values[kBuffered] && !index--)
            return &object->properties[i];
    Throw(1);
    return 0;
}
/* The path must contain a bar; for "|" alone the name is empty. */
static const char* LastName(const char* path) { return strrchr(path, '|') + 1; }

/* Adds an object that doesn't exist at any level yet. The array may move, so pointers to objects
   taken before are no longer valid. */
static int Make(File* file, const char* path, int kind)
{
    const unsigned bucket = Bucket(path);
    const int i = file->objectCount++;
    file->objects = realloc(file->objects, file->objectCount * sizeof(Object));
    /* The new object goes to the front of its bucket's chain, and -1 says that it isn't in the
       buffer. */
    file->objects[i] = (Object){strdup(path), kind, 0, file->buckets[bucket], -1};
    file->buckets[bucket] = i;
    return i;
}
/* Gives an object its place in the buffer, or the one it already has, so none is listed twice. */
static int Use(File* file, int i)
{
    Object* object = &file->objects[i];
    if (object->place < 0) {
        file->buffer = realloc(file->buffer, (file->bufferCount + 1) * sizeof(int));
        file->buffer[object->place = file->bufferCount++] = i;
    }
    return object->place;
}
static int Ensure(int number, const char* path, int kind)
{
    File* file = FileOf(number);
    int i = Find(file, path);
    if (i < 0)
        i = Make(file, path, kind);
    /* The object may be known but not exist, if its creation was cleared from the buffer. Then it
       comes back to life here and counts as a new path. */
    if (!file->objects[i].exists[kBuffered]) {
        file->objects[i].exists[kBuffered] = 1;
        file->hasNewPath = 1;
        /* Files of this version store the last part of the path as a property as well: "|g|c" gets
           the name "c". */
        if (file->version == kNamesFirst)
            SetProperty(&file->objects[i], "name", kVntString, LastName(path));
    }
    return Use(file, i);
}
/* Takes the objects out of the buffer but leaves their data alone. Numbers given out before are
   invalid afterwards. */
static void EmptyBuffer(File* file)
{
    for (int i = 0; i < file->bufferCount; i++)
        file->objects[file->buffer[i]].place = -1;
    file->bufferCount = 0;
    file->hasNewPath = 0;
}

/* -- What the values are: a stream of numbers and texts */

static void WriteNumber(File* to, unsigned number) { Append(to, &number, 4); }
/* The length goes first, so the bytes may be anything, even zeros or whole segments. ReadText is
   the counterpart. */
static void WriteText(File* to, const char* text, unsigned length)
{
    WriteNumber(to, length);
    Append(to, text, length);
}

typedef struct {
    char* bytes;
    unsigned size, place;
} Stream;
static void Read(Stream* from, void* bytes, unsigned size)
{
    /* Comparing with what is left, instead of adding the size to the place, can't overflow with a
       damaged length. */
    if (size > from->size - from->place)
        Throw(kBroken);
    memcpy(bytes, from->bytes + from->place, size);
    from->place += size;
}
static unsigned ReadNumber(Stream* from)
{
    unsigned number;
    Read(from, &number, 4);
    return number;
}
static Text ReadText(Stream* from)
{
    Text text = {ReadNumber(from)};
    /* The check comes before the allocation, so a damaged length doesn't request a huge block. */
    if (text.length > from->size - from->place)
        Throw(kBroken);
    /* The extra zero lets the result serve as a C string. The caller has to free it. */
    text.text = calloc(text.length + 1, 1);
    Read(from, text.text, text.length);
    return text;
}

/* LoadObject reads these items in the same order, so the two must be changed together. Just the
   committed state is written. */
static void SaveObject(File* to, const Object* object)
{
    WriteText(to, object->path, strlen(object->path));
    WriteNumber(to, object->kind), WriteNumber(to, object->type), WriteNumber(to, object->count[kCommitted]);
    for (unsigned i = 0; object->type == kVntString && i < object->count[kCommitted]; i++)
        WriteText(to, object->texts[i].text, object->texts[i].length);
    /* The segments may reach beyond the committed count; LoadObject cuts them to size. */
    WriteText(to, (char*)object->segments, object->segmentCount * sizeof(Segment));
    for (int i = 0; i < object->propertyCount; i++) {
        const Value* value = object->properties[i].values[kCommitted];
        if (value) {
            WriteText(to, object->properties[i].name, strlen(object->properties[i].name));
            WriteNumber(to, value->type);
            WriteText(to, value->bytes, value->size);
        }
    }
    WriteNumber(to, 0); /* ends the list: each property has a name */
}
static void Save(File* file)
{
    /* The description starts where the file ends now, so this must be noted before the first
       write. It is written once more as the last 4 bytes, where Load looks for it. */
    const unsigned place = file->end;
    WriteNumber(file, file->version), WriteText(file, file->raw, file->rawSize);
    for (int i = 0; i < file->objectCount; i++)
        if (file->objects[i].exists[kCommitted])
            SaveObject(file, &file->objects[i]);
    WriteNumber(file, place);
}

static void LoadObject(File* file, Stream* from)
{
    char* path = ReadText(from).text;
    const int kind = ReadNumber(from), made = Make(file, path, kind);
    Object* object = &file->objects[made];
    /* Make has its own copy of the path. */
    free(path);
    /* Just the buffered level is filled here; Load carries it to the others when all objects are
       read. */
    object->exists[kBuffered] = 1;
    object->type = ReadNumber(from);
    const unsigned count = ReadNumber(from);
    /* For strings AddTexts already raises the count; for other types it is set further down. */
    Text* texts = object->type == kVntString ? AddTexts(object, count) : 0;
    for (unsigned i = 0; texts && i < count; i++)
        texts[i] = ReadText(from);
    const Text segments = ReadText(from);
    object->segments = (Segment*)segments.text, object->segmentCount = segments.length / sizeof(Segment);
    /* Cut compares with the buffered count, so it has to be set first. */
    object->count[kBuffered] = count;
    Cut(object, count); /* removes what hasn't been committed */
    char* name;
    /* An empty name ends the list; the loop leaves without freeing it, so that is done below. */
    for (; *(name = ReadText(from).text); free(name)) {
        const int type = ReadNumber(from);
        char* bytes = ReadText(from).text;
        SetProperty(object, name, type, bytes);
        free(bytes);
    }
    free(name);
}
static void Load(File* file)
{
    Stream from = {0};
    unsigned place = 0;
    fseek(file->stream, 0, SEEK_END);
    file->end = ftell(file->stream);
    /* A file this short has no description, as one that was just created. The version given by the
       caller stays in force. */
    if (file->end < 4)
        return;
    ReadBytes(file, file->end - 4, &place, 4);
    if (place > file->end - 4)
        Throw(kBroken);
    /* With 400 bytes of values, 60 of description and the final 4, the end is 464 and the place
       400, which leaves 60. */
    from.size = file->end - 4 - place;
    from.bytes = malloc(from.size + 1);
    ReadBytes(file, place, from.bytes, from.size);
    file->version = ReadNumber(&from);
    const Text raw = ReadText(&from);
    file->raw = raw.text, file->rawSize = raw.length;
    while (from.place < from.size)
        LoadObject(file, &from);
    free(from.bytes);
    /* The order matters: the committed level is filled from the pending one. */
    Move(file, kBuffered, kPending);
    Move(file, kPending, kCommitted);
}

/* -- Files */

int VntSetAPIFlags(int32_t flags) { return Enter(__func__), 0; }
int VntOpenFilesGetCnt(int32_t* count)
{
    Enter(__func__);
    *count = 0;
    for (int i = 0; i < 16; i++)
        *count += gFiles[i] != 0;
    return 0;
}
int VntFileOpenExA(const char* path, int32_t operation, int32_t flags, int32_t version, int32_t* number)
{
    Enter(__func__);
    int i = 0;
    while (i < 15 && gFiles[i])
        i++;
    const int isReadOnly = operation == kOpenExisting;
    FILE* stream = fopen(path, isReadOnly ? "rb" : "r+b");
    /* A file that can't be opened for changing is created, unless it should only be read. */
    stream = stream || isReadOnly ? stream : fopen(path, "w+b");
    /* errno stems from the last attempt to open and tells a missing file from a refused one. */
    if (!stream)
        Throw(errno == ENOENT ? kNotFound : kReadOnly);
    File* file = calloc(1, sizeof(File));
    file->path = strdup(path), file->stream = stream;
    /* The version holds for a new file; Load replaces it with the stored one if there is a
       description. */
    file->version = version, file->isAdvanced = (flags & kAdvancedFlag) != 0, file->isReadOnly = isReadOnly;
    /* Filling all bytes with -1 makes each bucket -1, which ends a chain. */
    memset(file->buckets, -1, sizeof file->buckets);
    gFiles[i] = file;
    Load(file);
    *number = i + 1;
    return 0;
}
/* Writes the committed state and frees everything. Data that are still buffered or pending don't
   enter the description. */
static void Close(int number)
{
    File* file = FileOf(number);
    if (!file->isReadOnly)
        Save(file);
    fclose(file->stream);
    for (int i = 0; i < file->objectCount; i++) {
        Object* object = &file->objects[i];
        /* This frees the single texts, so it has to come before the array that lists them is
           freed. */
        Cut(object, 0);
        for (int j = 0; j < object->propertyCount; j++) {
            /* Emptying the place at each level frees a shared value exactly once, with its last
               user. */
            for (int level = 0; level < kLevels; level++)
                Put(&object->properties[j].values[level], 0);
            free(object->properties[j].name);
        }
        free(object->properties), free(object->texts), free(object->segments), free(object->path);
    }
    while (file->filterCount)
        free(file->filters[--file->filterCount].text);
    free(file->objects), free(file->buffer), free(file->raw), free(file->path), free(file->group);
    free(file);
    gFiles[number - 1] = 0;
}
int VntFileClose(int32_t file) { return Enter(__func__), Close(file), 0; }
int VntAdvFileClose(int32_t flag, int32_t milliseconds, int32_t file) { return Enter(__func__), Close(file), 0; }
int VntFileVersionGetById(int32_t* version, int32_t file) { return Enter(__func__), *version = FileOf(file)->version, 0; }
int VntGetFilePathA(char** text, int32_t file) { return Enter(__func__), *text = strdup(FileOf(file)->path), 0; }
int VntFileDefragmentA(const char* path, const char* temporaryPath) { return Enter(__func__), 0; }
int VntIsFileAdv(int32_t* isAdvanced, int32_t file) { return Enter(__func__), *isAdvanced = FileOf(file)->isAdvanced, 0; }
int VntFileDiskPropSet(int32_t which, uint32_t value, int32_t file) { return Enter(__func__), FileOf(file)->disk[which] = value, 0; }
int VntFileDiskPropGet(int32_t which, uint32_t* value, int32_t file) { return Enter(__func__), *value = FileOf(file)->disk[which], 0; }

int VntFileGetObjCnt(int32_t* count, int32_t file)
{
    Enter(__func__);
    *count = 0;
    /* Counts the objects of the whole file that exist at the pending level, whether or not they
       are in the buffer. */
    for (int i = 0; i < FileOf(file)->objectCount; i++)
        *count += FileOf(file)->objects[i].exists[kPending];
    return 0;
}
int VntFileGetObjPathA(char** text, int32_t file, int32_t index)
{
    Enter(__func__);
    /* The index skips objects that don't exist at the pending level. If it is too high, the text
       remains untouched. */
    for (int i = 0; i < FileOf(file)->objectCount; i++)
        if (FileOf(file)->objects[i].exists[kPending] && !index--)
            *text = strdup(FileOf(file)->objects[i].path);
    return 0;
}
int VntFileGetObjIdFromPathA(const char* path, int32_t file, int32_t* object)
{
    Enter(__func__);
    const int i = Find(FileOf(file), path);
    /* The number given out is an index into objects and fits VntFilePropGetIdByNameA, not the
       routines that expect a place in the buffer. For an unknown path it stays as the caller set
       it. */
    if (i >= 0 && FileOf(file)->objects[i].exists[kPending])
        *object = i;
    return 0;
}
int VntFilePropGetIdByNameA(const char* name, int32_t* property, int32_t file, int32_t object)
{
    return Enter(__func__), *property = FindProperty(&FileOf(file)->objects[object], name), 0;
}

/* -- The buffer */

int VntFileBufIsTransactionPending(int32_t file) { return Enter(__func__), FileOf(file)->isPending; }
/* The answer is the return value itself, not an error code. */
int VntFileBufHasPathUpdate(int32_t file) { return Enter(__func__), FileOf(file)->hasNewPath; }
int VntFileBufErrorSet(int32_t err, int32_t file) { return Enter(__func__), FileOf(file)->error = err, 0; }
int VntFileBufErrorGet(int32_t* err, int32_t file) { return Enter(__func__), *err = FileOf(file)->error, 0; }
int VntFileBufClear(int32_t file)
{
    Enter(__func__);
    EmptyBuffer(FileOf(file));
    /* Going back to the pending level removes new values, properties and objects that were never
       flushed. */
    Move(FileOf(file), kPending, kBuffered);
    return 0;
}
int VntFileBufFlush(int32_t mode, int32_t number)
{
    Enter(__func__);
    File* file = FileOf(number);
    if (file->isReadOnly)
        Throw(kReadOnly);
    /* Each call moves data by one level. Buffered data must first be flushed with kVntKeep, and
       another mode then commits what is pending. */
    Move(file, mode == kVntKeep ? kBuffered : kPending, mode == kVntKeep ? kPending : kCommitted);
    file->isPending = mode == kVntKeep;
    if (mode == kVntToDisk) {
        /* Appends a new description behind the values; later values follow it, and the next Save
           writes another at the end. */
        Save(file);
        if (fflush(file->stream))
            Throw(kBroken);
    }
    return 0;
}
int VntFileBufFilterClear(int32_t file)
{
    Enter(__func__);
    while (FileOf(file)->filterCount)
        free(FileOf(file)->filters[--FileOf(file)->filterCount].text);
    return 0;
}
int VntFileBufFilterAddA(const char* text, int32_t mode, int32_t number)
{
    Enter(__func__);
    File* file = FileOf(number);
    /* There is room for 64 filters, so the list must be cleared before it gets longer. */
    file->filters[file->filterCount].text = strdup(text);
    file->filters[file->filterCount++].mode = mode;
    return 0;
}
int VntFileBufIteratorSet(int32_t mode, const char* groupPath, int32_t file)
{
    Enter(__func__);
    free(FileOf(file)->group);
    FileOf(file)->group = groupPath ? strdup(groupPath) : 0;
    return 0;
}
int VntFileBufIteratorGroupPathGet(char** text, int32_t number)
{
    Enter(__func__);
    const File* file = FileOf(number);
    /* The text must be null on entry, as the loop stops once it is set. A group set by the caller
       is returned only if the file has some group; otherwise the first one found is the answer. */
    for (int i = 0; i < file->objectCount && !*text; i++)
        if (file->objects[i].kind == kVntGroup)
            *text = strdup(file->group ? file->group : file->objects[i].path);
    return 0;
}
int VntFileBufIteratorGroupSetActiveStatus(int32_t active, int32_t file) { return Enter(__func__), 0; }

static int IsOfGroup(const Object* object, const char* group)
{
    const size_t length = strlen(group);
    /* The name must be followed by the end or a bar: "ab" fits "|ab" and "|ab|x" but not "|abc".
       The comparison before ensures that the path is long enough to look there. */
    return object->kind != kVntFileObject && !strncmp(object->path + 1, group, length) && (!object->path[length + 1] || object->path[length + 1] == '|');
}
static int IsWanted(const File* file, const Object* object)
{
    /* Without filters all objects are wanted; with several, one match is enough. */
    int found = !file->filterCount;
    for (int i = 0; i < file->filterCount; i++) {
        const char* text = file->filters[i].text;
        const int isChannel = object->kind == kVntChannel;
        switch (file->filters[i].mode) {
        case kVntThisPath: found |= !strcmp(object->path, text); break;
        case kVntGroupNamed: found |= IsOfGroup(object, text); break;
        case kVntChannelNamed: found |= isChannel && !strcmp(LastName(object->path), text); break;
        case kVntChannelsOfGroup: found |= isChannel && IsOfGroup(object, text); break;
        }
    }
    return found;
}
int VntFileBufRead(int32_t mode, uint32_t* flags, int32_t number)
{
    Enter(__func__);
    File* file = FileOf(number);
    int channels = 0;
    for (int i = 0; i < file->objectCount; i++) {
        const Object* object = &file->objects[i];
        /* Channels are counted just if they exist and are wanted. When only the first channel is
           asked for, the later ones are skipped, but groups still enter the buffer. */
        if (object->exists[kBuffered] && IsWanted(file, object) && (object->kind != kVntChannel || !channels++ || mode != kVntReadFirstChannel))
            Use(file, i);
    }
    const char* first = file->filterCount && mode >= kVntReadAllChannels ? file->filters[0].text : "";
    /* A filter names a channel if it has a bar after its first character or is a channel's name.
       If no such channel turned up, groups alone must not look like a result. */
    if (!channels && (strrchr(first, '|') > first || (*first && file->filters[0].mode == kVntChannelNamed)))
        EmptyBuffer(file); /* the group alone wasn't asked for */
    *flags = 1;
    return 0;
}
int VntFileBufGetObjCnt(int32_t* count, int32_t file) { return Enter(__func__), *count = FileOf(file)->bufferCount, 0; }
int VntFileBufGetFirstObjId(int32_t* object, int32_t file) { return Enter(__func__), *object = FileOf(file)->bufferCount ? 0 : -1, 0; }
int VntFileBufGetNextObjId(int32_t* next, int32_t file, int32_t object)
{
    /* The numbers are places in the buffer, so the next one is simply one higher; -1 ends the
       walk. */
    return Enter(__func__), *next = object + 1 < FileOf(file)->bufferCount ? object + 1 : -1, 0;
}
int VntFileBufGetObjPathA(char** text, int32_t file, int32_t object) { return Enter(__func__), *text = strdup(ObjectOf(file, object)->path), 0; }

/* -- Objects and their values */

int VntObjCreateExA(const char* path, int32_t kind, int32_t file, int32_t* object) { return Enter(__func__), *object = Ensure(file, path, kind), 0; }
int VntObjCreateOrGetExA(const char* path, int32_t kind, int32_t file, int32_t* object) { return Enter(__func__), *object = Ensure(file, path, kind), 0; }
int VntObjCreateOrGetA(const char* path, int32_t file, int32_t* object)
{
    /* The kind follows from the path: "|" is the file, "|g" a group and "|g|c" a channel. */
    return Enter(__func__), *object = Ensure(file, path, !path[1] ? kVntFileObject : strchr(path + 1, '|') ? kVntChannel : kVntGroup), 0;
}
int VntObjGetType(int32_t* kind, int32_t file, int32_t object) { return Enter(__func__), *kind = ObjectOf(file, object)->kind, 0; }
int VntObjRawGetType(int32_t* type, int32_t file, int32_t object) { return Enter(__func__), *type = ObjectOf(file, object)->type, 0; }
int VntObjRawMinBufSizeSet(uint32_t value, int32_t file, int32_t object) { return Enter(__func__), ObjectOf(file, object)->minimum = value, 0; }
int VntObjRawMinBufSizeGet(uint32_t* value, int32_t file, int32_t object) { return Enter(__func__), *value = ObjectOf(file, object)->minimum, 0; }
int VntObjRawGetCntAll(uint64_t* count, int32_t file, int32_t object) { return Enter(__func__), *count = ObjectOf(file, object)->count[kBuffered], 0; }

static unsigned CountFrom(const Object* object, uint64_t offset, uint64_t wanted)
{
    /* An offset behind the end leaves 0 instead of wrapping around. With 10 values, offset 8 and 5
       wanted, 2 are left. */
    const uint64_t left = offset < object->count[kBuffered] ? object->count[kBuffered] - offset : 0;
    return left < wanted ? left : wanted;
}
int VntObjRawGetCntIM(uint64_t* count, uint64_t offset, int32_t one, int32_t file, int32_t object, int32_t alsoOne)
{
    /* The count is input and output: it brings the number wanted and returns how many of them
       exist. */
    return Enter(__func__), *count = CountFrom(ObjectOf(file, object), offset, *count), 0;
}

int VntObjRawSet(int32_t type, uint32_t count, const void* values, int32_t file, int32_t object)
{
    /* The values go to the file at once, even though they count as buffered; until they are
       committed, no description includes them. */
    return Enter(__func__), AddValues(FileOf(file), ObjectOf(file, object), type, count, values), 0;
}
int VntObjRawSetStringA(int32_t type, uint32_t count, const char* const* texts, const uint32_t* lengths, int32_t file, int32_t object)
{
    Enter(__func__);
    Text* to = AddTexts(ObjectOf(file, object), count);
    for (unsigned i = 0; i < count; i++) {
        to[i] = (Text){lengths[i], calloc(lengths[i] + 1, 1)};
        /* A null text has to come with a length of 0. */
        memcpy(to[i].text, texts[i] ? texts[i] : "", lengths[i]);
    }
    return 0;
}
/* Just notes how many values will come and how far apart they are. VntSgmtRawSet then takes the
   data for all objects noted this way. */
int VntObjSetIdx(int32_t type, int32_t minusOne, int32_t one, uint64_t values, uint32_t scanBytes, int32_t file, int32_t number)
{
    Enter(__func__);
    Object* object = ObjectOf(file, number);
    object->type = type;
    object->scans = values, object->scanBytes = scanBytes;
    return 0;
}
int VntSgmtRawSet(int32_t type, uint32_t bytes, const void* data, int32_t number, int32_t isCopy)
{
    Enter(__func__);
    const char* column = data;
    for (int i = 0; i < FileOf(number)->bufferCount; i++) {
        Object* object = ObjectOf(number, i);
        if (!object->scans)
            continue;
        const unsigned size = SizeOf(type);
        char* values = malloc(object->scans * size);
        /* The data hold one scan after the other. For two channels of 8 bytes and scans of 16, the
           first takes its values from 0, 16 and 32, the second from 8, 24 and 40. */
        for (unsigned scan = 0; scan < object->scans; scan++)
            memcpy(values + scan * size, column + scan * object->scanBytes, size);
        AddValues(FileOf(number), object, type, object->scans, values);
        free(values);
        column += size;
        /* The note is used up, so the next call doesn't write to this object unless it is set
           again. */
        object->scans = 0;
    }
    return 0;
}
int VntFileBufReadMulti(void** places, int32_t zero, uint64_t offset, uint32_t count, int32_t number)
{
    Enter(__func__);
    for (int i = 0; i < FileOf(number)->bufferCount; i++) {
        const Object* object = ObjectOf(number, i);
        /* The highest count stands for all values from the offset on. */
        const unsigned there = CountFrom(object, offset, count == (uint32_t)-1 ? (uint64_t)-1 : count);
        /* A place is used up just by a channel that has numbers to deliver, so the caller's list
           must leave out the others. */
        if (object->kind == kVntChannel && object->type != kVntString && there)
            ReadValues(FileOf(number), object, offset, there, *places++);
    }
    return 0;
}
int VntObjRawGetString64A(char*** texts, uint32_t** lengths, uint64_t first, uint32_t* count, int32_t file, int32_t number, int32_t one)
{
    Enter(__func__);
    const Object* object = ObjectOf(file, number);
    const Text* from = object->texts + first;
    /* The -1 becomes the highest 64-bit number, so this is all that is left. It is stored as 64
       bits, so count must point to 8 bytes. */
    const unsigned there = CountFrom(object, first, -1);
    *(uint64_t*)count = there;
    *texts = malloc(there * sizeof(char*) + 1);
    *lengths = malloc(there * sizeof(uint32_t) + 1);
    /* Each text is an allocation of its own, as are the two lists, so the caller has to free them
       one by one. */
    for (unsigned i = 0; i < there; i++) {
        (*texts)[i] = memcpy(malloc(from[i].length + 1), from[i].text, from[i].length + 1);
        (*lengths)[i] = from[i].length;
    }
    return 0;
}

/* -- Properties */

int VntObjGetPropCnt(int32_t* count, int32_t file, int32_t number)
{
    Enter(__func__);
    const Object* object = ObjectOf(file, number);
    *count = 0;
    /* Counts the same properties that FindProperty numbers, so valid indexes run from 0 to one
       below this count. */
    for (int i = 0; i < object->propertyCount; i++)
        *count += object->properties[i].values[kBuffered] != 0;
    return 0;
}
int VntPropGetIdByNameA(const char* name, int32_t* property, int32_t file, int32_t object)
{
    return Enter(__func__), *property = FindProperty(ObjectOf(file, object), name), 0;
}
int VntPropGetInfoA(char** name, int32_t* type, int32_t file, int32_t object, int32_t property)
{
    Enter(__func__);
    const Property* found = PropertyAt(ObjectOf(file, object), property);
    *type = found->values[kBuffered]->type;
    *name = strdup(found->name);
    return 0;
}
int VntPropGetA(void* value, int32_t file, int32_t object, int32_t property)
{
    Enter(__func__);
    const Value* found = PropertyAt(ObjectOf(file, object), property)->values[kBuffered];
    /* A string is returned as a pointer to a new copy that the caller frees; other values are
       copied right into the caller's memory, which must have room for their type. */
    if (found->type == kVntString)
        *(char**)value = strdup(found->bytes);
    else
        memcpy(value, found->bytes, found->size);
    return 0;
}
int VntPropSetA(const char* name, int32_t type, const void* value, int32_t file, int32_t object)
{
    return Enter(__func__), SetProperty(ObjectOf(file, object), name, type, value), 0;
}

/* -- Names */

int VntCreateObjPathEx(char* path, const char* group, int32_t groupLength, const char* channel, int32_t channelLength)
{
    Enter(__func__);
    *path++ = '|';
    memcpy(path, group ? group : "", groupLength);
    path += groupLength;
    /* Without a channel the path ends with the group. "g" and "ch" make "|g|ch". */
    if (channel) {
        *path++ = '|';
        memcpy(path, channel, channelLength);
    }
    /* No terminator is written, so the caller must pass cleared memory or know the length. */
    return 0;
}
/* Takes what stands between the first bar and the next one or the end, so "|g|c" gives "g" and "|"
   an empty text. */
int VntGroupNameFromObjPathA(char** text, const char* path) { return Enter(__func__), *text = strndup(path + 1, strcspn(path + 1, "|")), 0; }
int VntChannelNameFromObjPathA(char** text, const char* path)
{
    /* A second bar marks a channel; for a group or the file the name is empty. */
    return Enter(__func__), *text = strdup(strchr(path + 1, '|') ? LastName(path) : ""), 0;
}
int VntMemFree(void* memory) { return Enter(__func__), free(memory), 0; }

/* -- Raw values */

int VntAdvIsFileAsync(int32_t* isAsync, int32_t file) { return Enter(__func__), *isAsync = 0, 0; }
int VntAdvReserveFileSize(uint64_t bytes, int32_t flag, int32_t file) { return Enter(__func__), 0; }
int VntAdvFlushBufedMetaData(int32_t mode, int32_t file)
{
    Enter(__func__);
    /* Both steps are made at once and in this order, so buffered data become committed. The
       description is still written later, by Save. */
    Move(FileOf(file), kBuffered, kPending);
    Move(FileOf(file), kPending, kCommitted);
    return 0;
}
int VntAdvSetNextFilePos(uint64_t position, int32_t mode, int32_t forWriting, int32_t file, int32_t object)
{
    Enter(__func__);
    /* The position counts values of the object's type and is turned into bytes. Position 10 with 4
       bytes each is 40, but with just 24 bytes stored it becomes 24. */
    const unsigned place = position * SizeOf(ObjectOf(file, object)->type);
    *(forWriting ? &FileOf(file)->writePlace : &FileOf(file)->readPlace) = place < FileOf(file)->rawSize ? place : FileOf(file)->rawSize;
    return 0;
}
int VntAdvGetReadBufSize(uint32_t* bytes, int32_t file) { return Enter(__func__), *bytes = FileOf(file)->rawSize - FileOf(file)->readPlace, 0; }
int VntAdvWriteRawData(const void* data, uint32_t bytes, int32_t zero, int32_t number)
{
    Enter(__func__);
    File* file = FileOf(number);
    /* The memory grows just for what goes beyond its end: 8 bytes at place 20 of 24 make it 28.
       Writing inside replaces bytes and leaves the size alone. */
    if (file->writePlace + bytes > file->rawSize)
        file->raw = realloc(file->raw, file->rawSize = file->writePlace + bytes);
    memcpy(file->raw + file->writePlace, data, bytes);
    file->writePlace += bytes;
    return 0;
}
int VntAdvReadRawData(void* data, uint32_t bytes, int32_t zero, int32_t number)
{
    Enter(__func__);
    /* The caller must not ask for more than VntAdvGetReadBufSize reports, as nothing here limits
       the number. */
    memcpy(data, FileOf(number)->raw + FileOf(number)->readPlace, bytes);
    FileOf(number)->readPlace += bytes;
    return 0;
}
