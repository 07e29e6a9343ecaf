/*
 * Checks the order of signal calls and what happens if connections, listeners or the signal itself
 * go away, even during emit. Each Listener appends its name and the value to a shared log, so one
 * text shows who was called and when.
 */
#include "base/signal.h"

#include <gtest/gtest.h>

#include <memory>
#include <string>

namespace {

struct Listener : has_slots {
    Listener(std::string name, std::string& log) : name(std::move(name)), log(log) {}
    void Hear(int value) {
        log += name + std::to_string(value) + ' ';
        if (then) then();
    }
    std::string name;
    std::string& log;
    std::function<void()> then;
};

}  // namespace

TEST(Signal, CallsInOrderUntilDisconnectedOrDestroyed) {
    std::string log;
    vumo::signal<int> signal, other;
    Listener a("a", log), b("b", log);
    {
        Listener gone("x", log);
        signal.connect(&gone, &Listener::Hear);
        signal.connect(&b, &Listener::Hear);
        // The calls follow the order of connecting, b before a; gone is disconnected when its
        // block ends.
        signal.connect(&a, &Listener::Hear);
    }
    other.connect(&a, &Listener::Hear);
    signal.emit(1);
    signal.disconnect(&b);
    signal.disconnect(&b);
    signal.emit(2);
    a.disconnect_all();
    signal.emit(3);
    other.emit(3);
    signal.connect(&a, &Listener::Hear);
    signal.emit(4);
    EXPECT_EQ(log, "b1 a1 a2 a4 ");
}

TEST(Signal, SlotsMayChangeTheConnectionsAndEndTheSignal) {
    std::string log;
    auto signal = std::make_unique<vumo::signal<int>>();
    Listener a("a", log), c("c", log), late("late", log);
    auto b = std::make_unique<Listener>("b", log);
    signal->connect(&a, &Listener::Hear);
    signal->connect(b.get(), &Listener::Hear);
    signal->connect(&c, &Listener::Hear);
    a.then = [&] {
        // b is destroyed before its turn and must be skipped; late joins during the emit and is
        // not called in it.
        b.reset();
        signal->connect(&late, &Listener::Hear);
    };
    signal->emit(1);
    EXPECT_EQ(log, "a1 c1 ");

    log.clear();
    // The signal dies inside its own emit, which must then stop without touching it: neither c nor
    // late is called.
    a.then = [&] { signal.reset(); };
    signal->emit(2);
    EXPECT_EQ(log, "a2 ");
}
