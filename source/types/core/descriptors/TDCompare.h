// Comparison of whole descriptors. The flags say which differences count, also inside elements. The result is a set
// of differences, 0 if there are none.
#pragma once
#include <cstdint>

class TDImp;

// Which differences count, added up. Without flags every difference counts but those between labels. A note such as
// "refnums:" says what a flag does for types of that kind.
using CmpFlags = int32_t;
constexpr uint32_t kCmpLabels = 0x1;
constexpr uint32_t kCmpInnerLabels = 0x2;            // labels of the descriptors inside
constexpr uint32_t kCmpTypedefsAsTypes = 0x4;        // types from different typedefs are different
constexpr uint32_t kCmpAnyTypedef = 0x8;             // all typedefs are equal
constexpr uint32_t kCmpAnySizes = 0x10;              // arrays and strings: differences in size, or between a value and a view, don't count
constexpr uint32_t kCmpCallable = 0x20;              // functions: only differences that a caller notices
constexpr uint32_t kCmpFlagWords = 0x40;             // also compare the type codes, and whether there is a label
constexpr uint32_t kCmpAnyFixedPoint = 0x80;         // all fixed-point types are equal
// Accept types that can stand for a refnum: unsigned integers of 32 and 64 bits equal refnums, a string may name a
// queue or a notifier, and a cluster may be the probe of a class.
constexpr uint32_t kCmpForRefnum = 0x100;
constexpr uint32_t kCmpClassesOnly = 0x200;          // user-defined refnums: compare their classes, not their tags
// Ask whether the first type can take data of the second. A fixed-point type must be able to take all values.
constexpr uint32_t kCmpConvertible = 0x2000;
// A cluster may stand for an array with one variable dimension, a number without units for one with units, and a
// value for a variant that holds it.
constexpr uint32_t kCmpStandIns = 0x4000;
constexpr uint32_t kCmpNoTypedefFlags = 0x8000;      // typedefs may differ in their flag word
constexpr uint32_t kCmpByKind = 0x10000;             // a digital waveform differs from a digital table; all classes count as related
constexpr uint32_t kCmpMDTElements = 0x20000;        // measurement data: compare the clusters, not the flavors
constexpr uint32_t kCmpNoTypedefs = 0x40000;         // ignore typedefs; functions: only at terminals that dispatch dynamically
constexpr uint32_t kCmpNoNegativeUnits = 0x80000;    // don't compare units if the first type's units have a negative base unit
constexpr uint32_t kCmpUnderlyingType = 0x100000;    // internal: compare the type behind a typedef
constexpr uint32_t kCmpMeasureDataOnly = 0x200000;   // only measurement data convert into measurement data
constexpr uint32_t kCmpOverride = 0x400000;          // functions: apply kCmpNoTypedefs also at terminals whose type a class may narrow
constexpr uint32_t kCmpNumberForEnum = 0x800000;     // a plain number equals an enum if the number is the first type
constexpr uint32_t kCmpNoElementSizes = 0x1000000;   // functions: ignore kDiffSizes at terminals
constexpr uint32_t kCmpNoElementMatch = 0x2000000;   // do not look for kDiffElementMatch
constexpr uint32_t kCmpNoSmallerSizes = 0x4000000;   // do not look for kDiffSmaller
constexpr uint32_t kCmpGeneric = 0x8000000;
constexpr uint32_t kCmpEphemeral = 0x10000000;
constexpr uint32_t kCmpNoThralls = 0x20000000;       // functions: ignore thralls
constexpr uint32_t kCmpAnyObject = 0x40000000;       // refnums: the kind of object doesn't matter
constexpr uint32_t kCmpSkipTags = 0x80000000;        // user-defined refnums: don't compare their tags

// The differences that were found, added up.
using CmpResult = uint32_t;
// Another typedef. Integers: only the sign differs. Refnums: one of them accepts objects of any kind. Polymorphic
// units: another time stamp.
constexpr uint32_t kDiffSlight = 0x1;
// Arrays: not all elements would fit. Strings: one type is a string, the other a tag. Classes: the second descends
// from the first.
constexpr uint32_t kDiffSmaller = 0x2;
constexpr uint32_t kDiffSizes = 0x8;           // the declared sizes differ, or one type is a view
constexpr uint32_t kDiffConvert = 0x10;        // another kind, but the data can be converted; refnums: the other class is more specific
constexpr uint32_t kDiffClass = 0x40;          // refnums: the class differs
constexpr uint32_t kDiffEnumItems = 0x80;
constexpr uint32_t kDiffType = 0x100;
constexpr uint32_t kDiffDims = 0x200;          // the number of dimensions differs
constexpr uint32_t kDiffElementMatch = 0x400;  // the other type matches the element of this array
constexpr uint32_t kDiffUnits = 0x800;
constexpr uint32_t kDiffFields = 0x1000;       // the number of fields differs
constexpr uint32_t kDiffParts = 0x2000;        // refnums: the types that they hold differ; functions: their terminals behave differently
constexpr uint32_t kDiffRefnumKind = 0x4000;
constexpr uint32_t kDiffLabel = 0x8000;
constexpr uint32_t kDiffNotConvertible = 0x7FC0;  // the differences that no conversion can overcome

// Compares two descriptors as TDR::CmpTD does. Kinds use it to compare their elements. Neither may be null.
uint32_t CmpTDImp(const TDImp* a, const TDImp* b, CmpFlags flags);
// Treats a cluster with a single field as that field.
uint32_t CmpTDThroughSingleClusters(const TDImp* a, const TDImp* b);
// Defines a total order. Returns 0 only for equal content, and a negative number if `a` comes first.
int32_t CompareTDImpForSorting(const TDImp* a, const TDImp* b);
bool ConversionIsLossless(const TDImp* a, const TDImp* b);
