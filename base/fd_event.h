#pragma once

// Descriptors that a task thread watches: at most 64, each with one callback. Registration, removal
// and dispatch belong to that thread. A callback may change the table, also its own entry.

struct vumofe_table;

enum vumofe_events {
    VUMOFE_TIMEOUT = 1,
    VUMOFE_READ = 2,
    VUMOFE_WRITE = 4,
    VUMOFE_ERROR = 8,  // always watched
    VUMOFE_ALL = 255,
};

using vumofe_callback = void (*)(vumofe_table* table, int fd, int events, void* user);
// Called once when the entry has left the table; not when the whole table is freed.
using vumofe_free_callback = void (*)(vumofe_table* table, int fd, void* user);

vumofe_table* vumofe_new();
void vumofe_free(vumofe_table* table);
// Removes every entry, with its free callback.
void vumofe_clear(vumofe_table* table);

// Watches fd for the events of mask. Those in persist stay wanted, the others are given up once
// they were reported. 0; 22 (EINVAL) for no mask or table, 17 (EEXIST) when fd is watched already,
// 12 (ENOMEM) when the table is full.
int vumofe_add(vumofe_table* table, int fd, int mask, int persist, vumofe_callback callback,
               void* user, vumofe_free_callback free_callback);
// Every event at most once, and VUMOFE_TIMEOUT when none came in time (0 = no limit).
int vumofe_addonce(vumofe_table* table, int fd, int mask, vumofe_callback callback, void* user,
                   unsigned timeoutMs, vumofe_free_callback free_callback);
// Adds events to the mask of a watched descriptor; its persistent events stay what they were.
// 9 (EBADF) when fd is not watched.
int vumofe_set(vumofe_table* table, int fd, int events);
// Gives events up; an entry without any leaves the table.
int vumofe_unset(vumofe_table* table, int fd, int events);
bool vumofe_exists(vumofe_table* table, int fd);

// Waits up to maxWaitMs (negative: no limit) for events or the next deadline, calls the callbacks
// and returns how many descriptors had something. wakeFd ends the wait when it gets readable.
int vumofe_dispatch(vumofe_table* table, int maxWaitMs = 1, int wakeFd = -1);
