#include "base/system.h"

#include <arpa/inet.h>
#include <sys/times.h>

#include <atomic>
#include <chrono>
#include <ctime>
#include <thread>

#include "base/thread.h"

namespace {

std::atomic<int> g_processValue{0};

std::atomic<uint32_t>& RandState() {
    static std::atomic<uint32_t> state{[] {
        tms unused;
        return static_cast<uint32_t>(vumothread_gettid()) * 100 +
               static_cast<uint32_t>(times(&unused));
    }()};
    return state;
}

}  // namespace

void vumo_sleep_ms(uint32_t ms) {
    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
}

int64_t vumo_time() {
    return time(nullptr);
}

int vumo_gettimeofday(timeval* tv, struct timezone* zone) {
    return gettimeofday(tv, zone);
}

int vumo_timezone_minutes() {
    // gettimeofday() reports no zone on Linux.
    const time_t now = time(nullptr);
    tm local;
    localtime_r(&now, &local);
    return static_cast<int>(local.tm_gmtoff / 60);
}

int64_t vumo_steady_ms() {
    using namespace std::chrono;
    return duration_cast<milliseconds>(steady_clock::now().time_since_epoch()).count();
}

int vumo_rand() {
    const uint32_t next = RandState() * 214013 + 2531011;
    RandState() = next;
    return next >> 16 & 0x7fff;
}

std::array<uint32_t, 4> vumo_rand_block() {
    std::array<uint32_t, 4> block;
    for (uint32_t& value : block) value = vumo_rand();
    return block;
}

void vumo_srand(uint32_t state) {
    RandState() = state;
}

std::string vumo_inet_ntoa(uint32_t address) {
    char text[INET_ADDRSTRLEN];
    return inet_ntop(AF_INET, &address, text, sizeof text);
}

uint32_t vumo_inet_addr(const char* text) {
    return text ? inet_addr(text) : INADDR_NONE;
}

void vumo_set_process_value(int value) {
    g_processValue = value;
}

int vumo_process_value() {
    return g_processValue;
}

void vumo_platform_init() {}
