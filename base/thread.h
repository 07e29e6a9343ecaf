#pragma once

// Threads with a record that tells whether they ended. Most code wants a CVUMOTaskIO instead.

struct vumothread;

// priority: 0 minimum, 1 middle, else maximum. Null when the thread cannot be started.
// Every handle goes back through vumothread_terminate().
vumothread* vumothread_create(int (*body)(void*), void* argument, int priority);

// Asks the thread to end, waits up to ms (-1 = without limit) for its body to return, and gives the
// handle back. A thread that is still running by then runs on by itself; with ms = 0 it is sent
// SIGQUIT at once. On the thread's own handle it does not wait.
int vumothread_terminate(vumothread* thread, int ms);

// Non-zero when the body has returned or the thread was asked to end.
int vumothread_is_ended(vumothread* thread);
// Waits for the body to return; the handle stays valid.
int vumothread_join(vumothread* thread);
// vumothread_is_ended() of the calling thread.
int vumothread_exit_requested();

// The kernel's identifier of the calling thread.
int vumothread_gettid();

// The calling thread's name in log lines. The text must outlive its use.
int vumothread_set_name(const char* name);
const char* vumothread_get_name();
