// The engine's error codes. Files, peers and compiled programs know them by number, so a number never changes, and each
// has one name. Users read the texts in resources/errors. 0 is success everywhere.
//
// Some areas have numbers of their own besides, which may overlap with these: settings files, formats, GPIB, downloads from
// hosts, and what libraries of others answer. Each has its list in a header of the area.
#pragma once
#include <cstdint>

using MgErr = int32_t;

constexpr MgErr
    kNoErr = 0,
    kArgErr = 1,                // bad argument, also a null output pointer
    kMemErr = 2,                // out of memory
    kHandleErr = 3,             // not a valid handle or pointer
    kEndOfFileErr = 4,          // end of file or bad position
    kFileLockedErr = 5,
    kIOErr = 6,                 // any other input or output failure
    kNotFoundErr = 7,           // file, folder or library
    kPermissionErr = 8,         // no permission, or read-only; also a port that there can't be
    kDiskFullErr = 9,
    kExistsErr = 10,
    kTooManyFilesErr = 11,
    kFileTypeErr = 12,          // files here can't have that type
    kNotResourceFileErr = 13,   // also a resource refnum that is not open
    kDuplicateResourceErr = 14,
    kResourceNotFoundErr = 15,  // resource, resource type or symbol
    kNoElementErr = 16,         // a host names no element of a queue
    kConfigNoTypeErr = 19,      // no configuration type of that code
    kConfigNotSetErr = 20,      // the caller keeps its default
    kConfigBadTextErr = 21,     // configuration text that cannot be parsed
    kConfigMemErr = 22,
    kCodeLinkErr = 23,          // code resource that cannot be linked
    kOldCodeErr = 24,           // code resource in a form that isn't used any more
    kDeviceNotOpenErr = 36,
    kDriverErr = 37,            // driver missing or failed
    kNoRequestBlockErr = 38,
    kElementResetErr = 41,      // the run was reset while the element worked
    kFailureErr = 42,           // general failure, also any foreign exception
    kCancelledErr = 43,
    kNotSupportedErr = 53,      // not supported on this target

    // Connections, and everything that answers later
    kBadAddressErr = 54,        // or an unknown host
    kInProgressErr = 55,        // no failure: the answer follows
    kNetTimeoutErr = 56,
    kConnBusyErr = 57,
    kProtocolErr = 58,          // protocol or operation that this target doesn't have
    kNetDownErr = 59,           // down, unreachable or reset
    kAddressInUseErr = 60,      // also: somebody waits at the listener already
    kNoBufferSpaceErr = 61,
    kConnAbortedErr = 62,
    kConnRefusedErr = 63,
    kNotConnectedErr = 64,
    kIsConnectedErr = 65,
    kConnClosedErr = 66,        // by the peer, or by NCClose

    kNoOccurWaitErr = 68,       // occurrence wait never created
    kOccurGoneErr = 69,         // handler armed for a vanished occurrence
    kOccurRingFullErr = 70,
    kNoDatalogErr = 71,
    kCorruptErr = 74,           // buffer overrun, corrupt record, failed check of the memory zone
    kFormatTypeErr = 81,        // the conversion doesn't go with its argument
    kFormatCodeErr = 82,        // no such conversion
    kFormatTooFewErr = 83,      // conversions
    kFormatTooManyErr = 84,
    kFormatMatchErr = 85,       // the text that is read differs from the format
    kSignatureErr = 89,
    kNoAttributeErr = 90,       // a variant has no attribute of that name
    kMismatchedTypeErr = 91,    // a value cannot be converted to the type asked for
    kNotAnAppErr = 101,
    kOtherIVIDriverErr = 102,
    kNoIVIClassErr = 103,       // or no session
    kMulticastOnPlainErr = 108,
    kPlainOnMulticastErr = 109,
    kNoMulticastGroupErr = 110,
    kReceiveOnlyErr = 111,
    kSendOnlyErr = 112,
    kMessageTooLongErr = 113,
    kBufferEmptyErr = 114,
    kBufferFullErr = 115,
    kFlattenedDataErr = 116,    // corrupt flattened data
    kGuidTextErr = 121,
    kNewerFileErr = 122,        // file format newer than this engine
    kTimeoutErr = 123,
    kZeroByteErr = 124,         // a text meant for a C string contains a 0 byte

    // Program units and those who use them
    kWrongStateErr = 1000,      // not in the present state of the unit, or of what else is asked
    kNoPanelEventsErr = 1001,
    kKQBadErr = 1003,           // the unit cannot run
    kNotInMemoryErr = 1004,     // no such unit or object
    kNoCodeLoadedErr = 1011,    // what came has no code for this target
    kNoCodeForPlatformErr = 1012,
    kNotOnTargetErr = 1013,     // a member that other targets have
    kUnspecifiedErr = 1018,
    kBadAppRefErr = 1025,
    kBadKQRefErr = 1026,        // also a host's or client's number of a unit
    kNotReservedErr = 1027,     // or it is being called
    kNoPropertyErr = 1028,      // of that number
    kReadOnlyErr = 1029,        // the property
    kHeldByOthersErr = 1030,
    kWrongPaneErr = 1031,       // the unit's type isn't the caller's, or can't change now
    kForbiddenErr = 1032,       // to clients elsewhere, or by the settings
    kWrongKQKindErr = 1035,     // units of its kind can't do that
    kNoMethodErr = 1036,        // of that number
    kPeerVersionErr = 1037,     // too old or too new to talk to
    kStoppedErr = 1039,         // reset before it had finished, or nobody is left who answers
    kRecursionErr = 1042,       // the unit runs further up in the same chain of calls
    kNotInThisSystemErr = 1043,  // but in one where programs are written
    kKQLockedErr = 1044,
    kNothingToCloseErr = 1045,
    kNoScriptInstanceErr = 1046,
    kScriptInputErr = 1047,
    kScriptOutputErr = 1048,
    kBadScriptErr = 1049,
    kScriptRunErr = 1050,
    kOtherKQInMemoryErr = 1051,  // another version of the unit than the one that a host sends
    kNoScriptServerErr = 1053,
    kBadObjRefErr = 1055,       // a refnum of nothing, or of nothing any more
    kWrongClassErr = 1057,      // the object isn't of the class asked for
    kWrongFileKindErr = 1059,   // something is there, but no unit or class, or it is a folder
    kNotImplementedErr = 1072,  // also data of a type that has no objects
    kNotDebugCapableErr = 1076,
    kMissingExternalErr = 1078,
    kStartupAppMissingErr = 1079,
    kStartupAppInvalidErr = 1080,
    kMissingValueErr = 1088,    // which has to be given
    kScriptRunSomewhereErr = 1089,
    kUnknownMessageErr = 1091,
    kTypeDiffersErr = 1094,     // the queue of that name has elements of another type
    kOnlyReentrantErr = 1096,
    kExternalExceptionErr = 1097,
    kNoSuchNameErr = 1100,      // no queue is so called

    // Values in XML
    kXMLNoTextErr = 1102,
    kXMLNoValueErr = 1103,      // no element of a value where one is due
    kXMLNoEndErr = 1104,
    kXMLNoChildErr = 1105,      // the element lacks a part, or it has another place
    kXMLMismatchErr = 1106,     // the value is of another type, or elements don't nest
    kXMLEnumItemsErr = 1107,    // the type has other items
    kXMLBadValueErr = 1108,
    kXMLUnreadableErr = 1109,   // no data of that type can be read

    kNoOMClassMgrErr = 1112,    // no manager serves the OM id
    kNoOMClassErr = 1113,       // nobody knows its class
    kFeedReadOnlyErr = 1114,
    kFeedWriteOnlyErr = 1115,
    kUnitCannotLoadErr = 1124,
    kNewerVersionErr = 1125,    // a unit, library, project or datalog of a newer system
    kOlderVersionErr = 1126,    // one of a system that is too old
    kIsTemplateErr = 1127,
    kUnresponsiveErr = 1130,
    kFeedIsWaitingErr = 1132,   // a read during anything but the next two
    kFeedIsConnectingErr = 1133,
    kFeedWaitsForDataErr = 1134,
    kLibraryFailedErr = 1138,   // it threw something
    kNoFeedModuleErr = 1143,
    kNoMemoryForDataErr = 1156,
    kCompletedErr = 1170,       // no error: the clump goes on. 0 tells it to wait
    kFeedIsBusyErr = 1180,
    kFeedNotAcknowledgedErr = 1183,
    kStaticCallUsesItErr = 1198,
    kNoSuchElementErr = 1304,   // an index outside the array

    // Panels on other machines
    kClientAddressErr = 1341,
    kPanelProtocolErr = 1344,
    kPanelVersionErr = 1345,
    kPanelNotSentErr = 1348,    // no such unit, or none that can be sent
    kPanelRefusedErr = 1349,
    kPanelBrokenErr = 1350,
    kPanelKindErr = 1351,
    kPanelNotFoundErr = 1352,
    kPanelEditedErr = 1353,

    // Classes, libraries and contexts
    kPlaceholderClassErr = 1373,
    kNotAuthorizedErr = 1379,
    kLibraryAccessErr = 1390,   // the unit is private to its library
    kClassNotInMemoryErr = 1393,
    kNoImplementationErr = 1394,
    kNotOfExpectedClassErr = 1400,
    kNewerClassDataErr = 1401,
    kUnknownClassDataErr = 1402,  // of a version that the class doesn't know any more
    kClassDataMismatchErr = 1403,
    kNoTargetsPathErr = 1407,
    kNoNodeNameErr = 1418,
    kNoContextNameErr = 1420,
    kNoShortNameErr = 1421,
    kNoExecBehaviorErr = 1422,  // the context runs no units
    kNoContextErr = 1424,
    kNoProtocolContextErr = 1425,
    kContextNameTakenErr = 1426,
    kOtherContextFlagsErr = 1427,
    kNoSuchCommandErr = 1429,
    kNotAbsolutePathErr = 1430,
    kNewerArchiveErr = 1438,
    kDebuggedAlreadyErr = 1443,
    kNoDebuggableUnitErr = 1444,
    kNameTakenErr = 1445,       // a unit of that name is in memory
    kNotOfTargetClassErr = 1448,
    kOlderLibraryErr = 1452,
    kOtherContextErr = 1486,
    kQueueContextErr = 1491,    // it belongs to another application context
    kNotifierContextErr = 1492,
    kBadLibraryErr = 1498,
    kOthersEventErr = 1500,     // the event belongs to another application context
    kBadLocatorReplyErr = 1509,
    kLocatorRefusedErr = 1510,
    kNoServicePortErr = 1511,   // nobody of that name is known
    kContextEndsErr = 1512,
    kNoSuchFieldErr = 1514,     // an index outside the cluster
    kDamagedGuardErr = 1516,    // an external function wrote behind its data
    kNotResolvedErr = 1527,     // a class, or one of its ancestors, isn't complete in memory
    kNoCloneErr = 1529,
    kImplementationNotReservedErr = 1530,
    kBadClassErr = 1531,
    kNoFurtherLoadsErr = 1532,  // the application instance is closing
    kSectorSizeErr = 1544,
    kSectorAlignmentErr = 1545,
    kZeroLengthErr = 1548,      // of a queue
    kKQKindErr = 1553,          // no unit of that kind can be here
    kBadDataValueRefErr = 1556,
    kLockedTwiceErr = 1557,
    kOtherValueTypeErr = 1558,
    kNeedsFriendsErr = 1559,
    kItselfAsFriendErr = 1560,
    kForeignFriendErr = 1561,
    kOlderPackedLibraryErr = 1571,
    kOtherPlatformErr = 1573,

    kAutomationErr = 3001,      // no automation object can be reached
    kNoTypedAccessErr = 8383;   // a variant's value is of another kind than the one asked for
