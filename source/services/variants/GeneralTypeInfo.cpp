#include "services/variants/TypeEditing.h"
#include "core/ResultCodes.h"
#include "files/paths/PathFunctions.h"
#include "types/core/TypeTransforms.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/kinds/refnums/TDPolyKQ.h"
#include "types/kinds/refnums/TDTag.h"

static MgErr CopyTypedef(const TDRTypedef& typedefAttr, TypedefInfo* info)
{
    info->typedefFlags = typedefAttr.GetFlags();
    const MgErr err = CodeOf([&] {
        std::string name;
        const MgErr result = typedefAttr.GetQualifiedName().ToString(name);
        return result ? result : SetLStrHandleText(&info->qualifiedName, name.data(), int32_t(name.size()));
    });
    return err ? kMemErr : kNoErr;
}

MgErr GVariantTDR_GetInfo(JqVariant** slot, int16_t* typeCode, LStrHandle* label, TypedefInfo* typedefInfoInOut)
{
    if (!slot || !typeCode || !label || !typedefInfoInOut)
        return kArgErr;
    const TDR type = TypeInSlot(slot);
    *typeCode = int16_t(type.GetTypeCode());
    MgErr err = type.IsTypedef() ? CopyTypedef(type.GetTypedef(), typedefInfoInOut) : kNoErr;
    if (!err && type.HasName())
        err = PToLHStr(type.GetName(), label);
    if (err) {
        *typeCode = 0;
        DSDisposeHandleAndClear(label);
        DSDisposeHandleAndClear(&typedefInfoInOut->qualifiedName);
    }
    return err;
}

MgErr GVariantTDR_GetTypedefPath(JqVariant** slot, Path* path)
{
    if (!slot || !path)
        return kArgErr;
    const TDR type = TypeInSlot(slot);
    return type.IsTypedef() ? CodeOf([&] { return FPathCpy(*path, type.GetTypedef().GetPath()); }) : kNoErr;
}

int32_t GVariantTDR_ContainsTypeDef(OrNull<JqVariant**> slot) { return TypeInSlot(slot).ContainsTypedef(); }

MgErr GVariantTDR_DisconnectFromTypeDef(JqVariant** slot)
{
    if (!slot)
        return kArgErr;
    if (!*slot)
        return kNoErr;
    return CodeOf([&]() -> MgErr {
        TDR plain;
        RemoveTypeDefs((*slot)->GetType(), &plain);
        return (*slot)->SetContents(nullptr, plain, kKeepAttributes);
    });
}

MgErr GVariantTDR_GetGenericity(JqVariant** slot, Bool32* isGeneric, Bool32* isSemiGeneric)
{
    if (!slot || !isGeneric || !isSemiGeneric)
        return kArgErr;
    const TDR type = TypeInSlot(slot);
    *isGeneric = type.IsGeneric();
    *isSemiGeneric = type.IsSemiGeneric();
    return kNoErr;
}

MgErr GVariantTDR_ModifyGenericity(JqVariant** slot, Bool32 generic)
{
    if (!slot)
        return kArgErr;
    return OrEmpty(slot, ChangeType<TDW>(slot, [&](TDW& td) { return td.SetGenericness(generic != 0); }));
}

static MgErr SetTypedefLink(TDW& td, const TypedefInfo& info)
{
    if (LHStrLen(info.qualifiedName) <= 0)
        return td.ClearTypedef();
    QualifiedName name;
    const MgErr err = name.FromLStr(*info.qualifiedName);
    return err ? err : td.SetTypedef(TDRTypedef(name, info.typedefFlags));
}

MgErr GVariantTDR_ModifyName(FilledSlot slot, OrNull<const char*> label, OrNull<TypedefInfo*> typedefInfo)
{
    if (!HoldsVariant(slot))
        return kArgErr;
    return OrEmpty(slot, ChangeType<TDW>(slot, [&](TDW& td) {
        const MgErr err = td.SetName(label ? label : "");
        return !err && typedefInfo ? SetTypedefLink(td, *typedefInfo) : err;
    }));
}

// These types can't be changed, but callers look up both functions by name.
MgErr GVariantTDR_ModifyString(...) { return kNotImplementedErr; }
MgErr GVariantTDR_ModifyTag(...) { return kNotImplementedErr; }

// Asks a question about the variant's type and stores the answer in *output.
template <class Type, class Output, class Question> static MgErr Ask(JqVariant** slot, Output* output, Question question)
{
    if (!HoldsVariant(slot) || !output)
        return kArgErr;
    const Type type(TypeInSlot(slot));
    *output = Output((type.*question)());
    return type ? kNoErr : kArgErr;
}

MgErr GVariantTDR_GetStringInfo(FilledSlot textSlot, int32_t* size) { return Ask<TDRStringBase>(textSlot, size, &TDRStringBase::GetSize); }
MgErr GVariantTDR_GetTagInfo(FilledSlot tagSlot, int16_t* tagKind) { return Ask<TDRTagBase>(tagSlot, tagKind, &TDRTagBase::GetTagType); }
MgErr GVariantTDR_GetPolyKQInfo(FilledSlot polyKQSlot, int32_t* value) { return Ask<TDRPolyKQ>(polyKQSlot, value, &TDRPolyKQ::GetTimeStamp); }
