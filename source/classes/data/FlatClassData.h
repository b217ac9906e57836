// Class values in the form in which files and the network have them: the number of levels of private data, the class's
// name, the version of each level's class, and the data of each level.
//
// OMUDClass::Flatten and FlattenXML write this form. OMUDClass::Unflatten reads it through a UDClassReader, binary or
// XML.
#pragma once
#include "classes/data/ClassMutation.h"
#include "types/core/variants/JQDataReader.h"
#include <vector>

class JQContext;
class QualifiedName;
class XMLDataReader;
class XMLDataWriter;
struct UDClassInstPtr;

constexpr uint32_t kNameAlignment = 4;  // alignment of the class's name

class UDClassReader {
public:
    static constexpr uint32_t kLoadedClassesOnly = 2;  // an option: never load a class to read its data

    virtual ~UDClassReader() = default;
    virtual int32_t ReadSize() = 0;  // size of the next level, in the stream's own units
    // Returns false if the next level has data; the reader then remains in front of them.
    virtual bool SkipIfDefault() = 0;
    virtual void ReadBytes(OrNull<void*> to, uint32_t size) = 0;  // null: skips the bytes
    virtual uint32_t ReadNumLevels() = 0;
    virtual void ReadLibName(PStr name) = 0;  // `name` has room for 256 bytes
    // Skips these bytes if they are next. Returns false, and doesn't move, if they aren't or the reader can't tell.
    virtual bool SkipIfNext(std::string_view bytes) { return false; }
    [[nodiscard]] virtual MgErr ParseLibNameToQualifiedName(ConstPStr text, QualifiedName& name) = 0;
    virtual MgErr ReadLibVersion(LibVersion& version) = 0;
    // Returns how many units it read. Null skips the data.
    virtual int32_t ReadData(const TDR& cluster, OrNull<void*> to) = 0;
    virtual bool TakeRoom(double bytes) { return true; }  // see JQDataReader
    virtual uint32_t GetOptions() const = 0;
    virtual uint32_t GetVersion() const = 0;  // version of the data
    virtual MgErr GetError() = 0;
    virtual void SetError(MgErr error) = 0;  // keeps an earlier error
    virtual bool IsXML() const { return false; }
    virtual bool IsBinary() const { return false; }
    virtual JQContext* GetContext() const = 0;
};

class UDClassReader_Bin final : public UDClassReader {
public:
    explicit UDClassReader_Bin(JQDataReader* reader) : m_reader(*reader) {}
    int32_t ReadSize() override { return m_reader.ReadI32(); }
    bool SkipIfDefault() override { return false; }  // a default value has size 0 here
    void ReadBytes(OrNull<void*> to, uint32_t size) override { m_reader.ReadBytes(to, size); }
    uint32_t ReadNumLevels() override;
    void ReadLibName(PStr name) override;
    bool SkipIfNext(std::string_view bytes) override;
    MgErr ParseLibNameToQualifiedName(ConstPStr text, QualifiedName& name) override;
    MgErr ReadLibVersion(LibVersion& version) override;
    int32_t ReadData(const TDR& cluster, OrNull<void*> to) override { return m_reader.ReadData(cluster, to, 1); }
    bool TakeRoom(double bytes) override;
    uint32_t GetOptions() const override;
    uint32_t GetVersion() const override;
    MgErr GetError() override { return m_reader.GetError(); }
    void SetError(MgErr error) override;
    bool IsBinary() const override { return true; }
    JQContext* GetContext() const override;

private:
    JQDataReader& m_reader;
};

// Reads XML. Its units are characters.
class UDClassReader_XML final : public UDClassReader {
public:
    explicit UDClassReader_XML(XMLDataReader* reader) : m_reader(*reader) {}
    int32_t ReadSize() override;
    bool SkipIfDefault() override;
    void ReadBytes(OrNull<void*> to, uint32_t size) override;  // can only skip
    uint32_t ReadNumLevels() override;
    void ReadLibName(PStr name) override;
    MgErr ParseLibNameToQualifiedName(ConstPStr text, QualifiedName& name) override;
    MgErr ReadLibVersion(LibVersion& version) override;
    int32_t ReadData(const TDR& cluster, OrNull<void*> to) override;
    uint32_t GetOptions() const override;
    uint32_t GetVersion() const override { return gJQAPIVersion; }
    MgErr GetError() override { return m_error; }
    void SetError(MgErr error) override;
    bool IsXML() const override { return true; }
    JQContext* GetContext() const override;

private:
    template <class Read> void Try(Read read);

    XMLDataReader& m_reader;
    MgErr m_error = kNoErr;
};

// Writes the content of a value's element after its label. Throws JQExcept or std::bad_alloc.
void WriteClassDataXML(XMLDataWriter* writer, const UDClassInstPtr& value);

void WriteLibVersion(JQDataWriter* writer, const LibVersion& version);  // in the form that UDClassReader_Bin reads

// Copies the versions and levels of one value without changing them. Returns kMemErr if a level had to be skipped.
[[nodiscard]] MgErr CopyStoredLevels(UDClassReader* reader, JQDataWriter* writer, uint32_t levelCount);

// Reports a problem with class data and returns the error that the caller should return.
MgErr ReportClassDataProblem(MgErr error, bool loadedClassesOnly, const std::string& text);

// One step of reading a value: what to do with the next stored level, or with the next level of the class.
struct ReadInstruction {
    enum Kind : uint8_t { kMutate, kSkip, kPass };
    static constexpr uint16_t kAllThatRemain = 0xFFFF;

    Kind kind;
    LinkIdentity cls;  // the class of the level
    // kMutate: convert the level from this version.
    UDClassHistoryCache::History history;
    LibVersion version;
    uint8_t nameIndex = 0;  // 0: the present name; former names count from 1
    // kSkip: how many stored levels to skip, because the class has lost them. kPass: how many levels the class has
    // gained, which keep their default values.
    uint16_t count = 0;
};
using ReadPlan = std::vector<ReadInstruction>;  // steps for the ancestors, the topmost last

// Reads the levels of a value from the topmost down to that of `cls`. The last matchedCount levels are stored in their
// present form. Returns kCancelledErr if the value was set to the class's default instead, which is reported.
[[nodiscard]] MgErr ApplyReadInstructions(UDClassInstPtr* value, ReadPlan& plan, uint32_t matchedCount, uint32_t* remainingBlocksInOut,
                                          OMUDClass* cls, UDClassReader* reader, bool loadedClassesOnly);
