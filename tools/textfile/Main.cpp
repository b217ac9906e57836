// textfile TABLE FILE: makes the engine's resource file from a table of its texts. The table itself explains its
// format.
#include "targetfile/TargetFile.h"
#include <cstdio>
#include <fstream>
#include <map>
#include <sstream>
#include <stdexcept>

// Takes the lowest bytes of the value, highest first: BigEndian(258, 2) appends 258 >> 8 = 1 and
// then 258 cut to 2. Higher bytes are dropped without an error.
static std::string BigEndian(int32_t value, int32_t bytes)
{
    std::string text;
    while (bytes-- > 0)
        text += char(value >> 8 * bytes);
    return text;
}

static std::string PascalString(const std::string& text)
{
    // The length is stored in one byte before the text, so 255 is the most it can tell.
    if (text.size() > 255)
        throw std::runtime_error("a text has more than 255 characters");
    return char(text.size()) + text;
}

static QuadChar FileType(const std::string& type)
{
    if (type.size() != 4)
        throw std::runtime_error("a file type has four characters");
    // Without the casts to uint8_t, a character above 0x7F could be negative, and its sign bits
    // would overwrite the characters before it.
    return QuadChar(uint8_t(type[0]) << 24 | uint8_t(type[1]) << 16 | uint8_t(type[2]) << 8 | uint8_t(type[3]));
}

static std::string WithNewLines(std::string text)
{
    // The search goes on at the new line just written, which can't match again because it isn't a
    // backslash.
    for (size_t at = 0; (at = text.find("\\n", at)) != std::string::npos;)
        text.replace(at, 2, "\n");
    return text;
}

namespace {

class TextTable {
public:
    void ReadLine(const std::string& line);
    std::vector<FileResource> Resources() const;

private:
    using Texts = std::map<int32_t, std::string>;

    static void Add(Texts* texts, int32_t number, const std::string& text)
    {
        // Codes are replaced before PascalString counts, so \n takes one of the 255 characters.
        // emplace doesn't overwrite, and its false result reveals a number that is used twice.
        if (number < 0 || number > 0x7FFF || !texts->emplace(number, PascalString(WithNewLines(text))).second)
            throw std::runtime_error("this number is taken, or out of range");
    }
    void AddExtension(const std::string& type, const std::string& name);

    std::map<int32_t, Texts> m_lists;
    Texts m_texts;
    std::string m_language, m_extensions;
    int32_t m_extensionCount = 0;
    // Points into m_lists, whose elements stay where they are when others are added. Null until
    // the first list line.
    Texts* m_list = nullptr;
};

void TextTable::AddExtension(const std::string& type, const std::string& name)
{
    if (name.empty() || name.size() > 7)
        throw std::runtime_error("an extension has at most 7 characters");
    // Each record has 12 bytes: four for the type and eight for the name, filled up with zeros.
    // "txt" gets five zeros, and the limit of 7 leaves room for at least one.
    m_extensions += BigEndian(FileType(type), 4) + name + std::string(8 - name.size(), '\0');
    m_extensionCount++;
}

// A line is WORD [NUMBER] TEXT. Only one blank separates the text, so the text itself may begin with blanks.
void TextTable::ReadLine(const std::string& line)
{
    if (line.empty() || line[0] == '#')
        return;
    std::istringstream in(line);
    const auto restOfLine = [&] {
        std::string text;
        in.get();
        std::getline(in, text);
        return text;
    };
    if (int32_t entry = 0; in >> entry) {
        if (!m_list || entry < 1)
            throw std::runtime_error("this entry is in no list");
        Add(m_list, entry, restOfLine());
        return;
    }
    // The attempt to read a number has set the fail state and may have taken characters, so the
    // state is cleared and the line is read again from its start.
    in.clear();
    in.seekg(0);
    std::string word, type;
    int32_t number = 0;
    in >> word;
    // If the argument can't be read, the line matches no other word and ends in the error below. A
    // list line with a known number opens that list again, and its entries are added to the
    // earlier ones.
    if (word == "extension" && in >> type)
        AddExtension(type, restOfLine());
    else if (word == "list" && in >> number)
        m_list = &m_lists[number];
    else if (word == "text" && in >> number)
        Add(&m_texts, number, restOfLine());
    else if (word == "language" && in >> number)
        m_language = BigEndian(0x10008000, 4) + BigEndian(number, 2) + PascalString(restOfLine()) + '\0';
    else
        throw std::runtime_error("this is none of the lines that the table's head names");
}

std::vector<FileResource> TextTable::Resources() const
{
    std::vector<FileResource> resources{{MakeQuadChar("vers"), 5, m_language},
                                        {MakeQuadChar("EXTL"), 0, BigEndian(m_extensionCount, 4) + m_extensions}};
    for (const auto& [number, text] : m_texts)
        resources.push_back({MakeQuadChar("STR "), number, text});
    for (const auto& [number, texts] : m_lists) {
        // Must come before rbegin, which has no element to give for an empty map.
        if (texts.empty())
            throw std::runtime_error("list " + std::to_string(number) + " has no entry");
        const int32_t count = texts.rbegin()->first;
        std::string list = BigEndian(count, 2);
        // Gaps become empty texts of one zero byte, so that each entry keeps its place. Entries 1
        // and 3 give a count of 3 and a zero byte between the two texts.
        for (int32_t entry = 1; entry <= count; entry++)
            list += texts.contains(entry) ? texts.at(entry) : std::string(1, '\0');
        resources.push_back({MakeQuadChar("STR#"), number, list});
    }
    return resources;
}

}  // namespace

int main(int argc, char** argv)
{
    int32_t lineNumber = 0;
    try {
        std::ifstream in(argc == 3 ? argv[1] : "");
        if (!in)
            throw std::runtime_error("usage: textfile TABLE FILE");
        TextTable table;
        for (std::string line; std::getline(in, line);) {
            lineNumber++;
            table.ReadLine(line);
        }
        // Errors from here on belong to no line of the table.
        lineNumber = 0;
        StartFileServices();
        // Resources runs before WriteResourceFile is entered, so a list without entries is
        // reported before anything is written.
        WriteResourceFile(argv[2], MakeQuadChar("rsrc"), table.Resources());
        return 0;
    } catch (const std::exception& error) {
        std::fprintf(stderr, "%s:%d: %s\n", argc > 1 ? argv[1] : "textfile", lineNumber, error.what());
    } catch (MgErr err) {
        std::fprintf(stderr, "%s: error %d\n", argv[1], err);
    }
    return 1;
}
