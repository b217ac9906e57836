// Reports stored values that don't fit their classes. Each function returns the error that the caller should return.
#pragma once
#include "classes/data/ClassMutation.h"

struct ClassDataProblems {
    MgErr NotOfExpectedClass(const LinkIdentity& expected, const std::string& stored) const;
    MgErr NoHistory(const LinkIdentity& cls, const LibVersion& stored) const;
    MgErr UnknownVersion(const LinkIdentity& cls, const LibVersion& now, const MutationHistory& history, uint8_t nameIndex,
                         const LibVersion& stored) const;
    MgErr Mismatch(const LinkIdentity& cls) const;

    const bool loadedClassesOnly;
};
