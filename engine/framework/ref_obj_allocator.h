#pragma once

#include <functional>
#include <mutex>
#include <new>

#include "engine/framework/log.h"
#include "engine/framework/ref_obj.h"

namespace AVE {

// A pool of reference-counted objects. The last release of an object brings it back, on any
// thread, and the next Alloc hands out the one returned last, so that a steady flow allocates
// nothing. T derives from CRefObj and has a default constructor; it may declare
//     void OnRecycle();   // drop what must not wait in the pool; called with the count at 0
// The pool lives until its owner and every object taken from it have let go. It never shrinks:
// give streams of very different sizes pools of their own.
template <class T>
class CGenericRefObjAllocator final : public CRefObj {
public:
    using CreateHook = std::function<void(T&)>;

    // Makes a pool with "requested" objects in stock. The hook sees each new object once.
    static Ref<CGenericRefObjAllocator> Create(int requested = 1, CreateHook onCreate = {}) {
        Ref<CGenericRefObjAllocator> pool(new CGenericRefObjAllocator(std::move(onCreate)));
        while (pool->m_allocated < requested) {
            CNode* node = pool->NewNode();
            if (!node) {
                LogError(
                    "[ERROR] obj pool: failed to allocate object [requested=%d, allocated=%d]\n",
                    requested, pool->m_allocated);
                break;
            }
            pool->Put(node);
        }
        return pool;
    }

    // An object that only the caller holds; null when memory is out.
    Ref<T> Alloc() {
        CNode* node = Take();
        if (!node) return nullptr;
        Ref<T> object(node);
        node->m_pool = Ref<CGenericRefObjAllocator>(this);
        return object;
    }

    // Objects made by this pool, out or waiting.
    int AllocatedCount() const {
        std::lock_guard lock(m_mutex);
        return m_allocated;
    }
    int FreeCount() const {
        std::lock_guard lock(m_mutex);
        return m_freeCount;
    }

private:
    struct CNode final : T {
        void OnUnreferenced() override {
            if constexpr (requires(T & object) { object.OnRecycle(); }) this->OnRecycle();
            // The node may be handed out again the moment it is back, so nothing of it may be
            // touched after Put; and the pool may end with the local reference.
            Ref<CGenericRefObjAllocator> pool = std::move(m_pool);
            pool->Put(this);
        }
        Ref<CGenericRefObjAllocator> m_pool;  // set while the object is out
        CNode* m_next = nullptr;
    };

    explicit CGenericRefObjAllocator(CreateHook onCreate) : m_onCreate(std::move(onCreate)) {}
    ~CGenericRefObjAllocator() override {
        while (CNode* node = m_free) {
            m_free = node->m_next;
            delete node;
        }
    }

    CNode* NewNode() {
        auto* node = new (std::nothrow) CNode;
        if (!node) return nullptr;
        if (m_onCreate) m_onCreate(*node);
        ++m_allocated;
        return node;
    }

    CNode* Take() {
        std::lock_guard lock(m_mutex);
        if (CNode* node = m_free) {
            m_free = node->m_next;
            --m_freeCount;
            return node;
        }
        CNode* node = NewNode();
        if (!node)
            LogError("[ERROR] obj pool: failed to allocate object [allocated=%d]\n", m_allocated);
        return node;
    }

    void Put(CNode* node) {
        std::lock_guard lock(m_mutex);
        node->m_next = m_free;
        m_free = node;
        ++m_freeCount;
    }

    const CreateHook m_onCreate;
    mutable std::mutex m_mutex;
    CNode* m_free = nullptr;
    int m_freeCount = 0;
    int m_allocated = 0;
};

}  // namespace AVE
