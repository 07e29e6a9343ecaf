#pragma once

#include <algorithm>
#include <cstdint>
#include <functional>
#include <mutex>
#include <new>
#include <utility>

#include "engine/framework/log.h"
#include "engine/framework/ref_obj.h"

namespace AVE {

// A pool of reference-counted objects. The last release of an object brings it back, on any
// thread, and the next Alloc hands out the one returned last, so that a steady flow allocates
// nothing. T derives from CRefObj and has a default constructor; it may declare
//     void OnRecycle();   // drop what must not wait in the pool; called with the count at 0
// What a burst needed and the flow then doesn't is deleted after a while. The pool lives until its
// owner and every object taken from it have let go.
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
    ~CGenericRefObjAllocator() override { Delete(m_free); }

    static void Delete(CNode* nodes) {
        while (nodes) delete std::exchange(nodes, nodes->m_next);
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
            m_leastFree = std::min(m_leastFree, m_freeCount);
            return node;
        }
        CNode* node = NewNode();
        if (!node)
            LogError("[ERROR] obj pool: failed to allocate object [allocated=%d]\n", m_allocated);
        return node;
    }

    void Put(CNode* node) {
        CNode* surplus = nullptr;
        {
            std::lock_guard lock(m_mutex);
            if (++m_returned % kReturnsBetweenLooks == 0) surplus = TakeSurplus();
            node->m_next = m_free;
            m_free = node;
            ++m_freeCount;
        }
        Delete(surplus);
    }

    // What has waited ever since the last look.
    CNode* TakeSurplus() {
        CNode* surplus = nullptr;
        for (int i = std::min(m_leastFree, m_freeCount); i > 0; --i) {
            CNode* node = std::exchange(m_free, m_free->m_next);
            node->m_next = std::exchange(surplus, node);
            --m_freeCount;
            --m_allocated;
        }
        m_leastFree = m_freeCount;
        return surplus;
    }

    static constexpr uint32_t kReturnsBetweenLooks = 1000;  // half a minute of a stream

    const CreateHook m_onCreate;
    mutable std::mutex m_mutex;
    CNode* m_free = nullptr;
    int m_freeCount = 0;
    int m_allocated = 0;
    int m_leastFree = 0;  // since the last look
    uint32_t m_returned = 0;
};

}  // namespace AVE
