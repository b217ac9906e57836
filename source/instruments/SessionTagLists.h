// Lists of instrument names: those that a search finds, and those that have open sessions.
#pragma once
#include "components/Component.h"
#include "instruments/OpenSessionFlags.h"
#include "instruments/TagLists.h"

// The functions of the VISA library that the search needs. Negative results are errors.
class ITagResources {
public:
    virtual int32_t OpenTagSession(uint32_t* managerSession) { return -1; }  // session of the resource manager; opened once and kept open
    virtual int32_t GetAttribute(uint32_t session, uint32_t attribute, void* value) { return -1; }
    virtual int32_t SetAttribute(uint32_t session, uint32_t attribute, uint32_t value) { return -1; }
    // `name` gets the first name found; it needs 256 bytes.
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
    void UpdateOpenSessions();  // also sorts. Call with TagRights held
    bool SessionsChanged() const { return OpenSessionChanges(m_kind) != m_changesSeen; }
    bool m_isNew = true;        // true until it has been filled completely
    TagDisplayFilter GroupKey() const override { return TagDisplayFilter(kTagCategories & ~(kTagHasOpenSession | kTagFoundBySearch)); }

private:
    const OpenSessionKind m_kind;
    uint32_t m_changesSeen = 0;
};

class VISATagList : public SessionEnabledTagList {
public:
    using SessionEnabledTagList::SessionEnabledTagList;
    int32_t Master_Update(const CompatibilityTagInfo& info) override;
    int32_t GetGlyph(const TagRec& record, int32_t tagType) const override;

protected:
    std::span<const int32_t> EndItems() const override;
    bool IsUrgent() const override { return SessionsChanged(); }

private:
    void Search(uint32_t managerSession);
};

class IVITagList : public SessionEnabledTagList {  // its names come from elsewhere
public:
    using SessionEnabledTagList::SessionEnabledTagList;
    int32_t GetGlyph(const TagRec& record, int32_t tagType) const override;

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const override { return false; }
    bool NamesMatch(std::string_view a, std::string_view b) const override { return a == b; }
    std::span<const int32_t> EndItems() const override;
};

class SessionTagList : public SessionEnabledTagList {  // only lists open sessions
public:
    using SessionEnabledTagList::SessionEnabledTagList;
    int32_t Master_Update(const CompatibilityTagInfo& info) override;

protected:
    bool Filter_AddTo(const TagRec& record, const CompatibilityTagInfo& info, bool includeAll) const override { return true; }
};
