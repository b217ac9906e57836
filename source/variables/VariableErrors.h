// The errors of variables, network streams and the I/O scan, in addition to those of the engine.
// Compiled programs and the modules for variables use the numbers.
#pragma once
#include <cstdint>

namespace fq::variable {

enum VariableErr : int32_t {
    kNoSchemeErr = int32_t(0x8BBB0005),
    kNoValueYetErr = int32_t(0x8BBB0006),             // nothing was written yet, or the type of the value is unknown
    kNotFromARootErr = int32_t(0x8BBB000A),
    kRightNotGrantedErr = int32_t(0x8BBB0014),

    // Invalid attributes of a variable
    kInitialValueTypeErr = int32_t(0x8BBB0017),
    kNotANumberErr = int32_t(0x8BBB0018),
    kNotABooleanErr = int32_t(0x8BBB0019),
    kNoInitialValueErr = int32_t(0x8BBB001A),
    kBadAccessErr = int32_t(0x8BBB001B),
    kNoAccessErr = int32_t(0x8BBB001C),
    kBadBoundAddressErr = int32_t(0x8BBB001D),        // also if a variable that is bound to a channel has no address
    kNoBoundAddressErr = int32_t(0x8BBB001E),
    kNoBindingErr = int32_t(0x8BBB0021),
    kBadSingleWriterErr = int32_t(0x8BBB0022),
    kBufferLengthErr = int32_t(0x8BBB0027),
    kArrayLengthErr = int32_t(0x8BBB0028),
    kPointsErr = int32_t(0x8BBB0029),
    kNoChannelErr = int32_t(0x8BBB002C),
    kRawRangeErr = int32_t(0x8BBB002F),
    kEngineeringRangeErr = int32_t(0x8BBB0031),
    kNoScalingTypeErr = int32_t(0x8BBB0032),
    kScalingIncompleteErr = int32_t(0x8BBB0033),
    kBadBufferErr = int32_t(0x8BBB0034),
    kNetworkBufferTooSmallErr = int32_t(0x8BBB0039),
    kNotAnIntegerErr = int32_t(0x8BBB0041),
    kLogFormatErr = int32_t(0x8BBB0042),
    kNoCoerceErr = int32_t(0x8BBB0062),

    kAliasUnresolvedErr = int32_t(0x8BBB0045),        // a warning: the configured address is used
    kNoSinglePointLibraryErr = int32_t(0x8BBB0046),
    kNoSubscriptionsErr = int32_t(0x8BBB0047),        // the publish-subscribe module has no functions for subscriptions
    kNoPubSubLibraryErr = int32_t(0x8BBB0048),
    kVariableTypeErr = int32_t(0x8BBB004B),           // the value's type differs from the node's
    kNoIOLibraryErr = int32_t(0x8BBB004C),
    kWireTypeErr = int32_t(0x8BBB004D),               // the wire's type differs from that of the open object
    kNotSupportedByObjectErr = int32_t(0x8BBB004E),
    kClosedErr = int32_t(0x8BBB004F),
    kIOOptionErr = int32_t(0x8BBB0051),
    kOtherClassErr = int32_t(0x8BBB0060),
    kNotOpenErr = int32_t(0x8BBB0061),
    kClosedForReadingErr = int32_t(0x8BBB0067),
    kBufferOfOneErr = int32_t(0x8BBB0068),
    kNoStreamAddressErr = int32_t(0x8BBB0069),

    // Invalid addresses
    kQueryOrFragmentErr = int32_t(0x8BBB0055),
    kBadSchemeErr = int32_t(0x8BBB0056),
    kNoAuthorityErr = int32_t(0x8BBB0057),
    kUserInfoErr = int32_t(0x8BBB0058),
    kBadHostErr = int32_t(0x8BBB0059),
    kBadPortErr = int32_t(0x8BBB005A),
    kBadSegmentErr = int32_t(0x8BBB005B),             // an empty segment, "." or ".."
    kSegmentCharacterErr = int32_t(0x8BBB005C),
    kPortNotAllowedErr = int32_t(0x8BBB005D),
    kRelativePathErr = int32_t(0x8BBB005E),
    kOnlyOnThisMachineErr = int32_t(0x8BBB005F),
    kEmptyURLErr = int32_t(0x8BBB0063),

    kBrowseFailedErr = int32_t(0x8ABC700A),           // there is no such item, or it can't be browsed

    // The I/O scan
    kEngineModeErr = int32_t(0x80DF0011),
    kStaleChannelErr = -66208,                        // the scan was configured anew: open the channel again
    kContainerSizeErr = -66229,                       // the array's length differs from the container's

    // Network streams
    kNoStreamLibraryErr = -314000,
    kOnlyWriterErr = -314001,                         // the end point can only write
    kOnlyReaderErr = -314002,
    kStreamRelativePathErr = -314006,
    kStreamElementsDifferErr = -314007,               // elements of different sizes can't be sent together
    kNoStreamBufferErr = -314102,                     // the buffer has no room for any element
    kStreamEndedErr = -314220,
    kStreamNoPathErr = -314227,
    kStreamTypeDiffersErr = -314304,                  // the types of both ends differ
    kStreamTypeErr = -314351,
    kStreamRightErr = -314352,
};

}  // namespace fq::variable
