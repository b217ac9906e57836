// The lists with names of instruments: those that a search finds, and those with open sessions.
#pragma once
#include "components/Component.h"
#include "instruments/OpenSessionFlags.h"
#include "instruments/TagLists.h"

// What the search needs of the VISA library. Negative results are errors, as in all of its functions.
class ITagResources {
public:
    virtual int32_t OpenTagSession(uint32_t* managerSession) { return -1; }  // of the resource manager; opened once, and kept
    virtual int32_t GetAttribute(uint32_t session, uint32_t attribute, void* value) { return -1; }
    virtual int32_t SetAttribute(uint32_t session, uint32_t attribute, uint32_t value) { return -1; }
    // The name found goes into a buffer of 256 bytes.
    // name: room for 256 bytes, as many as the library writes at most.
    virtual int32_t FindRsrc(uint32_t managerSession, const char* expression, uint32_t* foundSession, uint32_t* count, char* name)
    {
        return -1;
    }
    virtual int32_t FindNext(uint32_t foundSession, char* name) { return -1; }
    virtual int32_t Close(uint32_t foundSession) { return -1; }
};

class SessionEnabledTagList : public TagList {
public:
    SessionEnabledTagList(const CompatibilityTagInfo& info, ConstPStr ownerNameOrNone);

protected:
    void UpdateOpenSessions();  // and sorts. The caller holds TagRights
    bool SessionsChanged() const { return OpenSessionChanges(m_kind) != m_changesSeen; }
    bool m_isNew = true;        // it was never filled to the end
    TagDisplayFilter GroupKey() const override { return TagDisplayFilter(kTagCategories & ~(kTagHasOpenSession | kTagFoundBySearch)); }

private:
    const OpenSessionKind m_kind;
    uint32_t m_changesSeen = 0;
};

class VISATagList : public SessionEnabledTagList {
public:
    using SessionEnabledTagList::SessionEnabledTagList;
    int32_t Master_Update(const CompatibilityTagInfo& info) override;
    int32_t GetGlyph(const TagRec& record, TagTypeNumber tagType) const override;

protected:
    std::span<const int32_t> EndItems() const override;
    bool IsUrgent() const override { return SessionsChanged(); }

private:
    void Search(uint32_t managerSession);
};

class IVITagList : public SessionEnabledTagList {  // the names come from elsewhere
public:
    using SessionEnabledTagList::SessionEnabledTagList;
    int32_t GetGlyph(const TagRec& record, TagTypeNumber tagType) const override;

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const override { return false; }
    bool NamesMatch(std::string_view a, std::string_view b) const override { return a == b; }
    std::span<const int32_t> EndItems() const override;
};

class SessionTagList : public SessionEnabledTagList {  // of open sessions only
public:
    using SessionEnabledTagList::SessionEnabledTagList;
    int32_t Master_Update(const CompatibilityTagInfo& info) override;

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const override { return true; }
};
