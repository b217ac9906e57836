// Amalgamations: files with several pieces, each of which has a link object of its own. A piece's name is the
// amalgamation's name followed by the piece's own, and its path continues into the amalgamation file. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"

bool IsAmalgamationFileName(const std::string& name);
bool IsAmalgamationPieceName(const QualifiedName& name);
inline bool IsAmalgamationPieceIdentity(const LinkIdentity& identity) { return IsAmalgamationPieceName(identity.GetName()); }

// Returns kArgErr if `out` is null, and kFailureErr if the name isn't that of a piece.
[[nodiscard]] MgErr ComputeAmalgamatorName(const QualifiedName& piece, QualifiedName* out);
// These return the empty identity after an error.
LinkIdentity ComputeAmalgamatorIdentity(const LinkIdentity& piece);
LinkIdentity ComputePieceIdentity(const PathRef& amalgamation, const LinkIdentity& piece);  // identity of the piece in that amalgamation

// Renames the amalgamation in a piece's identity after its file. Other identities don't change.
[[nodiscard]] MgErr NormalizePieceIdentityForFile(LinkIdentity* identityInOut);
