#include "units/PieceNames.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"

bool IsAmalgamationFileName(const std::string& name) { return PathRef::GetTypeFromExtension(name) == MakeQuadChar("JQSC"); }

bool IsAmalgamationPieceName(const QualifiedName& name)
{
    return name.GetNumParts() >= 2 && IsAmalgamationFileName(name.GetPart(name.GetNumParts() - 2));
}

MgErr ComputeAmalgamatorName(const QualifiedName& piece, QualifiedName* out)
{
    if (!out)
        return kArgErr;
    if (piece.GetNumParts() < 2) {
        DBG_REPORT(kDWarn, "Being asked to compute amalgamator piece identity on non-piece format name " << piece);
        return kFailureErr;
    }
    return CodeOf([&] {
        *out = piece;
        out->RemovePart(out->GetNumParts() - 1);
    });
}

template <class Compute> static LinkIdentity IdentityOrEmpty(Compute compute)
{
    LinkIdentity identity;
    return CodeOf([&] { identity = compute(); }) ? LinkIdentity::GetEmptyLinkIdentity() : identity;
}

LinkIdentity ComputeAmalgamatorIdentity(const LinkIdentity& piece)
{
    return IdentityOrEmpty([&] {
        QualifiedName name;
        OrThrow(ComputeAmalgamatorName(piece.GetName(), &name));
        const PathRef path = piece.GetRawPath()->Parent();
        return LinkIdentity::LinkIdentityOrEmptyPath(name, piece.GetContext(), &path);
    });
}

LinkIdentity ComputePieceIdentity(const PathRef& amalgamation, const LinkIdentity& piece)
{
    return IdentityOrEmpty([&] {
        PathRef path = amalgamation;
        if (path.IsValid())
            OrThrow(path.TryAppend(piece.FileName()));
        return LinkIdentity::LinkIdentityWithPathOrEmpty(piece, &path);
    });
}

MgErr NormalizePieceIdentityForFile(LinkIdentity* identityInOut)
{
    if (!IsAmalgamationPieceIdentity(*identityInOut) || !identityInOut->GetPath())
        return kNoErr;
    return CodeOf([&] {
        QualifiedName name = identityInOut->GetName();
        const int32_t place = name.GetNumParts() - 2;
        name.RemovePart(place);
        OrThrow(name.InsertPart(identityInOut->GetPath()->ItemAt(-2), place));
        OrThrow(identityInOut->SetName(name));
    });
}
