// Amalgamations: files with several pieces, each a link object of its own. A piece is named by its amalgamation's name and
// its own, and its path runs into the amalgamation. Main thread.
#pragma once
#include "linker/graph/LinkIdentity.h"

bool IsAmalgamationFileName(const std::string& name);
bool IsAmalgamationPieceName(const QualifiedName& name);
inline bool IsAmalgamationPieceIdentity(const LinkIdentity& identity) { return IsAmalgamationPieceName(identity.GetName()); }

// kArgErr: null; kFailureErr: not a name of a piece.
[[nodiscard]] MgErr ComputeAmalgamatorName(const QualifiedName& piece, QualifiedName* out);
// The empty identity after an error.
LinkIdentity ComputeAmalgamatorIdentity(const LinkIdentity& piece);
LinkIdentity ComputePieceIdentity(const PathRef& amalgamation, const LinkIdentity& piece);  // the piece, as it lies there

// Names the amalgamation as its file is named. Others stay as they are.
[[nodiscard]] MgErr NormalizePieceIdentityForFile(LinkIdentity* identityInOut);
