#pragma once

#include <functional>
#include <memory>
#include <utility>
#include <vector>

// Base of classes whose member functions are connected to signals.
// Its end disconnects them from every signal.
class has_slots {
public:
    has_slots() = default;
    has_slots(const has_slots&) = delete;
    has_slots& operator=(const has_slots&) = delete;
    virtual ~has_slots() = default;

    void disconnect_all() { m_connected = std::make_shared<char>(); }
    std::weak_ptr<void> connected() const { return m_connected; }

private:
    // Signals watch this; when it goes, so do their connections.
    std::shared_ptr<void> m_connected = std::make_shared<char>();
};

namespace vumo {

// Calls the connected member functions in the order of connection, on the thread that emits.
// A signal and its slot holders belong to one thread: there are no locks. A slot may connect,
// disconnect or destroy anything, also the signal that is calling it.
//
//     class CPlayer : public has_slots { void OnNetType(int type); … };
//     netType.connect(player, &CPlayer::OnNetType);
//     netType.emit(2);
template <class... Args>
class signal {
public:
    signal() = default;
    signal(const signal&) = delete;
    signal& operator=(const signal&) = delete;
    ~signal() { disconnect_all(); }

    template <class Holder, class Base>
    void connect(Holder* holder, void (Base::*method)(Args...)) {
        std::erase_if(m_slots, [](const auto& slot) { return slot->holder.expired(); });
        m_slots.push_back(std::make_shared<Slot>(Slot{
            holder, holder->connected(),
            [holder, method](Args... args) { (holder->*method)(std::forward<Args>(args)...); }}));
    }

    // Nothing happens when the holder is not connected.
    void disconnect(const has_slots* holder) {
        std::erase_if(m_slots, [holder](const auto& slot) {
            if (slot->address != holder) return false;
            slot->holder.reset();
            return true;
        });
    }

    void disconnect_all() {
        for (const auto& slot : m_slots) slot->holder.reset();
        m_slots.clear();
    }

    // Slots connected meanwhile are called from the next time on.
    void emit(Args... args) {
        const auto slots = m_slots;
        for (const auto& slot : slots)
            if (!slot->holder.expired()) slot->call(args...);
    }
    void operator()(Args... args) { emit(args...); }

private:
    struct Slot {
        const has_slots* address;
        std::weak_ptr<void> holder;
        std::function<void(Args...)> call;
    };

    std::vector<std::shared_ptr<Slot>> m_slots;
};

}  // namespace vumo
