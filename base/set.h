#pragma once

#include <cstdint>
#include <variant>

#include "tivora/map.h"

namespace vumostl {

// An ordered set on the tree of the map.
template <class K>
class set {
    using Tree = map<K, std::monostate>;

public:
    using Node = typename Tree::Node;

    class iterator {
    public:
        explicit iterator(typename Tree::iterator at) : m_at(at) {}
        iterator& operator++() { return ++m_at, *this; }
        const K& operator*() const { return m_at->first; }
        bool operator==(const iterator& other) const { return m_at == other.m_at; }

    private:
        typename Tree::iterator m_at;
    };

    // False when an equal key is there already.
    bool insert(const K& key) { return m_tree.insert(key, {}); }
    // The key's node, or null.
    const Node* find(const K& key) const { return m_tree.findnode(key); }
    bool erase(const K& key) { return m_tree.erase(key); }
    void clear() { m_tree.clear(); }

    bool empty() const { return m_tree.empty(); }
    uint32_t size() const { return m_tree.size(); }
    iterator begin() const { return iterator(m_tree.begin()); }
    iterator end() const { return iterator(m_tree.end()); }

private:
    Tree m_tree;
};

}  // namespace vumostl
