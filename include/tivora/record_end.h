// Why records end: one numbering, from the file writer up to OnRecordEnd.
#pragma once

namespace VUMO::TIVORA {

// From kRecordPlayFailed on: that number plus the VUMO::AV::VumoAVAPIState
// with which the play failed.
enum VumoRecordEndReason : int {
    kRecordEndedWell = 0,
    kRecordFailed = 1,  // also when it was stopped before its first frame; it leaves no file
    kRecordPathTooLong = 2,
    kRecordFileNotOpened = 3,
    kRecordDiskFull = 4,
    kRecordContainerFailed = 5,  // also when a stream demands too much of it
    kRecordHeaderFailed = 6,
    kRecordBadDescriptor = 7,
    // Also when more than 10 MB of the stream wait for the disk, or for OnRecordData. A nearby
    // server can bring that about when it sends the cached pictures of a 4K stream at once.
    kRecordWriteFailed = 8,
    kRecordRefused = 9,            // another record writes into the file, or nothing can record
    kRecordUnknownContainer = 10,  // the path's extension names none
    kRecordEngineNotRunning = 11,
    kRecordNoFolder = 1000,
    kRecordMixRuns = 1001,
    kRecordPlayFailed = 100000,
};

}  // namespace VUMO::TIVORA
