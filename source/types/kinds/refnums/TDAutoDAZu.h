// The OM ids of automation refnums. They identify a class of objects of another system by up to three GUIDs and a
// pair of numbers. This engine has no such objects, so all classes count as equal.
#pragma once
#include "core/JQGuid.h"
#include "types/kinds/refnums/TDOMId.h"
#include <array>
#include <optional>

class TDAutoDAZuImp : public TDOMIdImp {
public:
    TDAutoDAZuImp() : TDOMIdImp(kRefAuto) {}

    // The saved parts. The numbers are saved only if numbersFlag is set.
    struct Content {
        std::array<std::optional<JQGuidType>, 3> guids;  // for the keys 1, 2 and 4
        uint8_t numbersFlag = 0;
        int32_t number1 = -1, number2 = -1;
    };
    const Content& GetContent() const { return m_content; }
    Content& ChangeContent();
    // The key is 1, 2 or 4. For any other key, FindGUID returns null and SetGUID kArgErr.
    const std::optional<JQGuidType>* FindGUID(int32_t key) const;
    [[nodiscard]] MgErr SetGUID(int32_t key, const JQGuidType& guid);

    uint32_t ComputeHashValue() const override;
    bool IsSameAs(const TDOMIdImp& other) const override;
    TDOMIdImpPtr NewInstance() const override;  // with the same content
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer) const override;
    MgErr FlattenDAZuPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructDAZu(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDOMIdImp* other) const override;
    uint32_t DAZuCmpCore(const TDOMIdImp* other, DAZuCmpFlags flags) const override { return 0; }
    bool IsAutoDAZu() const override { return true; }

private:
    Content m_content;
};

class TDRAutoDAZu : public TDROMIdOfKind<TDROMId, &TDOMIdImp::IsAutoDAZu> {
public:
    using TDROMIdOfKind::TDROMIdOfKind;
    const TDAutoDAZuImp* Imp() const { return static_cast<const TDAutoDAZuImp*>(m_id.Get()); }
    int32_t GetNumbersFlag() const { return m_id ? Imp()->GetContent().numbersFlag : 0; }
    int32_t GetNumber1() const { return m_id ? Imp()->GetContent().number1 : -1; }
    int32_t GetNumber2() const { return m_id ? Imp()->GetContent().number2 : -1; }
    int32_t GetNumGUIDs() const;
    bool HasGUID(int32_t key) const;
    // Returns the null GUID if there is none.
    JQGuidType GetGUID(int32_t key) const;
};

class TDWAutoDAZu : public TDWOMIdOfKind<TDWOMId, &TDOMIdImp::IsAutoDAZu> {
public:
    using TDWOMIdOfKind::TDWOMIdOfKind;
    TDAutoDAZuImp* Imp() const { return static_cast<TDAutoDAZuImp*>(m_id.Get()); }
    [[nodiscard]] MgErr SetGUID(int32_t key, const JQGuidType& guid) { return m_id ? Imp()->SetGUID(key, guid) : kFailureErr; }
};

using TDAutoDAZuFactory = TDOMIdFactoryOf<TDAutoDAZuImp>;
inline constinit TDAutoDAZuFactory gAutoDAZuFactory;
