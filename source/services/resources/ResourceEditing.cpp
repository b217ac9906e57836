#include "services/resources/ResourceEditing.h"
#include "core/JQExcept.h"
#include "core/memory/AutoDeletor.h"
#include "files/manager/ReplaceFile.h"
#include "loading/containers/Containers.h"
#include "text/strings/StringUtils.h"
#include <memory>

// -- Reading

static MgErr Open(ConstPath path, FileOpenMode mode, int32_t* refnum)
{
    const MgErr err = ROpenFile(path, mode, refnum, nullptr, nullptr);
    if (!err || FindContainerKind(PathRef(path)) != kInPackedLibrary)
        return err;
    return FindPlace(PathRef(path), nullptr).Open(refnum) ? err : kNoErr;
}

static uint32_t SizeFor(int32_t count) { return uint32_t(sizeof(int32_t) + count * sizeof(ResourceRecord)); }

static ResourceRecord* AddRecord(ResourceRecords*** list)
{
    constexpr int32_t kMore = 256;
    const int32_t count = *list ? (**list)->count : 0;
    if (!*list || DSGetHandleSize(*list) < SizeFor(count + 1))
        OrThrow(DSSetHandleSizeOrNewHandle(list, SizeFor(count + kMore)));
    (**list)->count = count + 1;
    ResourceRecord* const record = (**list)->records + count;
    *record = {};
    return record;
}

static void Load(ResFile* file, _ResourceType type, int32_t index, ResourceRecords*** list)
{
    Resource* resource = nullptr;
    uint8_t name[256] = {};
    int32_t id = 0;
    OrThrow(file->RGetInd(type, index, &resource));
    OrThrow(resource->RGetInfo(&id, nullptr, name));
    LStrHandle itsName = nullptr, data = nullptr;
    OrThrow(PToLHStr(name, &itsName));
    ResourceRecord* const record = AddRecord(list);
    *record = {type, id, itsName, nullptr};
    OrThrow(SetLStrHandleText(&data, resource->GetData(), resource->GetSize()));
    record->data = data;
}

MgErr REdLoadResFile(ConstPath path, ExtendedList* list, ResOpenMode openMode)
{
    int32_t refnum = 0;
    if (const MgErr err = Open(path, openMode, &refnum))
        return err;
    const MgErr err = CodeOf([&] {
        ResFile* const file = RGetResFile(refnum);
        int32_t types = 0;
        OrThrow(file->RCountTypes(&types));
        for (int32_t t = 1; t <= types; t++) {
            _ResourceType type = 0;
            int32_t count = 0;
            OrThrow(file->RGetIndType(&type, t));
            OrThrow(file->RCount(type, &count));
            for (int32_t i = 1; i <= count; i++)
                Load(file, type, i, list);
        }
    });
    const MgErr closed = RCloseFile(refnum);
    return err ? err : closed;
}

// -- Writing

static MgErr Save(ResFile* file, const ResourceRecord& record)
{
    uint8_t name[256] = {};
    if (record.name)
        LToPStr(*record.name, name);
    return file->RAddPtr(record.data ? LHStrBuf(record.data) : name, LHStrLen(record.data), record.type, record.id, name[0] ? name : nullptr);
}

// Collects the whole contents of the resource file in memory.
static MgErr Collect(OrNull<const ResourceRecords* const*> list, QuadChar fileCode, UHandle* contents)
{
    ResFile* made = nullptr;
    if (const MgErr err = ResFileFactory::RCreateMemFile(&made, MakeQuadChar("KTWQ"), fileCode))
        return err;
    const std::unique_ptr<ResFile> file(made);
    MgErr err = kNoErr;
    for (int32_t i = 0; list && i < (*list)->count && !err; i++)
        err = Save(file.get(), (*list)->records[i]);
    if (!err)
        err = file->RGetMemFileHandle(contents);
    const MgErr closed = file->RCloseFile();
    return err ? err : closed;
}

MgErr REdSaveResFile(ConstPath path, OrNull<ResourceRecords**> list, QuadChar fileCode)
{
    if (FExists(path))
        return kExistsErr;
    AutoDSHandle<UHandle> contents;
    if (const MgErr err = Collect(list, fileCode, contents.Slot()))
        return err;
    return CodeOf([&] {
        FileReplacement file(path);
        MgErr err = file.Error();
        if (!err)
            err = FMWrite(file.Stream(), int32_t(DSGetHandleSize(contents)), nullptr, *contents.Get());
        if (!err)
            err = FFlush(file.Stream());
        return err ? err : file.FinishAsNew();
    });
}
