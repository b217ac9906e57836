// Kinds that can be saved and read back: leaves without parts, and a row of other types.
#pragma once
#include "types/core/FlatTypeCache.h"
#include "types/core/TDDataWriter.h"
#include "types/core/TDTypeFactory.h"
#include "types/core/TestKinds.h"
#include <algorithm>

// The saved form is a count followed by one type index for each element. FlattenTDPartsForSaving
// writes it, while ConstructTD and ConvertTDIndicesToTDImpPtrs read it, so the three must change
// together.
class SavedRow : public TestRow {
public:
    explicit SavedRow(std::vector<TDImpPtr> elements = {}) : TestRow(std::move(elements)) {}
    TDImpPtr NewInstance() const override { return new SavedRow; }
    // Built from the hashes of the elements, so that rows which IsSameAs calls equal get equal
    // hashes. The factor makes the order count: a and b on top of a base h give 31 * (31 * h + a)
    // + b.
    uint32_t ComputeHashValue() const override
    {
        uint32_t hash = TDImp::ComputeHashValue();
        for (const TDImpPtr& element : m_elements)
            hash = 31 * hash + element->GetHashValue();
        return hash;
    }
    bool IsSameAs(const TDImp& other) const override
    {
        // The base compares first, because the cast needs the other object to be a SavedRow as
        // well.
        return this == &other || (TDImp::IsSameAs(other) &&
                                  std::ranges::equal(m_elements, static_cast<const SavedRow&>(other).m_elements,
                                                     [](const TDImpPtr& a, const TDImpPtr& b) { return a->IsSameAs(*b); }));
    }
    // Appends to the instance, which therefore has to start without elements, as NewInstance makes
    // it. The elements are checked in too, so that a shared row refers to shared elements.
    void MemberCheckIn(TDImpPtr& instance) const override
    {
        TDImp::MemberCheckIn(instance);
        for (const TDImpPtr& element : m_elements)
            static_cast<SavedRow&>(*instance).m_elements.push_back(element->CheckIn());
    }

    MgErr GetFlatSizeForSaving(int32_t* size, TDDataWriter* writer, int32_t* index) const override
    {
        *size = 2;
        // The width of an index depends on its value, so the elements must already have their
        // indices in the writer.
        for (const TDImpPtr& element : m_elements)
            *size += TDDataWriter::GetVariableSizeFieldSize(writer->GetTypeIndex(element.Get()));
        return TDImp::GetFlatSizeForSaving(size, writer, index);
    }
    MgErr FlattenTDForSaving(TDDataWriter* writer, int32_t* index) const override
    {
        // The elements go first, since the parts of the row refer to them by index. The first
        // error ends the saving.
        for (const TDImpPtr& element : m_elements)
            if (const MgErr err = TDR(element).FlattenTDForSaving(writer, nullptr))
                return err;
        return TDImp::FlattenTDForSaving(writer, index);
    }
    MgErr FlattenTDPartsForSaving(TDDataWriter* writer) const override
    {
        writer->WriteVariableSizeField(m_elements.size());
        for (const TDImpPtr& element : m_elements)
            WriteTDIndex(element.Get(), writer);
        return kNoErr;
    }
    MgErr ConstructTD(TDDataReader* reader) override
    {
        // A count of 0 gives an empty row. If an element can't be read, the row fails with
        // kArgErr.
        for (int32_t left = reader->ReadVariableSizeField(); left > 0; --left)
            if (const TDImpPtr element = reader->ReadTDImpPtr())
                m_elements.push_back(element);
            else
                return kArgErr;
        return kNoErr;
    }
    void ConvertTDIndicesToTDImpPtrs(FlatDataCacheHelper* cursor) const override
    {
        // Walks over the same count and indices in flat data. The error check keeps a damaged
        // count from driving the loop past a failure.
        for (int32_t left = cursor->ReadVariableSizeField(); left > 0 && !cursor->GetError(); --left)
            cursor->ConvertTypeRef();
    }
};

// The factory of them all.
class SavedKinds : public TDTypeFactory {
public:
    // Registers itself for each code after clearing all factories, so a second object replaces the
    // first one, and the end of either leaves no factory registered.
    explicit SavedKinds(std::initializer_list<int32_t> codes = {kTCVoid, kTCInt8, kTCInt32, kTCFloat64, kTCBoolean, kTCCluster,
                                                                kTCFixedPoint, kTCFunction})
    {
        ClearTypeFactories();
        for (int32_t code : codes)
            RegisterTypeFactory(code, this);
    }
    ~SavedKinds() { ClearTypeFactories(); }

    static TDImpPtr New(int32_t code) { return code == kTCCluster ? TDImpPtr(new SavedRow) : new TestLeaf(code); }
    TDImpPtr CreateNewInstance(TDDataReader*, int16_t typeCode, MgErr&) override
    {
        ++made;
        return New(typeCode);
    }
    // Functions can be created but have no handler here, so callers get null for them.
    TDImpPtr CreateUnflattenHandler(int16_t typeCode) override { return typeCode == kTCFunction ? nullptr : New(typeCode); }

    // Counts the calls of CreateNewInstance only, not the handlers made by CreateUnflattenHandler.
    int32_t made = 0;
};
