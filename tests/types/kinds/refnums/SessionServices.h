// Plays the managers of sessions. Tests set the answers that matter to them.
#pragma once
#include "types/kinds/refnums/RefnumServices.h"
#include <string>
#include <vector>

// Answers session and refnum calls from plain fields, so that a test can steer the code that
// depends on them. The constructor installs the object as both managers and adds the lookup by
// name; the destructor sets them to null, so no call can reach a dead object. A test sets the
// fields before it calls the tested code, and reads session afterwards to see which session was
// registered.
struct SessionServices : IObjectManagerForTDCore, IReferenceManagerForTDCore {
    SessionServices()
    {
        SetObjectManagerForTDCore(this);
        SetReferenceManagerForTDCore(this);
        // Stores the length of the name as the refnum, so "abc" gives 3, and ResourceObjNameLength
        // can read it back. "gone" gives an error, yet the refnum has already been set to 4.
        SetFindRefObjTDRProc([](const LStr* name, void* refnum, const TDR&) -> MgErr {
            const std::string text(name->str, name->str + name->cnt);
            *static_cast<uint32_t*>(refnum) = text.size();
            return text == "gone" ? kNotFoundErr : kNoErr;
        });
    }
    ~SessionServices()
    {
        SetObjectManagerForTDCore(nullptr);
        SetReferenceManagerForTDCore(nullptr);
        SetFindRefObjTDRProc(nullptr);
    }

    int32_t match = kMatchUnknown;
    bool exists = false, isParent = false, isRelated = false, implements = false, hidden = false;
    uint32_t session = 0;
    MgErr unflattenErr = kNoErr;

    bool OMProviderExists(const TDROMId&) override { return exists; }
    int32_t OMMatchExactTD(const TDROMId&) override { return match; }
    bool OMIsParent(const TDROMId&, const TDROMId&) override { return isParent; }
    bool DAZuGenIsParentChild(const TDROMId&, const TDROMId&) override { return isRelated; }
    bool OMHasImplementsRelation(const TDR&, const TDR&) override { return implements; }
    bool OMIsGenClassRefnumTermHidden(const TDROMId&) override { return hidden; }
    MgErr GMRegisterSesnTDR(uint32_t newSession, void* refnum, const TDR&) override
    {
        // Keeps the session for the test, and hands out 77 whatever the type is.
        session = newSession;
        *static_cast<uint32_t*>(refnum) = 77;
        return kNoErr;
    }
    // The comma consumes two bytes before the error is returned, matching the two bytes that
    // flattening writes.
    MgErr GMFlatRefnumDataUnflatten(const TDR&, void*, JQDataReader* reader) override { return reader->ReadU16(), unflattenErr; }
    int32_t GMFlatRefnumDataSizeFlatten(const TDR&, const void*, int32_t write, DSHeader*, JQDataWriter* writer, int32_t) override
    {
        // Without write this is just a question about the size. Both passes must answer 2, the
        // number of bytes in the word.
        if (write)
            writer->WriteU16(0xABCD);
        return 2;
    }

    // Returns the refnum as the length: refnum 3 has the name "xxx".
    int32_t ResourceObjNameLength(const void* refnum) override { return *static_cast<const uint32_t*>(refnum); }
    void FlattenRsrcObjName(const void* refnum, JQDataWriter* writer) override
    {
        writer->WriteLStrFromNarrow(std::string(*static_cast<const uint32_t*>(refnum), 'x'));
    }
};
