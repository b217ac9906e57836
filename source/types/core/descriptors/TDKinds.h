// The kinds of type descriptors and of OM ids. Each kind has two reference classes, TDR<Kind> for reading and
// TDW<Kind> for writing. ITDVisitor has a Visit for each of them, in the order of these lists.
#pragma once

// X(kind, parent). A visitor that doesn't handle a kind treats it as its parent. The parent of a kind without one is
// the plain descriptor (TDR, TDW).
#define TD_DESCRIPTOR_KINDS(X)                   \
    X(AlignmentMarker, SingleContainer)          \
    X(AnalogWaveform, MeasureData)               \
    X(Int8Waveform, AnalogWaveform)              \
    X(Int16Waveform, AnalogWaveform)             \
    X(Int32Waveform, AnalogWaveform)             \
    X(Int64Waveform, AnalogWaveform)             \
    X(UInt8Waveform, AnalogWaveform)             \
    X(UInt16Waveform, AnalogWaveform)            \
    X(UInt32Waveform, AnalogWaveform)            \
    X(UInt64Waveform, AnalogWaveform)            \
    X(Float32Waveform, AnalogWaveform)           \
    X(Float64Waveform, AnalogWaveform)           \
    X(OldFloat64Waveform, AnalogWaveform)        \
    X(FloatExtWaveform, AnalogWaveform)          \
    X(Complex64Waveform, AnalogWaveform)         \
    X(Complex128Waveform, AnalogWaveform)        \
    X(ComplexExtWaveform, AnalogWaveform)        \
    X(ArrayBase, SingleContainer)                \
    X(Array, ArrayBase)                          \
    X(ArrayInterface, ArrayBase)                 \
    X(SubArray, ArrayBase)                       \
    X(ArrayDataPtr, ArrayBase)                   \
    X(SizedBlock, )                              \
    X(Block, SizedBlock)                         \
    X(AlignedBlock, SizedBlock)                  \
    X(BlockContainer, SingleContainer)           \
    X(TypeBlock, BlockContainer)                 \
    X(VoidBlock, BlockContainer)                 \
    X(RepeatedBlock, BlockContainer)             \
    X(Cluster, MultiContainer)                   \
    X(Container, )                               \
    X(SingleContainer, Container)                \
    X(MultiContainer, Container)                 \
    X(DataLogRefnum, ContainerRefnum)            \
    X(NotifierRefnum, ContainerRefnum)           \
    X(QueueRefnum, ContainerRefnum)              \
    X(DataValueRefnum, ContainerRefnum)          \
    X(UserEventRefnum, ContainerRefnum)          \
    X(JQObjRefnum, ContainerRefnum)              \
    X(FIFORefnum, ContainerRefnum)               \
    X(Function, MultiContainer)                  \
    X(OculRefnum, IORefnum)                      \
    X(VisaRefnum, IORefnum)                      \
    X(IVIRefnum, IORefnum)                       \
    X(UserDefinedRefnum, UDRefnum)               \
    X(UserDefinedTagRefnum, UDRefnum)            \
    X(UserDefinedTagFlattenRefnum, UDRefnum)     \
    X(SampraRefnum, UDRefnum)                    \
    X(MeasureData, )                             \
    X(Timestamp, MeasureData)                    \
    X(DigitalTable, MeasureData)                 \
    X(DigitalWaveform, MeasureData)              \
    X(ExpressDynamic, MeasureData)               \
    X(Numeric, )                                 \
    X(BasicNumeric, Numeric)                     \
    X(Int8, BasicNumeric)                        \
    X(Int16, BasicNumeric)                       \
    X(Int32, BasicNumeric)                       \
    X(Int64, BasicNumeric)                       \
    X(UInt8, BasicNumeric)                       \
    X(UInt16, BasicNumeric)                      \
    X(UInt32, BasicNumeric)                      \
    X(UInt64, BasicNumeric)                      \
    X(Float32, BasicNumeric)                     \
    X(Float64, BasicNumeric)                     \
    X(FloatExt, BasicNumeric)                    \
    X(Complex64, BasicNumeric)                   \
    X(Complex128, BasicNumeric)                  \
    X(ComplexExt, BasicNumeric)                  \
    X(FixedPoint, Numeric)                       \
    X(RCRefnum, Refnum)                          \
    X(IORefnum, RCRefnum)                        \
    X(UDRefnum, RCRefnum)                        \
    X(VarConfRefnum, Refnum)                     \
    X(CallbackRefnum, Refnum)                    \
    X(EventRegRefnum, Refnum)                    \
    X(UDClassInst, Refnum)                       \
    X(AutoRefnum, Refnum)                        \
    X(Boolean, )                                 \
    X(BooleanU16, )                              \
    X(Void, )                                    \
    X(Null, )                                    \
    X(PtrTo, SingleContainer)                    \
    X(Ptr, )                                     \
    X(PStr, )                                    \
    X(CStr, )                                    \
    X(InterfaceToData, )                         \
    X(PolyKQ, )                                  \
    X(Refnum, )                                  \
    X(SimpleRefnum, Refnum)                      \
    X(ContainerRefnum, Refnum)                   \
    X(GenericRefnum, SimpleRefnum)               \
    X(ByteStreamRefnum, SimpleRefnum)            \
    X(VantrelFileRefnum, SimpleRefnum)           \
    X(DeviceRefnum, SimpleRefnum)                \
    X(OccurrenceRefnum, SimpleRefnum)            \
    X(TCPNetConnRefnum, SimpleRefnum)            \
    X(MenuRefnum, SimpleRefnum)                  \
    X(FeedlinkRefnum, SimpleRefnum)              \
    X(UDPNetConnRefnum, SimpleRefnum)            \
    X(IrdaNetConnRefnum, SimpleRefnum)           \
    X(BlueToothRefnum, SimpleRefnum)             \
    X(StringBase, )                              \
    X(String, StringBase)                        \
    X(Pict, StringBase)                          \
    X(Path, StringBase)                          \
    X(TagBase, StringBase)                       \
    X(Tag, TagBase)                              \
    X(UserDefinedTag, TagBase)                   \
    X(SubString, StringBase)                     \
    X(JQVariant, )                               \
    X(ExtData, )                                 \
    X(OleVariant, ExtData)                       \
    X(IDispatch, ExtData)                        \
    X(IUnknown, ExtData)                         \
    X(DotNetRefnum, Refnum)

// The kinds of OM ids, which refnum descriptors contain. OMId is the plain OM id.
#define TD_OMID_KINDS(X)                         \
    X(BasicDAZu, OMId)                           \
    X(IOBaseDAZu, OMId)                          \
    X(IOOMId, IOBaseDAZu)                        \
    X(UserDefinedDAZu, IOBaseDAZu)               \
    X(ContainerDAZuBase, OMId)                   \
    X(ContainerDAZu, ContainerDAZuBase)          \
    X(JQObjDAZu, ContainerDAZuBase)              \
    X(AutoDAZu, OMId)                            \
    X(DotNetDAZu, OMId)                          \
    X(EventRegDAZu, OMId)                        \
    X(IVIOMId, IOBaseDAZu)                       \
    X(UDClassInstDAZu, OMId)

// Declares the reference classes for the descriptor and OM id kinds and fixes how many kinds there
// are. Both steps run the same two lists: the caller passes the name of a two-argument macro, and
// the list applies it to its rows in order. TD_DECLARE turns a row into a pair of forward
// declarations, TD_COUNT turns it into +1. The plain descriptor and the plain OM id have no row,
// so their pairs are declared by hand and counted as the two literal 1s. Code that needs a base
// class or a member must also see the class definitions.
class TDR;
// The root of the writing classes, which stands in as parent where a row leaves the parent empty.
// X(Boolean, ) is such a row, while X(Int8, BasicNumeric) reaches the root in three steps, through
// BasicNumeric and Numeric.
class TDW;
// OMId occurs in the second list only as a parent, as in X(BasicDAZu, OMId). It must be declared
// here because TD_DECLARE declares the kind of a row, not its parent.
class TDROMId;
// Rows of OM ids name OMId as their root, while rows of descriptors leave the parent empty. A
// macro can therefore build the parent class by pasting in both lists: TDW with an empty parent
// gives TDW, and TDW with OMId gives TDWOMId.
class TDWOMId;
// The parent is accepted but not used, because the lists pass two arguments. X(Int8, BasicNumeric)
// declares TDRInt8 and TDWInt8. The operands of ## aren't macro-expanded first, so a kind keeps
// its spelling here even if a macro of the same name exists.
#define TD_DECLARE(kind, parent) \
    class TDR##kind;             \
    class TDW##kind;
// A row may come before the row of its parent: AlignmentMarker is first, and its parent
// SingleContainer is 32nd. Forward declarations don't mind, but a macro that defined the classes
// with their bases in this order wouldn't compile, since a base class must be complete.
TD_DESCRIPTOR_KINDS(TD_DECLARE)
TD_OMID_KINDS(TD_DECLARE)
#undef TD_DECLARE

#define TD_COUNT(kind, parent) +1
constexpr int kTDKinds = 1 TD_DESCRIPTOR_KINDS(TD_COUNT) + 1 TD_OMID_KINDS(TD_COUNT);
#undef TD_COUNT
// The sum is 1 + 116 rows of descriptors + 1 + 12 rows of OM ids = 130. Adding or removing a row
// stops the build here until the number is changed too; ITDVisitor then needs the matching change.
// Moving or renaming a row keeps the sum and goes unnoticed. A row entered twice is caught only by
// this count, because repeated forward declarations are legal.
static_assert(kTDKinds == 130);
