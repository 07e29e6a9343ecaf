#pragma once

#include "tivora/event.h"

// Events as plain functions. A manual-reset event stays set after a wait, any other is unset by the
// wait that it ends. Given null, every function returns 22 (EINVAL) and stores it in errno.

vumoevent* vumoevent_create(int manual_reset, int initially_set);
int vumoevent_destroy(vumoevent* event);
int vumoevent_set(vumoevent* event);
int vumoevent_is_set(vumoevent* event);
int vumoevent_reset(vumoevent* event);
int vumoevent_wait(vumoevent* event);
// ms = -1 waits without limit. 0 when set, 110 (ETIMEDOUT) when not set in time.
int vumoevent_timedwait(vumoevent* event, int ms);
