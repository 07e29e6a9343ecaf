#pragma once

#include <cstdint>

// One pointer per thread and key. Keys from 0x80000000 belong to the runtime.

inline constexpr uint32_t kThreadNameSlot = 0x80000000;
inline constexpr uint32_t kThreadRecordSlot = 0x80000001;
inline constexpr uint32_t kCurrentTaskSlot = 0x80000002;

// 0, or 12 (ENOMEM) for a new key when the thread has 1024 keys already.
int vumotls_set(uint32_t key, void* value);
// Null for a key that this thread never set.
void* vumotls_get(uint32_t key);
// vumotls_set() for the application's keys: 34 (ERANGE) for a key of the runtime.
int vumotls_set_user(uint32_t key, void* value);
