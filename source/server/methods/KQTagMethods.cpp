// Named values that clients attach to a unit.
#include "server/methods/KQMethodTable.h"
#include "types/core/variants/TagDataTable.h"
#include "units/Gexon.h"
#include <algorithm>

// A clone shares the values of its original.
static TagDataTable*& TagsOf(const KQMethodCall& call) { return call.unit.GetOriginal()->m_tagData; }

static MgErr Delete(const KQMethodCall& call)
{
    TagDataTable* const tags = TagsOf(call);
    call.Give(0, uint32_t(tags && tags->DeleteElement(call.Text(1))));
    return kNoErr;
}

static MgErr Change(const KQMethodCall& call)
{
    TagDataTable* const tags = TagsOf(call);
    const bool exists = tags && tags->Find(call.Text(1)) >= 0;
    const MgErr err = exists ? tags->Set(call.Text(1), nullptr, call.Value<JqVariant*>(2)) : kNoErr;
    call.Give(0, uint32_t(exists && !err));
    return err;
}

static MgErr SetFlag(const KQMethodCall& call)
{
    TagDataTable* const tags = TagsOf(call);
    call.Give(0, uint32_t(tags && tags->SetUserWord(call.Text(1), call.Value<uint8_t>(2))));
    return kNoErr;
}

static MgErr DeleteAll(const KQMethodCall& call)
{
    TagDataTable*& tags = TagsOf(call);
    call.Give(0, uint32_t(tags ? tags->DeleteAll() : 0));
    delete std::exchange(tags, nullptr);
    return kNoErr;
}

static MgErr Set(const KQMethodCall& call)
{
    TagDataTable*& tags = TagsOf(call);
    if (!tags)
        tags = new TagDataTable;
    const uint32_t flag = call.Value<uint8_t>(3);
    const MgErr err = tags->Set(call.Text(1), &flag, call.Value<JqVariant*>(2), call.VariantPlace(4));
    call.GiveFlag(0, !err);
    return err;
}

static MgErr Get(const KQMethodCall& call)
{
    static const TagDataTable kNone;
    const TagDataTable* const tags = TagsOf(call);
    int32_t found = 0;
    uint32_t flag = 0;
    const MgErr err = (tags ? *tags : kNone).Get(call.Text(1), &found, &flag, call.VariantPlace(3));
    call.GiveFlag(0, found);
    call.GiveFlag(2, flag != 0);
    return err;
}

static MgErr Take(const KQMethodCall& call)
{
    TagDataTable* const tags = TagsOf(call);
    call.GiveFlag(0, tags && tags->DeleteElement(call.Text(1), nullptr, call.VariantPlace(2)));
    return kNoErr;
}

static MgErr GetNames(const KQMethodCall& call)
{
    if (!call.Has(1))
        return kNoErr;
    const TagDataTable* const tags = TagsOf(call);
    const std::vector<std::string> names = tags ? tags->GetNames() : std::vector<std::string>();
    call.Cell(1).PutTexts(names);
    call.GiveFlag(0, !names.empty());
    return kNoErr;
}

std::span<const KQMethod> KQTagMethods()
{
    static constexpr KQMethod kTable[] = {
        {1033, "Delete tag", Takes<GetuL, GetStringTD>, Delete},
        {1034, "Change tag", Takes<GetuL, GetStringTD, GetJqVariantTD>, Change},
        {1035, "Set a tag's flag", Takes<GetuL, GetStringTD, GetBoolTD>, SetFlag},
        {1036, "Delete all tags", Takes<GetuL>, DeleteAll},
        {1037, "Set tag", Takes<GetBoolTD, GetStringTD, GetJqVariantTD, GetBoolTD, Out<GetJqVariantTD>>, Set},
        {1038, "Get tag", Takes<GetBoolTD, GetStringTD, Out<GetBoolTD>, Out<GetJqVariantTD>>, Get},
        {1039, "Take tag", Takes<GetBoolTD, GetStringTD, Out<GetJqVariantTD>>, Take},
        {1107, "Names of the tags", Takes<GetBoolTD, Out<GetStr1DTD>>, GetNames},
    };
    static_assert(std::ranges::is_sorted(kTable, {}, &KQMethod::number));
    return kTable;
}
