/*
 * Hands out the flag bits from kFirstDynamicFlag up as temporary marks for traversals.
 * AutoLinkObjFlags collects its bits in a mask through AllocDynFlag, and its destructor gives them
 * back. The static masks record which bits are taken and of which kind, for all scopes together.
 */
#include "linker/graph/LinkFlags.h"
#include "core/DebugStream.h"
#include "linker/graph/LinkObj.h"
#include <bit>

uint64_t LinkObj::m_usedDynFlags;
uint64_t LinkObj::m_persistentDynFlags;
uint64_t LinkObj::m_transientDynFlags;

uint64_t LinkObj::AllocDynFlag(AutoLinkObjFlags::Kind kind)
{
    // Takes the lowest free bit: with 29 and 30 in use, two ones are counted and the result is 31.
    // With all 35 in use it is 64, which is out of range.
    const int32_t bit = kFirstDynamicFlag + std::countr_one(m_usedDynFlags >> kFirstDynamicFlag);
    if (bit > 63) {
        DBG_REPORT(kDAbort, "used too many dynamic flags");
        return 0;
    }
    const uint64_t flag = 1ull << bit;
    m_usedDynFlags |= flag;
    if (kind == AutoLinkObjFlags::kPersistent)
        m_persistentDynFlags |= flag;
    else if (kind == AutoLinkObjFlags::kTransient)
        m_transientDynFlags |= flag;
    return flag;
}

void LinkObj::ReleaseDynFlags(LinkObjFlags flags)
{
    // Cleared before the bits become free, so that the next scope to reserve them finds no old
    // marks.
    ClearFlagsOnAllLinkObjs(flags);
    m_usedDynFlags &= ~flags;
    m_persistentDynFlags &= ~flags;
    m_transientDynFlags &= ~flags;
}

AutoLinkObjFlags::AutoLinkObjFlags(int32_t count, Kind kind)
    : AutoLinkObjFlags(count, kind == kPersistent ? ~0ull : 0, kind == kTransient ? ~0ull : 0)
{
}

void AutoLinkObjFlags::Reserve(int32_t count, uint64_t persistentBits, uint64_t transientBits)
{
    if (count < 0)
        DBG_REPORT(kDWarn, "bad number of flags to reserve");
    for (int32_t i = 0; i < count; i++, persistentBits >>= 1, transientBits >>= 1) {
        if (persistentBits & transientBits & 1)
            DBG_REPORT(kDWarnInternal, "Persistent and transient bits both set. Persistence will trump transience.");
        m_mask |= LinkObj::AllocDynFlag(persistentBits & 1 ? kPersistent : transientBits & 1 ? kTransient : kNeither);
    }
}

uint64_t AutoLinkObjFlags::Flag(int32_t i) const
{
    // With bits 29 to 31 reserved, this is bit 29; i = 2 gives bit 31, and i = 3 gives 0.
    const uint64_t firstOfEachRow = m_mask & ~(m_mask << 1);
    return firstOfEachRow << i & m_mask;
}

AutoLinkObjFlags::~AutoLinkObjFlags()
{
    if (m_mask)
        LinkObj::ReleaseDynFlags(m_mask);
}
