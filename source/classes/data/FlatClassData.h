// Values of user-defined classes as files and the network have them: how many levels of private data, the class's name, the
// version of each level's class, and the data of each level.
//
// OMUDClass::Flatten and FlattenXML write them, OMUDClass::Unflatten reads both forms through a UDClassReader.
#pragma once
#include "classes/data/ClassMutation.h"
#include "types/core/variants/JQDataReader.h"
#include <vector>

class JQContext;
class QualifiedName;
class XMLDataReader;
class XMLDataWriter;
struct UDClassInstPtr;

constexpr uint32_t kNameAlignment = 4;  // of the class\'s name

class UDClassReader {
public:
    static constexpr uint32_t kLoadedClassesOnly = 2;  // an option: classes are never loaded for the data

    virtual ~UDClassReader() = default;
    virtual int32_t ReadSize() = 0;  // of the next level, in units of the stream
    virtual bool SkipIfDefault() = 0;  // false: the next level has data, and it stays before them
    virtual void ReadBytes(OrNull<void*> to, uint32_t size) = 0;  // null: passes over them
    virtual uint32_t ReadNumLevels() = 0;
    virtual void ReadLibName(PStr name) = 0;  // 256 bytes
    // False: other bytes are next, or none, and it stays before them. Also when it can't tell.
    virtual bool SkipIfNext(std::string_view bytes) { return false; }
    [[nodiscard]] virtual MgErr ParseLibNameToQualifiedName(ConstPStr text, QualifiedName& name) = 0;
    virtual MgErr ReadLibVersion(LibVersion& version) = 0;
    virtual int32_t ReadData(const TDR& cluster, OrNull<void*> to) = 0;  // null: passes over them. The units that they took
    virtual bool TakeRoom(double bytes) { return true; }  // see JQDataReader
    virtual uint32_t GetOptions() const = 0;
    virtual uint32_t GetVersion() const = 0;  // of the data
    virtual MgErr GetError() = 0;
    virtual void SetError(MgErr error) = 0;  // the first one stays
    virtual bool IsXML() const { return false; }
    virtual bool IsBinary() const { return false; }
    virtual JQContext* GetContext() const = 0;
};

class UDClassReader_Bin final : public UDClassReader {
public:
    explicit UDClassReader_Bin(JQDataReader* reader) : m_reader(*reader) {}
    int32_t ReadSize() override { return m_reader.ReadI32(); }
    bool SkipIfDefault() override { return false; }  // then its size is 0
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

// The units are characters.
class UDClassReader_XML final : public UDClassReader {
public:
    explicit UDClassReader_XML(XMLDataReader* reader) : m_reader(*reader) {}
    int32_t ReadSize() override;
    bool SkipIfDefault() override;
    void ReadBytes(OrNull<void*> to, uint32_t size) override;  // only passes over them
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

// What stands in the element of a value behind its label. Throws JQExcept or std::bad_alloc.
void WriteClassDataXML(XMLDataWriter* writer, const UDClassInstPtr& value);

void WriteLibVersion(JQDataWriter* writer, const LibVersion& version);  // as UDClassReader_Bin reads it

// The versions and levels of one value as they are. kMemErr: a level was passed over.
[[nodiscard]] MgErr CopyStoredLevels(UDClassReader* reader, JQDataWriter* writer, uint32_t levelCount);

// Shows or logs a problem with class data, and gives the code to go on with.
MgErr ReportClassDataProblem(MgErr error, bool loadedClassesOnly, const std::string& text);

// What to do with the next stored level, or with the next level of the class.
struct ReadInstruction {
    enum Kind : uint8_t { kMutate, kSkip, kPass };
    static constexpr uint16_t kAllThatRemain = 0xFFFF;

    Kind kind;
    LinkIdentity cls;  // of the level it belongs to
    // kMutate: the version that stored the level.
    UDClassHistoryCache::History history;
    LibVersion version;
    uint8_t nameIndex = 0;  // a ClassNameIndex
    // kSkip: stored levels that the class has lost. kPass: levels that it has gained, which keep their default values.
    uint16_t count = 0;
};
using ReadPlan = std::vector<ReadInstruction>;  // for levels of the ancestry, the topmost at the end

// Reads the levels of a value, from the top down to cls. The last matchedCount levels are stored as they are now. kCancelledErr:
// the value became the class's default, which was reported.
[[nodiscard]] MgErr ApplyReadInstructions(UDClassInstPtr* value, ReadPlan& plan, uint32_t matchedCount, uint32_t* remainingBlocksInOut,
                                          OMUDClass* cls, UDClassReader* reader, bool loadedClassesOnly);
