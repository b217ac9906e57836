#include "types/catalogue/Recipe.h"
#include "core/lists/GenericList.h"
#include "types/core/descriptors/TDAttributes.h"
#include "types/core/descriptors/TDValueAttributes.h"
#include "types/core/variants/TDJQVariant.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/containers/TDCluster.h"
#include "types/kinds/containers/TDPtr.h"
#include "types/kinds/measurement/TDMeasureData.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/numbers/TDBoolean.h"
#include "types/kinds/refnums/TDJQObjRefnum.h"
#include "types/kinds/texts/TDPath.h"
#include "types/kinds/texts/TDString.h"

namespace recipe {

static TDW NewScalar(NodeKind kind)
{
    switch (kind) {
    case kI16: return TDWInt16(nullptr);
    case kI32: return TDWInt32(nullptr);
    case kU8: return TDWUInt8(nullptr);
    case kU16: return TDWUInt16(nullptr);
    case kU32: return TDWUInt32(nullptr);
    case kU64: return TDWUInt64(nullptr);
    case kSGL: return TDWFloat32(nullptr);
    case kDBL: return TDWFloat64(nullptr);
    case kEXT: return TDWFloatExt(nullptr);
    case kBool: return TDWBoolean(nullptr);
    case kStr: return TDWString(nullptr);
    case kPathname: return TDWPath(nullptr);
    case kTimestamp: return TDWTimestamp(nullptr);
    case kVariant: return TDWJQVariant(nullptr);
    case kPtr: return TDWPtr(nullptr);
    default: return TDW();
    }
}

// Sets the label and checks the descriptor in. Returns null if there is no memory for the
// label: a descriptor without it would be kept for the rest of the run.
static TDR CheckInLabelled(TDW td, OrNull<const char*> label) { return td && !td.SetName(label) ? td.CheckIn() : TDR(); }

namespace {

// Builds a descriptor from a recipe, reading it from start to end. Parts are checked in before they are built in, which saves copying them.
class Reader {
public:
    explicit Reader(std::span<const Node> recipe) : m_at(recipe.data()) {}
    TDR Read()
    {
        const Node& node = *m_at++;
        switch (node.kind) {
        case kTypedef: return ReadNamed(node);
        case kCluster: return ReadCluster(node);
        case kArray: return ReadArray(node);
        case kCopy: return Copied(node);
        case kObjRef: return ReadObjRef(node);
        default: return node.parts ? ReadEnum(node) : CheckInLabelled(NewScalar(node.kind), node.label);
        }
    }

private:
    TDR ReadNamed(const Node& node)
    {
        QualifiedName name;
        MgErr err = node.library ? name.InsertPart(node.library, kListEnd) : kNoErr;
        if (!err)
            err = name.InsertPart(node.label, kListEnd);
        const TDRTypedef source(name, 0);
        TDW td = Read().CloneOrCheckOut();
        return !err && source.GetImpPtr() && !td.SetTypedef(source) ? td.CheckIn() : TDR();
    }

    TDR ReadCluster(const Node& node)
    {
        TDWCluster cluster(nullptr);
        for (int32_t left = node.parts; left > 0; left--)
            if (cluster.AppendEltTD(Read()))
                return TDR();
        return CheckInLabelled(cluster, node.label);
    }

    TDR ReadArray(const Node& node)
    {
        const TDR element = Read();
        return element ? CheckInLabelled(TDWArray(1, element, nullptr), node.label) : TDR();
    }

    static TDR Copied(const Node& node)
    {
        const TDR& source = node.source();
        if (!node.label)
            return source;
        return CheckInLabelled(source.CloneOrCheckOut(), node.label);
    }

    TDR ReadObjRef(const Node& node)
    {
        const TDR contained = node.parts ? Read() : TDR();
        return node.parts && !contained ? TDR() : CheckInLabelled(TDWJQObjRefnum(node.classCode, contained, nullptr), node.label);
    }

    // Returns null unless all names could be stored: an enum without some of them would be kept for the rest of the run.
    TDR ReadEnum(const Node& node)
    {
        TDWEnum items;
        MgErr err = items.Reserve(node.parts);
        for (int32_t left = node.parts; left > 0 && !err; left--)
            err = items.AppendString(m_at++->label);
        const TDREnum stored(items);
        TDWBasicNumeric integer(NewScalar(node.kind));
        return err || !stored.IsValid() || integer.SetEnum(stored) ? TDR() : CheckInLabelled(integer, node.label);
    }

    const Node* m_at;
};

}  // namespace

TDR Build(std::span<const Node> recipe) { return Reader(recipe).Read(); }

}  // namespace recipe
