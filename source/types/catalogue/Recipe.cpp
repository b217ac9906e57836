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

static TDW NewScalar(NodeKind kind, const char* label)
{
    switch (kind) {
    case kI16: return TDWInt16(label);
    case kI32: return TDWInt32(label);
    case kU8: return TDWUInt8(label);
    case kU16: return TDWUInt16(label);
    case kU32: return TDWUInt32(label);
    case kU64: return TDWUInt64(label);
    case kSGL: return TDWFloat32(label);
    case kDBL: return TDWFloat64(label);
    case kEXT: return TDWFloatExt(label);
    case kBool: return TDWBoolean(label);
    case kStr: return TDWString(label);
    case kPathname: return TDWPath(label);
    case kTimestamp: return TDWTimestamp(label);
    case kVariant: return TDWJQVariant(label);
    case kPtr: return TDWPtr(label);
    default: return TDW();
    }
}

namespace {

// Reads a recipe from its start to its end. Parts are checked in before they are built in, so that nobody copies them.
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
        default: return node.parts ? ReadEnum(node) : NewScalar(node.kind, node.label).CheckIn();
        }
    }

private:
    TDR ReadNamed(const Node& node)
    {
        QualifiedName name;
        MgErr err = node.library ? name.InsertPart(node.library, kListEnd) : kNoErr;
        if (!err)
            err = name.InsertPart(node.label, kListEnd);
        TDW td = Read().CloneOrCheckOut();
        return !err && td && !td.SetTypedef(TDRTypedef(name, 0)) ? td.CheckIn() : TDR();
    }

    TDR ReadCluster(const Node& node)
    {
        TDWCluster cluster(node.label);
        for (int32_t left = node.parts; left > 0; left--)
            if (cluster.AppendEltTD(Read()))
                return TDR();
        return cluster.CheckIn();
    }

    TDR ReadArray(const Node& node)
    {
        const TDR element = Read();
        return element ? TDWArray(1, element, node.label).CheckIn() : TDR();
    }

    static TDR Copied(const Node& node)
    {
        const TDR& source = node.source();
        if (!node.label)
            return source;
        TDW copy = source.CloneOrCheckOut();
        return copy.SetName(node.label) ? TDR() : copy.CheckIn();
    }

    TDR ReadObjRef(const Node& node)
    {
        const TDR contained = node.parts ? Read() : TDR();
        return node.parts && !contained ? TDR() : TDWJQObjRefnum(node.classCode, contained, node.label).CheckIn();
    }

    // An integer without some of its names would be wrong for the rest of the run.
    TDR ReadEnum(const Node& node)
    {
        TDWEnum items;
        MgErr err = items.Reserve(node.parts);
        for (int32_t left = node.parts; left > 0 && !err; left--)
            err = items.AppendString(m_at++->label);
        const TDREnum stored(items);
        TDWBasicNumeric integer(NewScalar(node.kind, node.label));
        return err || !stored.IsValid() || integer.SetEnum(stored) ? TDR() : integer.CheckIn();
    }

    const Node* m_at;
};

}  // namespace

TDR Build(std::span<const Node> recipe) { return Reader(recipe).Read(); }

}  // namespace recipe
