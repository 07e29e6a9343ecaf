// Log lines of the live layer. A source that uses TV_LOG has a kTag: the word its lines begin with.
#pragma once

#include "av/settings/av_context.h"
#include "av/settings/av_setting.h"
#include "av/settings/log_writer.h"
#include "base/log.h"

// Also on the console, for the application's developer, when he asked for it.
#define VerboseLog(...) \
    (VUMO::AV::GetSetting().verbose.Get() ? PrintConsoleLog(__VA_ARGS__) : void())
