// Comparison of whole descriptors. Flags say which differences count; elements are compared with the
// same flags. The result is a set of differences, 0 when there is none.
#pragma once
#include <cstdint>

using CmpResultSoFar = uint32_t;  // a CmpResult, to which more differences are added

class TDImp;

// Which differences count, added up: none of them compares all but labels. Where a kind takes a bit for something of its own, the line says so.
using CmpFlags = int32_t;
constexpr uint32_t kCmpLabels = 0x1;
constexpr uint32_t kCmpInnerLabels = 0x2;            // labels below this level
constexpr uint32_t kCmpTypedefsAsTypes = 0x4;        // another typedef is another type
constexpr uint32_t kCmpAnyTypedef = 0x8;             // all typedefs are equal
constexpr uint32_t kCmpAnySizes = 0x10;              // arrays and strings: other sizes, and views of them, are no difference
constexpr uint32_t kCmpCallable = 0x20;              // functions: only what a caller notices
constexpr uint32_t kCmpFlagWords = 0x40;             // also type codes and whether there is a label
constexpr uint32_t kCmpAnyFixedPoint = 0x80;         // all fixed-point types are equal
constexpr uint32_t kCmpForRefnum = 0x100;            // unsigned integers of 32 and 64 bits are equal to refnums, a string may name a queue or a notifier,
                                                     // and a cluster may be the probe of a class
constexpr uint32_t kCmpClassesOnly = 0x200;          // user-defined refnums: not their tags
constexpr uint32_t kCmpConvertible = 0x2000;         // whether the first one can take data of the second; fixed point: all of its values
constexpr uint32_t kCmpStandIns = 0x4000;            // a cluster may stand for an array with one variable dimension, a number without units for one with
                                                     // units, and for a variant what it holds
constexpr uint32_t kCmpNoTypedefFlags = 0x8000;      // typedefs may differ in their own flag word
constexpr uint32_t kCmpByKind = 0x10000;             // a digital waveform is no digital table; all classes are related
constexpr uint32_t kCmpMDTElements = 0x20000;        // measurement data: the clusters, not the flavors
constexpr uint32_t kCmpNoTypedefs = 0x40000;         // as if there were none; functions: at terminals that dispatch dynamically
constexpr uint32_t kCmpNoNegativeUnits = 0x80000;    // units are not compared when the first one's have a base unit below 0
constexpr uint32_t kCmpUnderlyingType = 0x100000;    // internal: the type behind a typedef
constexpr uint32_t kCmpMeasureDataOnly = 0x200000;   // data of other types do not convert into measurement data
constexpr uint32_t kCmpOverride = 0x400000;          // functions: kCmpNoTypedefs also at terminals that a class may narrow
constexpr uint32_t kCmpNumberForEnum = 0x800000;     // a plain number is equal to an enum, if the number comes first
constexpr uint32_t kCmpNoElementSizes = 0x1000000;   // functions: kDiffSizes of a terminal does not count
constexpr uint32_t kCmpNoElementMatch = 0x2000000;   // do not look for kDiffElementMatch
constexpr uint32_t kCmpNoSmallerSizes = 0x4000000;   // do not look for kDiffSmaller
constexpr uint32_t kCmpGeneric = 0x8000000;
constexpr uint32_t kCmpEphemeral = 0x10000000;
constexpr uint32_t kCmpNoThralls = 0x20000000;       // functions
constexpr uint32_t kCmpAnyObject = 0x40000000;       // refnums: whatever objects they stand for
constexpr uint32_t kCmpSkipTags = 0x80000000;        // user-defined refnums

// The differences found, added up.
using CmpResult = uint32_t;
constexpr uint32_t kDiffSlight = 0x1;          // another typedef; integers: only the sign; refnums: one is for objects of any kind; polymorphic
                                               // units: another time
constexpr uint32_t kDiffSmaller = 0x2;         // arrays: not all elements would fit; a string and a tag; classes: the second descends from the first
constexpr uint32_t kDiffSizes = 0x8;           // declared sizes, or one is a view
constexpr uint32_t kDiffConvert = 0x10;        // data of another kind, but convertible; refnums: the other class is a more specific one
constexpr uint32_t kDiffClass = 0x40;          // refnums: the class
constexpr uint32_t kDiffEnumItems = 0x80;
constexpr uint32_t kDiffType = 0x100;
constexpr uint32_t kDiffDims = 0x200;          // the number of dimensions
constexpr uint32_t kDiffElementMatch = 0x400;  // the other type is like the element of this array
constexpr uint32_t kDiffUnits = 0x800;
constexpr uint32_t kDiffFields = 0x1000;       // the number of fields
constexpr uint32_t kDiffParts = 0x2000;        // refnums: the type they hold; functions: what their terminals do
constexpr uint32_t kDiffRefnumKind = 0x4000;
constexpr uint32_t kDiffLabel = 0x8000;
constexpr uint32_t kDiffNotConvertible = 0x7FC0;  // what no conversion bridges

// The comparison of TDR::CmpTD for two descriptors; kinds compare their elements with it. None may be null.
uint32_t CmpTDImp(const TDImp* a, const TDImp* b, CmpFlags flags);
// Takes a cluster of one field for that field.
uint32_t CmpTDThroughSingleClusters(const TDImp* a, const TDImp* b);
// A total order, equal only for equal content; negative: a comes first.
int32_t CompareTDImpForSorting(const TDImp* a, const TDImp* b);
bool ConversionIsLossless(const TDImp* a, const TDImp* b);
