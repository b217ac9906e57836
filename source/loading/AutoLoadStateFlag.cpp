/*
 * On destruction, puts back just those flags that were given to Save, and leaves changes to others
 * alone.
 */
#include "loading/AutoLoadStateFlag.h"

// With flags 0b111, saved bits 0b011 and old values 0b001, the result is 0b101.
AutoLoadStateFlag::~AutoLoadStateFlag() { m_flags.bits = (m_flags.bits & ~m_saved.bits) | m_savedValues.bits; }

void AutoLoadStateFlag::Save(LoadStateFlags flags)
{
    if (m_saved.Has(flags.bits)) {
        DBG_REPORT(kDWarn, "misuse of AutoFlag");
        return;
    }
    m_saved.Set(flags.bits);
    m_savedValues.Set(m_flags.bits & flags.bits);
}
