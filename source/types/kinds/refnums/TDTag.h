// Tags: strings that name something outside the engine, such as a data acquisition device. The type gives the kind of
// the named thing and its context. For tags of user-defined classes it also gives the class.
#pragma once
#include "types/core/descriptors/TDTypeFactory.h"
#include "types/kinds/texts/TDStringBase.h"
#include "types/kinds/refnums/TDUserData.h"
#include <string>

constexpr int32_t kAnyTag = 0;          // the number in GetTagTD
// Every TDUserDefinedTagImp has this number, and no other tag has it.
constexpr int32_t kUserDefinedTag = 5;

class TDTagBaseImp : public TDStringBaseImp {
public:
    // The kind of thing that the tag names: kAnyTag, kUserDefinedTag, or a TagType from instruments/TagLists.h. Files
    // may contain other numbers.
    int32_t GetTagType() const { return m_tagType; }
    // Changes the kind. A change from or to kUserDefinedTag is refused and reported.
    void SetTagType(int32_t tagType);
    const JqVariant* GetUserData() const { return m_userData.Get(); }
    // Stores a copy. After a failure the former data remain.
    [[nodiscard]] MgErr SetUserData(OrNull<const JqVariant*> data);

    uint32_t ComputeHashValue() const override;
    TDTypeCode GetTypeCode() const override { return kTCTag; }
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    void MemberCloneOrCheckOut(TDImpPtr& instance) const override;
    void MemberCheckIn(TDImpPtr& instance) const override;
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    // Call after the factory has read the kind.
    MgErr ConstructTD(TDDataReader* reader) override;
    uint32_t CmpTD(const TDImp* other, CmpFlags flags, CmpResult resultSoFar) const override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsTag() const override { return true; }
    const JQContext* GetContext() const override { return m_context; }
    void SetContext(OrNull<const JQContext*> context) override;
    bool HoldsContext() const override { return true; }

protected:
    TDTagBaseImp(int32_t tagType, DeclaredSize size) : TDStringBaseImp(size), m_tagType(tagType) {}

    // `other` is a tag that can be compared with this one.
    virtual uint32_t CmpTagClass(const TDImp* other) const { return 0; }

private:
    void CopyMembers(TDImpPtr& copy) const;
    uint32_t CmpKind(const TDImp* other) const;
    uint32_t CmpUserData(const TDImp* other, CmpFlags flags, CmpResult result) const;

    int32_t m_tagType;
    const JQContext* m_context = nullptr;
    TDUserData m_userData;
};

class TDTagImp : public TDTagBaseImp {
public:
    explicit TDTagImp(int32_t tagType = kAnyTag, DeclaredSize size = kVariableSize) : TDTagBaseImp(tagType, size) {}
    TDImpPtr NewInstance() const override { return new TDTagImp; }
    void Accept(ITDVisitor* visitor) override;
};

class TDUserDefinedTagImp : public TDTagBaseImp {
public:
    explicit TDUserDefinedTagImp(DeclaredSize size = kVariableSize) : TDTagBaseImp(kUserDefinedTag, size) {}

    bool HasTagClass() const { return !m_tagClass.empty(); }
    ConstPStr GetTagClass() const { return HasTagClass() ? reinterpret_cast<ConstPStr>(m_tagClass.data()) : nullptr; }
    // Null and the empty string remove the class. Names are cut off after 255 characters.
    [[nodiscard]] MgErr SetTagClass(OrNull<const char*> nameOrNone);
    [[nodiscard]] MgErr SetTagClass(OrNull<ConstPStr> nameOrNone);

    uint32_t ComputeHashValue() const override;
    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, OrNull<int32_t*> index) const override;
    bool IsSameAs(const TDImp& other) const override;
    TDImpPtr NewInstance() const override;  // of the same class
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override;
    MgErr ConstructTD(TDDataReader* reader) override;
    void Accept(ITDVisitor* visitor) override;
    int32_t CompareForSorting(const TDImp* other) const override;
    bool IsUserDefinedTag() const override { return true; }

protected:
    uint32_t CmpTagClass(const TDImp* other) const override;

private:
    std::string m_tagClass;  // a Pascal string, or empty
};

class TDRTagBase : public TDROfKind<TDRStringBase, &TDImp::IsTag> {
public:
    using TDROfKind::TDROfKind;
    const TDTagBaseImp* Imp() const { return static_cast<const TDTagBaseImp*>(m_td.Get()); }
    TDTypeCode GetTagType() const { return m_td ? TDTypeCode(Imp()->GetTagType()) : kTCVoid; }
    const JqVariant* GetUserData() const { return m_td ? Imp()->GetUserData() : nullptr; }
};

class TDWTagBase : public TDWOfKind<TDWStringBase, &TDImp::IsTag> {
public:
    using TDWOfKind::TDWOfKind;
    TDTagBaseImp* Imp() const { return static_cast<TDTagBaseImp*>(m_td.Get()); }
    void SetTagType(int32_t tagType);
    [[nodiscard]] MgErr SetUserData(OrNull<const JqVariant*> data) { return m_td ? Imp()->SetUserData(data) : kArgErr; }
};

class TDWTag : public TDWOfKind<TDWTagBase, &TDImp::IsTag> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWTag(int32_t tagType, OrNull<const char*> label = nullptr) : TDWOfKind(TDLabelled(new TDTagImp(tagType), label)) {}
};

class TDRTag : public TDROfKind<TDRTagBase, &TDImp::IsTag> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRTag(int32_t tagType, OrNull<const char*> label = nullptr) : TDROfKind(TDWTag(tagType, label)) {}
};

class TDWUserDefinedTag : public TDWOfKind<TDWTagBase, &TDImp::IsUserDefinedTag> {
public:
    using TDWOfKind::TDWOfKind;
    explicit TDWUserDefinedTag(OrNull<ConstPStr> tagClassOrNone);
    TDUserDefinedTagImp* Imp() const { return static_cast<TDUserDefinedTagImp*>(m_td.Get()); }
    template <class Text> [[nodiscard]] MgErr SetTagClass(OrNull<const Text*> nameOrNone) { return m_td ? Imp()->SetTagClass(nameOrNone) : kArgErr; }
};

class TDRUserDefinedTag : public TDROfKind<TDRTagBase, &TDImp::IsUserDefinedTag> {
public:
    using TDROfKind::TDROfKind;
    explicit TDRUserDefinedTag(OrNull<ConstPStr> tagClassOrNone) : TDROfKind(TDWUserDefinedTag(tagClassOrNone)) {}
    const TDUserDefinedTagImp* Imp() const { return static_cast<const TDUserDefinedTagImp*>(m_td.Get()); }
    bool HasTagClass() const { return m_td && Imp()->HasTagClass(); }
    ConstPStr GetTagClass() const { return m_td ? Imp()->GetTagClass() : nullptr; }
};

const TDR& GetTagTD();

// Reads the kind of the tag, which determines its class of descriptor.
class TDTagFactory final : public TDTypeFactory {
public:
    TDImpPtr CreateNewInstance(TDDataReader* reader, int16_t typeCode, MgErr& err) override;
};
inline constinit TDTagFactory gTagFactory;
