#pragma once

#include <sys/time.h>

#include <array>
#include <cstdint>
#include <string>

// Clocks, sleeping and other small services of the system.

void vumo_sleep_ms(uint32_t ms);
// Seconds since 1970.
int64_t vumo_time();
int vumo_gettimeofday(timeval* tv, struct timezone* zone);
// Local offset east of UTC, in minutes.
int vumo_timezone_minutes();
// Milliseconds of a clock that never steps. For deadlines and durations; its zero means nothing.
int64_t vumo_steady_ms();

// 0 to 32767, from a seed that can be guessed: for spreading load, never for secrets.
int vumo_rand();
// Four values of vumo_rand().
std::array<uint32_t, 4> vumo_rand_block();
// Sets the state that the next vumo_rand() starts from.
void vumo_srand(uint32_t state);

// Dotted text of an IPv4 address in network order, and back (0xFFFFFFFF when it is none).
std::string vumo_inet_ntoa(uint32_t address);
uint32_t vumo_inet_addr(const char* text);

// One number for the whole process, 0 until it is set. The library itself doesn't read it.
void vumo_set_process_value(int value);
int vumo_process_value();

// Called at the library's entry points. Linux needs no preparation.
void vumo_platform_init();
