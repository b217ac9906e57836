#include "host/downloads/HierarchySignature.h"
#include "core/JQExcept.h"
#include "core/digests/Digest.h"
#include "text/strings/LString.h"
#include "units/CallerCalleeIter.h"
#include <algorithm>
#include <array>
#include <cstring>
#include <set>

using Signature = std::array<uint8_t, 16>;

// Collects a unit and all that it calls. Uses a list instead of recursion, because chains of calls can have any length.
static std::set<Gexon*> Hierarchy(Gexon* top)
{
    std::set<Gexon*> all = {top};
    for (std::vector<Gexon*> open = {top}; !open.empty();) {
        Gexon* const unit = open.back();
        open.pop_back();
        for (CalleeListIter callees(unit, true); Gexon* callee = callees.GetKQ(); callees.NextKQ())
            if (all.insert(callee).second)
                open.push_back(callee);
    }
    return all;
}

static Signature SignatureOf(const Gexon* unit, int32_t kind)
{
    const JQGuidType guid = GetKQSignature(unit, kind);
    Signature bytes;
    std::memcpy(bytes.data(), &guid, bytes.size());
    return bytes;
}

// Computes one signature from those of all units. The set is sorted, so the order in which units call each other doesn't matter.
static Signature Digest(const std::set<Signature>& signatures)
{
    std::vector<uint8_t> bytes;
    for (const Signature& signature : signatures)
        bytes.insert(bytes.end(), signature.begin(), signature.end());
    MD5Digest digest;
    ComputeScrambledMD5(&digest, bytes.data(), uint32_t(bytes.size()));
    Signature clear;
    RevealScrambledDigest(&digest, clear.data());
    return clear;
}

MgErr ComputeKQHierarchySignature(Gexon* unit, LStrHandle* out, int32_t kind)
{
    if (!unit || !out)
        return kArgErr;
    return CodeOf([&] {
        std::set<Signature> signatures;
        for (const Gexon* each : Hierarchy(unit))
            signatures.insert(SignatureOf(each, kind));
        const Signature digest = Digest(signatures);
        return SetLStrHandleText(out, digest.data(), int32_t(digest.size()));
    });
}
