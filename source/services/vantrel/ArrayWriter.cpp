/*
 * Appends the arrays of programs to channels, which are created if they don't exist yet. Each
 * element type is first mapped to one of the module's types, then the channel object is looked up,
 * its unit is stored, and the values are handed over. Tables go either row by row, with one call
 * for the values of each channel, or interleaved, where the channels are described first and a
 * single block of values follows.
 */
#include "services/vantrel/ArrayWriter.h"
#include "data/units/Units.h"
#include "services/vantrel/ArrayData.h"
#include "services/vantrel/Properties.h"
#include "services/vantrel/VantrelLibrary.h"
#include "text/strings/LString.h"

static int32_t ChannelType(const TDR& element)
{
    if (element.IsTimestamp())
        return kVntTime;
    // Booleans of 16 bits don't match here and must pass the numeric test below.
    if (element.IsBool() && !element.IsBoolU16())
        return kVntUInt8;
    if (element.IsStringOnly())
        return kVntString;
    // The attribute flag isn't part of the number type, and the module gets the bare code.
    const TDTypeCode type = TDTypeCode(element.GetTypeCode() & ~kTCWithAttribute);
    // Fixed-point numbers are accepted only if they take as many bytes in memory as the module
    // expects for their type, since the values are passed on unconverted.
    if (!element.IsNumeric() || (element.IsFixedPoint() && element.DataSize() != VntDataTypeSize(type)))
        throw vntException(kVntChannelTypeErr);
    return type;
}

static void PutUnit(const TDR& element, int32_t file, int32_t object)
{
    const std::string unit = element.IsNumeric() && element.HasUnits() ? UnitsToString(element) : std::string();
    if (!unit.empty())
        PutVantrelProperty(kVntUnit, unit, file, object);
}

static void WriteStrings(uint32_t count, const LStrHandle* strings, int32_t file, int32_t object)
{
    // Only pointers into the program's strings are collected, so the strings must stay unchanged
    // until the module's call returns.
    std::vector<const char*> texts(count);
    std::vector<uint32_t> lengths(count);
    for (uint32_t i = 0; i < count; i++) {
        texts[i] = reinterpret_cast<const char*>(LHStrBuf(strings[i]));
        lengths[i] = LHStrLen(strings[i]);
    }
    if (count)
        gVantrel.VntObjRawSetStringA(kVntString, count, texts.data(), lengths.data(), file, object);
}

void WriteVantrelChannel(const TDR& element, uint32_t count, const void* values, const std::string& objectPath, VntFile file, std::vector<int32_t>* writtenInOut)
{
    // Comes first, so that an unsupported type throws before a channel is created.
    const int32_t type = ChannelType(element);
    writtenInOut->push_back(EnsureVantrelObject(objectPath, kVntChannel, file));
    if (type == kVntString)
        return WriteStrings(count, static_cast<const LStrHandle*>(values), file, writtenInOut->back());
    PutUnit(element, file, writtenInOut->back());
    gVantrel.VntObjRawSet(type, count, values, file, writtenInOut->back());
}

void WriteVantrelArrayChannels(const TDR& arrayType, const void* array, const VantrelPlace& place, uint32_t firstNameIndex, const char* rowPropertyOrNone,
                               std::vector<int32_t>* writtenInOut)
{
    const VantrelInput input(arrayType, array);
    if (!input.IsTable())
        return WriteVantrelChannel(input.Element(), input.Count(), input.At(0), place.ChannelPath(firstNameIndex), place.file, writtenInOut);
    // A table of 3 rows and 100 columns with firstNameIndex 2 puts 100 values into each of the
    // channels 2, 3 and 4, whose row properties are 0, 1 and 2. Rows without columns still create
    // their channels.
    for (uint32_t row = 0; row < input.Rows(); row++) {
        WriteVantrelChannel(input.Element(), input.Columns(), input.At(row), place.ChannelPath(firstNameIndex + row), place.file, writtenInOut);
        PutVantrelProperty(rowPropertyOrNone, int32_t(row), place.file, writtenInOut->back());
    }
}

void WriteVantrelInterleaved(const TDR& arrayType, const void* array, const VantrelPlace& place, uint32_t firstNameIndex, const char* columnProperty,
                             std::vector<int32_t>* writtenInOut)
{
    const VantrelInput input(arrayType, array);
    const int32_t storedType = ChannelType(input.Element());
    // A one-dimensional array of 5 elements thus becomes 5 channels with one value each.
    const uint32_t columns = input.IsTable() ? input.Columns() : input.Count(), rows = input.IsTable() ? input.Rows() : 1;
    // The distance between two values of one channel: 32 bytes for 4 columns of 8-byte numbers.
    // With 100 rows, the block below has 3200 bytes.
    const uint32_t scanBytes = input.Element().DataSize() * columns;
    for (uint32_t column = 0; column < columns; column++) {
        const int32_t object = EnsureVantrelObject(place.ChannelPath(firstNameIndex + column), kVntChannel, place.file);
        writtenInOut->push_back(object);
        PutVantrelProperty(columnProperty, int32_t(column), place.file, object);
        PutUnit(input.Element(), place.file, object);
        gVantrel.VntObjSetIdx(storedType, -1, 1, rows, scanBytes, place.file, object);
    }
    // The block may be the temporary copy, which is freed when this function returns; the last
    // argument passes that on.
    if (columns)
        gVantrel.VntSgmtRawSet(storedType, rows * scanBytes, input.At(0), place.file, input.IsCopy());
}
