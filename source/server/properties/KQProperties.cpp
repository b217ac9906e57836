#include "server/properties/KQProperties.h"
#include "core/DebugStream.h"
#include "core/JQExcept.h"
#include "server/members/ServedKQ.h"
#include "server/properties/Answers.h"
#include "server/properties/KQPropertyTable.h"
#include "types/catalogue/BuiltInTDs.h"
#include <algorithm>

// Most numbers between 500 and 686 are properties of units that are being edited.
static constexpr Answer kReadAnswers[] = {
    {502, 502, kNotSupportedErr}, {509, 511, kEditedElsewhereErr}, {513, 517, kEditedElsewhereErr}, {519, 519, kUnknownPropertyErr},
    {534, 534, kNotSupportedErr}, {538, 538, kNotSupportedErr}, {553, 553, kNotSupportedErr}, {558, 558, kNotSupportedErr},
    {575, 575, kEditedElsewhereErr}, {591, 591, kUnknownPropertyErr}, {602, 607, kUnknownPropertyErr}, {609, 609, kUnknownPropertyErr},
    {613, 613, kNotSupportedErr}, {624, 624, kUnknownPropertyErr}, {627, 627, kNotSupportedErr}, {631, 634, kNotSupportedErr},
    {636, 636, kUnknownPropertyErr}, {656, 656, kUnknownPropertyErr}, {662, 662, kUnknownPropertyErr}, {666, 666, kUnknownPropertyErr},
    {669, 670, kUnknownPropertyErr},
};

static constexpr Answer kWriteAnswers[] = {
    {501, 501, kReadOnlyPropertyErr}, {519, 519, kUnknownPropertyErr}, {532, 533, kNotSupportedErr}, {537, 546, kReadOnlyPropertyErr},
    {547, 548, kUnknownPropertyErr}, {550, 551, kNotSupportedErr}, {553, 553, kNotSupportedErr}, {557, 557, kReadOnlyPropertyErr},
    {558, 558, kNotSupportedErr}, {560, 560, kReadOnlyPropertyErr}, {562, 562, kReadOnlyPropertyErr}, {565, 565, kReadOnlyPropertyErr},
    {566, 566, kUnknownPropertyErr}, {569, 569, kReadOnlyPropertyErr}, {571, 574, kUnknownPropertyErr}, {576, 576, kReadOnlyPropertyErr},
    {591, 591, kUnknownPropertyErr}, {599, 599, kUnknownPropertyErr}, {602, 607, kUnknownPropertyErr}, {609, 609, kUnknownPropertyErr},
    {614, 616, kUnknownPropertyErr}, {617, 617, kReadOnlyPropertyErr}, {618, 618, kUnknownPropertyErr}, {622, 622, kUnknownPropertyErr},
    {623, 623, kReadOnlyPropertyErr}, {624, 626, kUnknownPropertyErr}, {627, 627, kNotSupportedErr}, {630, 634, kUnknownPropertyErr},
    {635, 635, kNotSupportedErr}, {636, 637, kUnknownPropertyErr}, {639, 639, kReadOnlyPropertyErr}, {640, 641, kUnknownPropertyErr},
    {642, 642, kReadOnlyPropertyErr}, {645, 646, kUnknownPropertyErr}, {648, 648, kUnknownPropertyErr}, {656, 659, kUnknownPropertyErr},
    {661, 664, kUnknownPropertyErr}, {666, 666, kUnknownPropertyErr}, {669, 675, kUnknownPropertyErr}, {676, 676, kReadOnlyPropertyErr},
    {677, 677, kUnknownPropertyErr}, {679, 679, kUnknownPropertyErr}, {681, 681, kUnknownPropertyErr}, {683, 683, kUnknownPropertyErr},
    {685, 685, kUnknownPropertyErr},
};
static_assert(AreInOrder(kReadAnswers) && AreInOrder(kWriteAnswers));

template <size_t kCount> static MgErr AnswerOf(const Answer (&answers)[kCount], uint32_t id, const char* who)
{
    const MgErr err = AnswerFor(answers, int32_t(id), 500 <= id && id <= 686 ? kNotInThisSystemErr : kUnknownPropertyErr);
    if (err == kUnknownPropertyErr)
        DBG_REPORT(kDPrintf, who << ": bad selector: " << id);
    return err;
}

static const KQProperty* FindProperty(uint32_t id)
{
    const auto found = std::ranges::lower_bound(KQProperties(), id, {}, &KQProperty::id);
    return found != KQProperties().end() && found->id == id ? &*found : nullptr;
}

// -- Subsystems have a simulation node, whose data they show.

static MgErr ReadSubsystem(uint32_t id)
{
    DBG_REPORT(kDPrintf, "KQGetSubsystemAttribute: no simulation node for " << DbgFmtHex(id));
    return kFailureErr;
}

MgErr KQGetAttribute(KQRef* ref, uint32_t id, void* data, PStr)
{
    constexpr uint32_t kFirstOfSubsystems = 0x06A53400, kOfSubsystems = 2;
    if (!data)
        return kNoErr;
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    if (id - kFirstOfSubsystems < kOfSubsystems)
        return ReadSubsystem(id);
    if (bool flag = false; ReadKQFlag(unit, id, &flag))
        return ValueCell(data).PutBool(flag), kNoErr;
    const KQProperty* const property = FindProperty(id);
    if (property && property->read)
        return CodeOf([&] { property->read(*ref, *unit, ValueCell(data)); });
    const MgErr err = AnswerOf(kReadAnswers, id, "KqroGetAttribute");
    if (err == kNotInThisSystemErr)
        DBG_REPORT(kDPrintf, "KqroGetAttribute: unsupported selector: " << id);
    return err;
}

MgErr KQSetAttribute(KQRef* ref, uint32_t id, void* data, PStr, DSHeader*)
{
    Gexon* const unit = KQOfRef(ref);
    if (!unit)
        return kBadKQRefErr;
    if (MgErr err = kNoErr; WriteKQFlag(unit, id, ValueCell(data).IsTrue(), &err))
        return err;
    const KQProperty* const property = FindProperty(id);
    if (property && property->write)
        return CodeOf([&] { property->write(*ref, *unit, ValueCell(data)); });
    return AnswerOf(kWriteAnswers, id, "KQSetAttribute");
}
