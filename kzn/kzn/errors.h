#pragma once

#include "platform/core/error.h"

// The engine's own codes. Those of the platform's libraries stand in their headers. A code may have several texts.
// clang-format off
#define QUIRN_ERRORS(ERROR) \
    ERROR(errorNone, -1, "No code of its own: the text says what failed") \
    ERROR(errorFileExists, 99, "A file that is to be written exists already") \
    ERROR(errorSettings, 1401, "Settings that contradict each other, or a topology that cannot be") \
    ERROR(errorSuspended, 1402, "The query is suspended") \
    ERROR(errorUnknownQuery, 1403, "No such query, or none was named") \
    ERROR(errorJoinFlags, 1405, "Flags that a join cannot have") \
    ERROR(errorNoReply, 1406, "No agent of a channel answered, or a socket for the agents failed") \
    ERROR(errorTimeLimit, 1407, "The query ran longer than it may, or a control command waited too long for its turn") \
    ERROR(errorMatchLimit, 1408, "A join found more match candidates than it may") \
    ERROR(errorDataValue, 1409, "A value or result cannot be had, or a request or position makes no sense") \
    ERROR(errorFile, 1410, "A file, directory or workunit cannot be resolved or opened") \
    ERROR(errorVersion, 1411, "Parts that do not fit each other: a query library and this engine, a file and its copy") \
    ERROR(errorPipeProgram, 1414, "A program failed, or an activity has no place in an agent") \
    ERROR(errorLock, 1415, "Not all servers could be locked") \
    ERROR(errorKeepRight, 1417, "An operation that the engine does not offer, such as a DEDUP that keeps more than one of the last rows") \
    ERROR(errorAccessDenied, 1418, "Not permitted here") \
    ERROR(errorTooManyActiveQueries, 1419, "Too many queries are running") \
    ERROR(errorFileOpen, 1420, "A part of a file could not be opened anywhere") \
    ERROR(errorEmptyLoop, 1421, "A LOOP went on without rows") \
    ERROR(errorIterations, 1422, "More iterations than are allowed") \
    ERROR(errorNotSorted, 1423, "Rows were expected in order and are not") \
    ERROR(errorPilk, 1424, "The cluster store cannot be reached, or lacks what is asked for") \
    ERROR(errorSortAlgorithm, 1426, "An unknown sort algorithm") \
    ERROR(errorDiskSpace, 1429, "Too little disk space") \
    ERROR(errorFetchedText, 1430, "Fetched text is not what it should be") \
    ERROR(errorMismatchedGroups, 1431, "Inputs have groups that do not fit") \
    ERROR(errorMissingGroup, 1432, "An input lacks a row or a group") \
    ERROR(errorSelection, 1433, "A selection of inputs that cannot be") \
    ERROR(errorKeyedMatchLimit, 1434, "A keyed join found more match candidates than it may, or the table of a lookup join is full") \
    ERROR(errorBestValue, 1435, "A row beyond the best value that was promised") \
    ERROR(errorGraphResult, 1436, "A result of a graph is read that is not there") \
    ERROR(errorStoredOnAgent, 1438, "An agent cannot read this value") \
    ERROR(errorInvalidRule, 1439, "An access rule that makes no sense") \
    ERROR(errorEdge, 1440, "An edge or dependency that leads nowhere") \
    ERROR(errorUnsupportedFormat, 1442, "A format or control request that is not known") \
    ERROR(errorQuerySet, 1443, "A damaged entry of a query set") \
    ERROR(errorStatsWorkUnit, 1444, "Statistics or the store are not to be had as asked") \
    ERROR(errorPacketTooLarge, 1446, "A request to agents is longer than 16 MB") \
    ERROR(errorInput, 1447, "An input that an activity does not have") \
    ERROR(errorWrongActivity, 1448, "An activity cannot be used in this way") \
    ERROR(errorArgumentMissing, 1449, "A control command lacks an argument") \
    ERROR(errorNoPackages, 1450, "No packages are active") \
    ERROR(errorNoFileReply, 1454, "The server did not answer about a file") \
    ERROR(errorAddress, 1455, "An address that cannot be resolved, or is there twice") \
    ERROR(errorLibrary, 1456, "No library fits") \
    ERROR(errorDebugRequest, 1458, "A debugger asks for what there is not, or not now") \
    ERROR(errorClientClosed, 1461, "The client has left") \
    ERROR(errorServerAborted, 1462, "The server ended the request") \
    ERROR(errorMissingOptFile, 1463, "An optional file is missing") \
    ERROR(errorNoLibrary, 1464, "A workunit has no library") \
    ERROR(errorNoTarget, 1465, "No such target") \
    ERROR(errorSecure, 1467, "No secure connection to another node") \
    ERROR(errorMalformedRequest, 5302, "A request that cannot be read")
// clang-format on

#define DECLARE_ERROR(name, code, meaning) constexpr int name = code;
QUIRN_ERRORS(DECLARE_ERROR)
#undef DECLARE_ERROR

/// 1413 "Internal Error at FILE(LINE)", with the caller's place: for operations that a class does not offer.
[[noreturn]] inline void throwInternalError(const char *file = __builtin_FILE(), unsigned line = __builtin_LINE())
{
    throwErrorf(errorInternal, "Internal Error at %s(%u)", sanitizeSourceFile(file), line);
}
