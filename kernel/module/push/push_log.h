#pragma once

#include "base/log.h"

#define PUSH_LOG(level, ...) vumolog_print(1, level, "VumoPush", __LINE__, __VA_ARGS__)
