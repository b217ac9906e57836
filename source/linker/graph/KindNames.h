// The kinds of link objects, of references between them and of libraries' items, for files, hosts, and code that doesn't include their
// classes. Kinds that only their classes name have their codes there.
#pragma once
#include "core/Types.h"

// Says which class of objects, references or items is meant: its kType.
using KindCode = QuadChar;

constexpr KindCode
    kLinkBaseType = MakeQuadChar("BASE"),               // of every object and every reference; none is exactly it

    // Objects
    kAnyKQLinkObjType = MakeQuadChar("BSKQ"),           // the next three
    kKQLinkObjType = MakeQuadChar("JQIN"),
    kControlKQLinkObjType = MakeQuadChar("JQCC"),
    kPolyKQLinkObjType = MakeQuadChar("POLY"),
    kDSLinkObjType = MakeQuadChar("KQDS"),              // of a unit's data space
    kLibraryLinkObjType = MakeQuadChar("LIBR"),         // also the next three
    kClassLinkObjType = MakeQuadChar("CLIB"),
    kPackedLibraryLinkObjType = MakeQuadChar("LIBP"),
    kStatechartLibraryType = MakeQuadChar("JQSC"),
    kLibraryDataLinkObjType = MakeQuadChar("LDLO"),
    kClassAPILinkObjType = MakeQuadChar("UDPI"),
    kExtLibLinkObjType = MakeQuadChar("XLib"),
    kExtFuncLinkObjType = MakeQuadChar("XFun"),
    kCodeNodeLinkObjType = MakeQuadChar("JQSB"),
    kScriptLinkObjType = MakeQuadChar("SFTB"),
    kFilePathLinkObjType = MakeQuadChar("XFil"),
    kVariableLinkObjType = MakeQuadChar("VrLO"),

    // References of units
    kAnyItemRef = MakeQuadChar("KQ2X"),                 // to anything
    kAnyKQRef = MakeQuadChar("BSVB"),                   // to a unit
    kCallRef = MakeQuadChar("KQKQ"),
    kProgramReturnRef = MakeQuadChar("KQPR"),           // to one whose results hold the run's types
    kPolyRef = MakeQuadChar("KQPV"),
    kControlRef = MakeQuadChar("KQCC"),
    kAdaptiveRef = MakeQuadChar("KQAV"),
    kInstanceRef = MakeQuadChar("KQIV"),
    kStaticRef = MakeQuadChar("BSVR"),                  // it holds one to the unit
    kMethodRef = MakeQuadChar("KQPI"),                  // to a method of classes
    kOwnerRef = MakeQuadChar("IVOV"),                   // to the unit in whose file it lies
    kOwningLibraryRef = MakeQuadChar("KQLB"),
    kLibraryDataRef = MakeQuadChar("V2LD"),             // to a value that a library holds

    // Of data spaces
    kDataSpaceRef = MakeQuadChar("DSLR"),               // any
    kDSToDSRef = MakeQuadChar("DSDS"),
    kExtFuncRef = MakeQuadChar("DSEF"),
    kCodeNodeRef = MakeQuadChar("DSCN"),
    kScriptRef = MakeQuadChar("DSSC"),

    // Of libraries and classes
    kLibraryToKQRef = MakeQuadChar("LBAB"),             // also the next three
    kAnyMemberRef = MakeQuadChar("C2kq"),               // also the next two
    kMemberRef = MakeQuadChar("C2KQ"),
    kPrivateDataRef = MakeQuadChar("C2Pr"),
    kLibraryToFileRef = MakeQuadChar("LBFL"),

    // Items of libraries
    kFolderItem = MakeQuadChar("LBFL"),
    kKQItem = MakeQuadChar("LBKQ"),
    kSubLibraryItem = MakeQuadChar("LBLB"),
    kVariableItem = MakeQuadChar("LBVR"),
    kFileItem = MakeQuadChar("LBFI"),
    kNonFileItem = MakeQuadChar("LBNF"),
    kDataItem = MakeQuadChar("LBDI"),
    kHelpItem = MakeQuadChar("LBHE"),
    kHyperlinkItem = MakeQuadChar("LBHL"),
    kMemberItem = MakeQuadChar("CMem"),                 // these three only of classes
    kPropertyDefItem = MakeQuadChar("CDef"),
    kPrivateDataItem = MakeQuadChar("CPrv");
