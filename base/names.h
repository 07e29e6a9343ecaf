#pragma once

// The words that logs and reports use for the program's states and types. Readers of the reports
// know them as they stand, odd spellings included. An unknown value has a word too.

const char* BoolToString(bool value);
const char* NetTypeName(int type);
const char* LiveStateName(int state);  // live states and the error codes beside them
const char* SourceProtocolName(int protocol);
const char* LoginStateName(int state);
const char* PlayStateName(int state);
const char* PublishStateName(int state);
const char* PrePlayStateName(int state);
const char* PrePublishStateName(int state);
const char* InfoStrategyName(int strategy);
const char* DomainTypeName(int type);
const char* LiveEventName(int event);
const char* StreamTypeName(int type);
const char* ResolveTypeName(int type);
const char* ResourceStrategyName(int strategy);
const char* ResourceTypeName(int type);
const char* ProtocolTypeName(int type);
const char* PublishErrorKindName(int kind);
const char* ServerErrorStageName(int stage);
