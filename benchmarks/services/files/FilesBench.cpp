// What programs do with files, beside the C library's functions on the same disk.
#include "core/DebugStream.h"
#include "core/memory/MemoryManager.h"
#include "files/paths/PathFunctions.h"
#include "services/files/ByteStreams.h"
#include "services/files/Datalogs.h"
#include "services/files/FilePositions.h"
#include "services/strings/FileNodes.h"
#include "support/StartedTypes.h"
#include "support/TempRoot.h"
#include "text/strings/LString.h"
#include "types/kinds/containers/ArrayData.h"
#include "types/kinds/containers/TDArray.h"
#include "types/kinds/numbers/TDBasicNumeric.h"
#include "types/kinds/refnums/TDContainerRefnum.h"
#include "types/kinds/texts/TDString.h"
#include <benchmark/benchmark.h>
#include <cstdio>
#include <cstring>
#include <string>
#include <unistd.h>
#include <vector>

namespace {

enum { kString, kStrings, kNumber, kNumbers, kLog };

struct Disk {
    Disk()
    {
        SetDbgOutputHandler([](const char*, int32_t, const char*, _DebugOutputLevel, const char*) {});  // no program runs that could be cleaned up after
        if (PathManager_Service::Instance()->Init() || InitFileIO())
            abort();
        for (const TDR& type : {GetStringTD(), TDR(TDRArray(1, GetStringTD())), GetfD(), TDR(TDRArray(1, GetfD())), TDR(TDRDataLogRefnum(GetStringTD(), ""))})
            if (map.AddEntry(TypeMapEntry(type, 0)))
                abort();
    }
    std::string HostPath(const char* name) const { return root.HostPath() / "c" / name; }

    TempRoot root;
    DSTM map;
};
Disk& TheDisk()
{
    static Disk disk;
    return disk;
}

uint32_t Open(const char* name, int32_t operation = kReplaceOrCreateFile)
{
    const PathRef path(std::string("/c/") + name, PathRef::kStringUnix);
    uint32_t refnum;
    if (FPOpenFilePrim(&path, FileOperation(operation), kFMReadWrite, &refnum, 0))
        abort();
    return refnum;
}
void GoToStart(uint32_t refnum)
{
    const int64_t start = 0;
    if (FPSeek(refnum, nullptr, -1, kPositionFromStart, &start, nullptr, 0))
        abort();
}

// The peer's file, with so many copies of the bytes; it is at the start.
FILE* FilledFile(const char* name, const std::string& bytes, int count)
{
    FILE* const file = fopen(TheDisk().HostPath(name).c_str(), "w+");
    for (int i = 0; i < count; i++)
        fwrite(bytes.data(), 1, bytes.size(), file);
    rewind(file);
    return file;
}

LStrHandle Text(size_t length)
{
    LStrHandle text = nullptr;
    if (LStrFromPtr(&text, int32_t(length), std::string(length, 'x').data()))
        abort();
    return text;
}

void OpenAndClose(benchmark::State& state)
{
    TheDisk();
    FPClose(Open("opened"));
    const PathRef path("/c/opened", PathRef::kStringUnix);
    for (auto _ : state) {
        File file;
        uint32_t refnum;
        if (FMOpen(&file, &path, kFMReadWrite, kFMDenyNone) || FNewRefNum(&path, file, &refnum) || FPClose(refnum))
            state.SkipWithError("cannot open");
    }
}
void OpenAndClosePeer(benchmark::State& state)
{
    const std::string path = TheDisk().HostPath("peer");
    fclose(FilledFile("peer", "", 0));
    for (auto _ : state)
        fclose(fopen(path.c_str(), "r+"));
}
BENCHMARK(OpenAndClose)->Name("open and close a file/ours");
BENCHMARK(OpenAndClosePeer)->Name("open and close a file/peer");

void WriteText(benchmark::State& state, int32_t flags)
{
    const DSTM& map = TheDisk().map;
    const uint32_t refnum = Open("written");
    LStrHandle text = Text(size_t(state.range(0)));
    for (auto _ : state)
        if (FPWriteText(refnum, false, &text, &map, kString, nullptr, flags))
            state.SkipWithError("cannot write");
    FPClose(refnum);
    DSDisposeHandle(text);
}
void WriteTextPeer(benchmark::State& state)
{
    FILE* const file = FilledFile("peer", "", 0);
    const std::string text(size_t(state.range(0)), 'x');
    for (auto _ : state)
        fwrite(text.data(), 1, text.size(), file);
    fclose(file);
}
BENCHMARK_CAPTURE(WriteText, , 0)->Name("write a text/ours")->Arg(20)->Iterations(20000);
BENCHMARK_CAPTURE(WriteText, , 0)->Name("write a text/ours")->Arg(10000)->Iterations(2000);
BENCHMARK(WriteTextPeer)->Name("write a text/peer")->Arg(20)->Iterations(20000);
BENCHMARK(WriteTextPeer)->Name("write a text/peer")->Arg(10000)->Iterations(2000);
BENCHMARK_CAPTURE(WriteText, , kConvertLineEnds)->Name("write a text with native line ends/ours")->Arg(20)->Iterations(20000);
BENCHMARK_CAPTURE(WriteText, , kConvertLineEnds)->Name("write a text with native line ends/ours")->Arg(10000)->Iterations(2000);
BENCHMARK(WriteTextPeer)->Name("write a text with native line ends/peer")->Arg(20)->Iterations(20000);
BENCHMARK(WriteTextPeer)->Name("write a text with native line ends/peer")->Arg(10000)->Iterations(2000);

constexpr int kLines = 10000;

uint32_t FileOfLines()
{
    const uint32_t refnum = Open("lines");
    LStrHandle line = Text(40);
    (*line)->str[39] = '\n';
    for (int i = 0; i < kLines; i++)
        FPWriteText(refnum, false, &line, &TheDisk().map, kString, nullptr, 0);
    DSDisposeHandle(line);
    return refnum;
}
void ReadLines(benchmark::State& state)
{
    const DSTM& map = TheDisk().map;
    const uint32_t refnum = FileOfLines();
    LStrArrayHandle lines = nullptr;
    const int32_t all = -1;
    for (auto _ : state) {
        GoToStart(refnum);
        if (FPReadText(refnum, false, &all, true, false, &lines, &map, kStrings, -1, nullptr, nullptr) || (*lines)->count != kLines)
            state.SkipWithError("cannot read");
    }
    (void)LStrArrayResize(&lines, 0);
    FPClose(refnum);
}
void ReadLinesOneByOne(benchmark::State& state)
{
    const DSTM& map = TheDisk().map;
    const uint32_t refnum = FileOfLines();
    LStrHandle line = nullptr;
    for (auto _ : state) {
        GoToStart(refnum);
        for (int i = 0; i < kLines; i++)
            if (FPReadText(refnum, false, nullptr, true, true, &line, &map, kString, -1, nullptr, nullptr))
                state.SkipWithError("cannot read");
    }
    FPClose(refnum);
    DSDisposeHandle(line);
}
void ReadLinesPeer(benchmark::State& state)
{
    FILE* const file = FilledFile("peer", std::string(39, 'x') + '\n', kLines);
    std::vector<std::string> lines(kLines);
    for (auto _ : state) {
        rewind(file);
        char line[100];
        for (std::string& each : lines)
            each = fgets(line, sizeof line, file);
        benchmark::DoNotOptimize(lines.data());
    }
    fclose(file);
}
BENCHMARK(ReadLines)->Name("read 10000 lines/ours");
BENCHMARK(ReadLinesPeer)->Name("read 10000 lines/peer");
BENCHMARK(ReadLinesOneByOne)->Name("read 10000 lines, one by one/ours");
BENCHMARK(ReadLinesPeer)->Name("read 10000 lines, one by one/peer");

void ReadNumbers(benchmark::State& state)
{
    const DSTM& map = TheDisk().map;
    const uint32_t refnum = Open("numbers");
    int32_t count = int32_t(state.range(0));
    UHandle array = nullptr;
    if (Set1DArraySizeFromTDR(GetfD(), &array, uint32_t(count)) || FPWriteBinary(refnum, false, &array, &map, kNumbers, nullptr, kWritePlain, 0))
        abort();
    for (auto _ : state) {
        GoToStart(refnum);
        if (FPReadBinary(refnum, false, nullptr, &count, &array, &map, -1, kNumber, kNumbers, 0, 0, nullptr))
            state.SkipWithError("cannot read");
    }
    DSDisposeHandle(array);
    FPClose(refnum);
}
void ReadNumbersPeer(benchmark::State& state)
{
    std::vector<double> numbers(size_t(state.range(0)));
    FILE* const file = FilledFile("peer", std::string(sizeof(double), '\0'), int(numbers.size()));
    for (auto _ : state) {
        fseek(file, 0, SEEK_SET);
        if (fread(numbers.data(), sizeof(double), numbers.size(), file) != numbers.size())
            state.SkipWithError("cannot read");
    }
    fclose(file);
}
BENCHMARK(ReadNumbers)->Name("read an array of numbers/ours")->Arg(10)->Arg(100000);
BENCHMARK(ReadNumbersPeer)->Name("read an array of numbers/peer")->Arg(10)->Arg(100000);

void ReadNumber(benchmark::State& state)
{
    const DSTM& map = TheDisk().map;
    const uint32_t refnum = Open("number");
    double number = 1.5;
    for (int i = 0; i < 1000; i++)
        (void)FPWriteBinary(refnum, false, &number, &map, kNumber, nullptr, kWritePlain, 0);
    for (auto _ : state) {
        GoToStart(refnum);
        for (int i = 0; i < 1000; i++)
            if (FPReadBinary(refnum, false, nullptr, nullptr, &number, &map, -1, kNumber, kNumber, 0, 0, nullptr))
                state.SkipWithError("cannot read");
    }
    FPClose(refnum);
}
void ReadNumberPeer(benchmark::State& state)
{
    FILE* const file = FilledFile("peer", std::string(sizeof(double), '\0'), 1000);
    double number = 0;
    for (auto _ : state) {
        fseek(file, 0, SEEK_SET);
        for (int i = 0; i < 1000; i++)
            if (fread(&number, sizeof number, 1, file) != 1)
                state.SkipWithError("cannot read");
    }
    fclose(file);
}
void WriteNumber(benchmark::State& state, int32_t byteOrder)
{
    const DSTM& map = TheDisk().map;
    const uint32_t refnum = Open("number");
    const double number = 1.5;
    for (auto _ : state) {
        GoToStart(refnum);
        for (int i = 0; i < 1000; i++)
            if (FPWriteBinary(refnum, false, &number, &map, kNumber, nullptr, kWritePlain, byteOrder))
                state.SkipWithError("cannot write");
    }
    FPClose(refnum);
}
void WriteNumberPeer(benchmark::State& state)
{
    FILE* const file = FilledFile("peer", "", 0);
    const double number = 1.5;
    for (auto _ : state) {
        fseek(file, 0, SEEK_SET);
        for (int i = 0; i < 1000; i++)
            if (fwrite(&number, sizeof number, 1, file) != 1)
                state.SkipWithError("cannot write");
    }
    fclose(file);
}
BENCHMARK_CAPTURE(WriteNumber, , 0)->Name("write 1000 numbers, one by one/ours");
BENCHMARK(WriteNumberPeer)->Name("write 1000 numbers, one by one/peer");
BENCHMARK_CAPTURE(WriteNumber, , 2)->Name("write 1000 numbers, one by one, reversed/ours");
BENCHMARK(WriteNumberPeer)->Name("write 1000 numbers, one by one, reversed/peer");
BENCHMARK(ReadNumber)->Name("read 1000 numbers, one by one/ours");
BENCHMARK(ReadNumberPeer)->Name("read 1000 numbers, one by one/peer");

// Two values a line, as a program reads a table.
constexpr char kLineOfValues[] = "1234 3.14159\n";
constexpr int kValueLines = 1000;

void ScanLines(benchmark::State& state)
{
    const DSTM& texts = TheDisk().map;
    DSTM types;
    int32_t count = 0;
    double value = 0;
    const ArgumentRecord outputs[] = {{0, &count}, {1, &value}};
    LStrHandle format = nullptr, line = nullptr;
    if (types.AddEntry({GetiL(), 0}) || types.AddEntry({GetfD(), 0}) || CToLHStr("%d %f", &format) || CToLHStr(kLineOfValues, &line))
        abort();
    uint32_t refnum = Open("values"), sameFile = 0;
    for (int i = 0; i < kValueLines; i++)
        (void)FPWriteText(refnum, false, &line, &texts, kString, nullptr, 0);
    for (auto _ : state) {
        GoToStart(refnum);
        for (int i = 0; i < kValueLines; i++)
            if (DoFilScanfNode(format, refnum, false, &sameFile, 2, nullptr, nullptr, outputs, &types) || count != 1234)
                return state.SkipWithError("cannot read");
    }
    FPClose(refnum);
    DSDisposeHandle(format);
    DSDisposeHandle(line);
}
void ScanLinesPeer(benchmark::State& state)
{
    FILE* const file = FilledFile("peer", kLineOfValues, kValueLines);
    int count = 0;
    double value = 0;
    for (auto _ : state) {
        rewind(file);
        for (int i = 0; i < kValueLines; i++)
            if (fscanf(file, "%d %lf", &count, &value) != 2)
                state.SkipWithError("cannot read");
    }
    fclose(file);
}
BENCHMARK(ScanLines)->Name("scan two values from each of 1000 lines/ours");
BENCHMARK(ScanLinesPeer)->Name("scan two values from each of 1000 lines/peer");

// -- Datalogs. The peer keeps no index, so it can only read from the start.

constexpr int kFirstRecords = 200;  // until the emulator has translated the code

void AppendRecords(benchmark::State& state)
{
    const DSTM& map = TheDisk().map;
    const PathRef path("/c/log", PathRef::kStringUnix);
    uint32_t refnum;
    if (RTFPOpen(&path, kReplaceOrCreateFile, kFMReadWrite, kFMDenyAll, &map, kString, &refnum, 0, nullptr))
        abort();
    LStrHandle text = Text(20);
    const auto append = [&] {
        if (FPWriteDatalog(refnum, &map, kLog, kString, &text))
            state.SkipWithError("cannot write");
    };
    for (int i = 0; i < kFirstRecords; i++)
        append();
    for (auto _ : state)
        append();
    FPClose(refnum);
    DSDisposeHandle(text);
}
void AppendRecordsPeer(benchmark::State& state)
{
    FILE* const file = FilledFile("peer", "", 0);
    const std::string text(20, 'x');
    const auto size = uint32_t(text.size());
    int count = 0;
    const auto append = [&] {
        fwrite(&size, sizeof size, 1, file);
        fwrite(text.data(), 1, text.size(), file);
        fflush(file);
        if (count++ % 128 == 0)  // as often as a datalog does
            fdatasync(fileno(file));
    };
    for (int i = 0; i < kFirstRecords; i++)
        append();
    for (auto _ : state)
        append();
    fclose(file);
}
BENCHMARK(AppendRecords)->Name("append a record/ours")->Iterations(10000);
BENCHMARK(AppendRecordsPeer)->Name("append a record/peer")->Iterations(10000);

constexpr int kRecords = 10000;

void ReadRecords(benchmark::State& state)
{
    const DSTM& map = TheDisk().map;
    const PathRef path("/c/records", PathRef::kStringUnix);
    uint32_t refnum;
    LStrArrayHandle texts = nullptr;
    if (RTFPOpen(&path, kReplaceOrCreateFile, kFMReadWrite, kFMDenyAll, &map, kString, &refnum, 0, nullptr) || LStrArrayResize(&texts, kRecords))
        abort();
    for (int i = 0; i < kRecords; i++)
        (*texts)->elements[i] = Text(20);
    if (FPWriteDatalog(refnum, &map, kLog, kStrings, &texts))
        abort();
    const int64_t start = 0;
    for (auto _ : state) {
        int32_t all = -1;
        if (FPSeek(refnum, &map, kLog, kPositionFromStart, &start, nullptr, 0) ||
            FPReadDatalog(refnum, &all, &texts, &map, kStrings, -1, kLog, 0, nullptr) || all != kRecords)
            state.SkipWithError("cannot read");
    }
    (void)LStrArrayResize(&texts, 0);
    FPClose(refnum);
}
void ReadRecordsPeer(benchmark::State& state)
{
    FILE* const file = FilledFile("peer", std::string("\0\0\0\x14", 4) + std::string(20, 'x'), kRecords);
    std::vector<std::string> texts(kRecords);
    for (auto _ : state) {
        fseek(file, 0, SEEK_SET);
        for (std::string& text : texts) {
            uint32_t size = 0;
            if (fread(&size, sizeof size, 1, file) != 1)
                state.SkipWithError("cannot read");
            text.resize(size);
            if (fread(text.data(), 1, size, file) != size)
                state.SkipWithError("cannot read");
        }
    }
    fclose(file);
}
BENCHMARK(ReadRecords)->Name("read 10000 records/ours");
BENCHMARK(ReadRecordsPeer)->Name("read 10000 records/peer");

}  // namespace
