/*
 * Keeps keys in order in nodes that are linked to both children and to their parent, so walking
 * needs neither a stack nor recursion. Lookups, insertions and removals descend from the root by
 * comparing keys with "<"; insertion and removal then repair the colours by rotations, which keep
 * the key order. The rules: the root is black, a red node has no red child, and every path down
 * from a node passes equally many black nodes. The map owns its linked nodes and frees them in
 * clear(); insert() and delink() pass ownership in and out by std::unique_ptr. Nothing here locks,
 * so threads that share a map must take turns.
 */
#pragma once

#include <cstdint>
#include <memory>
#include <utility>

#include "tivora/export.h"

namespace vumostl {

template <class First, class Second>
using pair = std::pair<First, Second>;

// An ordered map on a red-black tree. insert() never overwrites; set() does.
// Only the removal of its own key makes an iterator invalid.
template <class K, class V>
class map {
public:
    // The key is const and iterators point to nodes, so the map moves whole nodes about and never
    // exchanges their contents. Deleting a node frees that node alone, not what hangs below it.
    class Node {
    public:
        Node(const K& key, const V& value) : item(key, value) {}
        pair<const K, V> item;

    private:
        friend class map;
        Node* m_left = nullptr;
        Node* m_right = nullptr;
        Node* m_parent = nullptr;
        // A null child counts as black. New nodes are red because that leaves the number of black
        // nodes on every path as it was.
        bool m_red = true;
    };

private:
    // Walks the tree by one of the functions below.
    template <Node* (*First)(Node*), Node* (*Next)(Node*)>
    class Walker {
    public:
        Walker() = default;
        explicit Walker(const map* owner) : m_map(owner) { reset(); }
        void reset() { m_node = First(m_map->m_root); }
        bool atEnd() const { return m_node == nullptr; }
        Node* getNode() const { return m_node; }
        void inc() { m_node = Next(m_node); }
        Walker& operator++() { return inc(), *this; }
        pair<const K, V>& operator*() const { return m_node->item; }
        pair<const K, V>* operator->() const { return &m_node->item; }

    private:
        const map* m_map = nullptr;
        Node* m_node = nullptr;
    };

    static Node* leftmost(Node* node) {
        while (node && node->m_left) node = node->m_left;
        return node;
    }
    static Node* rightmost(Node* node) {
        while (node && node->m_right) node = node->m_right;
        return node;
    }
    // The next larger key is the smallest one on the right, or else the first ancestor reached
    // from its left side. With 2 at the root, 1 and 4 below and 3 left of 4: from 2 to 3, from 3
    // to 4, and from 4 up past 2 to null, the end.
    static Node* successor(Node* node) {
        if (!node) return nullptr;
        if (node->m_right) return leftmost(node->m_right);
        while (node->m_parent && node == node->m_parent->m_right) node = node->m_parent;
        return node->m_parent;
    }
    // The mirror image of successor(), but the node must not be null: dec() deals with the end
    // before it calls this.
    static Node* predecessor(Node* node) {
        if (node->m_left) return rightmost(node->m_left);
        while (node->m_parent && node == node->m_parent->m_left) node = node->m_parent;
        return node->m_parent;
    }
    static Node* itself(Node* node) { return node; }
    // Parent, then left subtree, then right subtree. Below a leaf there is nothing, so it climbs
    // until it leaves a left child whose parent also has a right one. Root 2 with children 1 and 3
    // gives 2, 1, 3.
    static Node* nextParentFirst(Node* node) {
        if (!node) return nullptr;
        if (node->m_left) return node->m_left;
        if (node->m_right) return node->m_right;
        for (Node* up = node->m_parent; up; node = up, up = up->m_parent)
            if (node == up->m_left && up->m_right) return up->m_right;
        return nullptr;
    }
    // Goes on to the right where there is no left child, unlike leftmost(). If root 1 has only the
    // right child 2, leftmost() stops at 1 and this at 2.
    static Node* firstLeaf(Node* node) {
        while (node && (node->m_left || node->m_right))
            node = node->m_left ? node->m_left : node->m_right;
        return node;
    }
    // After a left child comes the first leaf of its sibling's subtree, if there is one; otherwise
    // the parent, whose children are then both done. Root 2 with children 1 and 3 gives 1, 3, 2.
    static Node* nextParentLast(Node* node) {
        Node* up = node ? node->m_parent : nullptr;
        return up && node == up->m_left && up->m_right ? firstLeaf(up->m_right) : up;
    }

public:
    // In key order. Going back from the end leads to the largest key.
    class iterator {
    public:
        iterator() = default;
        iterator(const map* owner, Node* node) : m_map(owner), m_node(node) {}

        void reset(bool first = true) {
            m_node = first ? leftmost(m_map->m_root) : rightmost(m_map->m_root);
        }
        bool atEnd() const { return m_node == nullptr; }
        Node* getNode() const { return m_node; }
        static Node* getMin(Node* under) { return leftmost(under); }
        static Node* getMax(Node* under) { return rightmost(under); }

        // At the end this stays at the end, as successor() takes null.
        void inc() { m_node = successor(m_node); }
        // Going back from the smallest key gives the end, and once more gives the largest key.
        void dec() { m_node = m_node ? predecessor(m_node) : rightmost(m_map->m_root); }
        iterator& operator++() { return inc(), *this; }
        iterator& operator--() { return dec(), *this; }
        iterator operator++(int) {
            iterator before = *this;
            inc();
            return before;
        }
        iterator operator--(int) {
            iterator before = *this;
            dec();
            return before;
        }

        pair<const K, V>& operator*() const { return m_node->item; }
        pair<const K, V>* operator->() const { return &m_node->item; }
        bool operator==(const iterator& other) const { return m_node == other.m_node; }
        bool operator!=(const iterator& other) const { return m_node != other.m_node; }

    private:
        // Needed by reset() and by dec() from the end; the other steps follow the node's own
        // links.
        const map* m_map = nullptr;
        Node* m_node = nullptr;
    };
    using ParentFirstIterator = Walker<itself, nextParentFirst>;
    using ParentLastIterator = Walker<firstLeaf, nextParentLast>;

    // Stands for the value of one key: assigning sets it, reading needs the key to be there.
    class AccessClass {
    public:
        AccessClass(map& owner, const K& key) : m_map(owner), m_key(key) {}
        AccessClass& operator=(const V& value) { return m_map.set(m_key, value), *this; }
        operator V() const { return m_map.findnode(m_key)->item.second; }

    private:
        map& m_map;
        // A reference, not a copy: the key must live as long as this object.
        const K& m_key;
    };

    map() = default;
    map(const map& other) { *this = other; }
    map(map&& other) noexcept { swap(other); }
    ~map() { clear(); }
    map& operator=(const map& other) {
        // Without this check clear() would empty the source as well.
        if (this == &other) return *this;
        clear();
        for (const auto& item : other) insert(item.first, item.second);
        return *this;
    }
    map& operator=(map&& other) noexcept {
        // Emptying the source into a local first lets a map be moved to itself unharmed; the old
        // contents go when the local ends.
        map taken(std::move(other));
        swap(taken);
        return *this;
    }
    void swap(map& other) noexcept {
        std::swap(m_root, other.m_root);
        std::swap(m_size, other.m_size);
    }

    bool empty() const { return m_root == nullptr; }
    bool isEmpty() const { return empty(); }
    uint32_t size() const { return m_size; }

    // False when the key is there already; its value stays.
    bool insert(const K& key, const V& value) {
        // Looks first, so that a duplicate costs no new node. The node's own insert() then
        // searches again for the place to hang it.
        return !findnode(key) && insert(std::make_unique<Node>(key, value));
    }
    pair<iterator, bool> insert(const pair<K, V>& item) {
        const bool added = insert(item.first, item.second);
        // Leads to the item with this key whether it was added now or was there before.
        return {find(item.first), added};
    }
    // Links a node, for example one that delink() gave back.
    bool insert(std::unique_ptr<Node> node);
    void set(const K& key, const V& value) {
        if (Node* node = findnode(key))
            node->item.second = value;
        else
            insert(key, value);
    }
    V& operator[](const K& key) {
        // A missing key is added with a default value, so even reading through this can make the
        // map grow.
        if (!findnode(key)) insert(key, V());
        return findnode(key)->item.second;
    }

    Node* findnode(const K& key) const {
        Node* node = m_root;
        while (node) {
            // Two keys are equal when neither is less than the other; no "==" is needed.
            if (key < node->item.first)
                node = node->m_left;
            else if (node->item.first < key)
                node = node->m_right;
            else
                break;
        }
        return node;
    }
    iterator find(const K& key) const { return {this, findnode(key)}; }
    iterator lower_bound(const K& key) const {
        return bound([&](const K& other) { return other < key; });
    }
    iterator upper_bound(const K& key) const {
        return bound([&](const K& other) { return !(key < other); });
    }

    bool erase(const K& key) { return delink(key) != nullptr; }
    // Searches again by key. The key passed on lies inside the node that goes, which works because
    // delink() reads it only for its first search.
    bool erase(const iterator& at) { return !at.atEnd() && erase(at->first); }
    // Takes the key's node out; null when the key is absent.
    std::unique_ptr<Node> delink(const K& key);
    void clear() {
        // Children go before their parents, and the next node is found before the delete because
        // finding it reads this node's parent link.
        for (Node* node = firstLeaf(m_root); node;) {
            Node* next = nextParentLast(node);
            delete node;
            node = next;
        }
        m_root = nullptr;
        m_size = 0;
    }

    iterator begin() const { return {this, leftmost(m_root)}; }
    iterator end() const { return {this, nullptr}; }
    iterator getiterator() const { return begin(); }
    ParentFirstIterator getParentFirstiterator() const { return ParentFirstIterator(this); }
    ParentLastIterator getParentLastiterator() const { return ParentLastIterator(this); }

    Node* getRoot() const { return m_root; }
    // For code that arranges nodes itself.
    void setRoot(Node* node) {
        m_root = node;
        if (!node) return;
        node->m_parent = nullptr;
        node->m_red = false;
    }
    void rotateLeft(Node* node) { rotate(node, &Node::m_left, &Node::m_right); }
    void rotateRight(Node* node) { rotate(node, &Node::m_right, &Node::m_left); }

private:
    using Side = Node* Node::*;

    static bool isRed(const Node* node) { return node && node->m_red; }

    // Finds the first key for which `before` is false; `before` must be true for a run of the
    // smallest keys and false from there on. With 10, 20 and 30, lower_bound(20) gives 20 and
    // upper_bound(20) gives 30. When all keys are before, the result is the end.
    template <class Before>
    iterator bound(Before before) const {
        Node* found = nullptr;
        for (Node* node = m_root; node;) {
            if (before(node->item.first)) {
                node = node->m_right;
            } else {
                found = node;
                node = node->m_left;
            }
        }
        return {this, found};
    }

    // Puts `with` (or nothing) where `node` hangs.
    void replaceChild(Node* node, Node* with) {
        Node* parent = node->m_parent;
        if (!parent)
            m_root = with;
        else if (parent->m_left == node)
            parent->m_left = with;
        else
            parent->m_right = with;
        if (with) with->m_parent = parent;
    }

    // The child on the side `up` takes the node's place, the node becomes its child on `down`.
    void rotate(Node* node, Side down, Side up) {
        Node* child = node->*up;
        if (!child) return;
        // Must come before the node's parent link changes, since it finds the place by that link.
        replaceChild(node, child);
        node->*up = child->*down;
        if (node->*up) (node->*up)->m_parent = node;
        child->*down = node;
        node->m_parent = child;
    }

    void balanceAfterInsert(Node* node);
    void balanceAfterErase(Node* node, Node* parent);

    Node* m_root = nullptr;
    uint32_t m_size = 0;
};

template <class K, class V>
bool map<K, V>::insert(std::unique_ptr<Node> node) {
    Node* parent = nullptr;
    Node** link = &m_root;
    while (*link) {
        parent = *link;
        if (node->item.first < parent->item.first)
            link = &parent->m_left;
        else if (parent->item.first < node->item.first)
            link = &parent->m_right;
        else
            return false;
    }
    Node* added = *link = node.release();
    // A node that comes back from delink() may still be black, so links and colour are set afresh.
    added->m_left = added->m_right = nullptr;
    added->m_parent = parent;
    added->m_red = true;
    ++m_size;
    balanceAfterInsert(added);
    return true;
}

template <class K, class V>
void map<K, V>::balanceAfterInsert(Node* node) {
    // Only the new node and its parent can both be red. Each round either moves that clash two
    // levels up or ends it by rotating.
    while (isRed(node->m_parent) && node->m_parent->m_parent) {
        Node* parent = node->m_parent;
        Node* grandparent = parent->m_parent;
        const bool onLeft = parent == grandparent->m_left;
        const Side near = onLeft ? &Node::m_left : &Node::m_right;
        const Side far = onLeft ? &Node::m_right : &Node::m_left;
        // With a red uncle, recolouring is enough: the grandparent hands its black down to both
        // children. Adding 4 to black 2 with red 1 and 3 makes 1 and 3 black; 2 turns red and,
        // being the root, black again at the end.
        if (Node* uncle = grandparent->*far; isRed(uncle)) {
            parent->m_red = uncle->m_red = false;
            grandparent->m_red = true;
            node = grandparent;
            continue;
        }
        // An inner grandchild is first turned outward, as the last rotation lifts only the outer
        // line. For 1, 3, 2 this puts 2 above 3; the swap then makes 2 the parent again.
        if (node == parent->*far) {
            rotate(parent, near, far);
            std::swap(node, parent);
        }
        // The parent takes the grandparent's place and colour. Adding 1, 2, 3 in turn ends with
        // black 2 over red 1 and 3.
        parent->m_red = false;
        grandparent->m_red = true;
        rotate(grandparent, far, near);
    }
    m_root->m_red = false;
}

template <class K, class V>
std::unique_ptr<typename map<K, V>::Node> map<K, V>::delink(const K& key) {
    Node* node = findnode(key);
    if (!node) return nullptr;

    if (node->m_left && node->m_right) {
        // Change places with the next node, which has no left child.
        Node* next = leftmost(node->m_right);
        Node* nextRight = next->m_right;
        Node* nextParent = next->m_parent;
        replaceChild(node, next);
        next->m_left = node->m_left;
        next->m_left->m_parent = next;
        // If the next node is the node's own right child, the general case would link it to
        // itself.
        if (nextParent == node) {
            next->m_right = node;
            node->m_parent = next;
        } else {
            next->m_right = node->m_right;
            next->m_right->m_parent = next;
            nextParent->m_left = node;
            node->m_parent = nextParent;
        }
        node->m_left = nullptr;
        node->m_right = nextRight;
        if (nextRight) nextRight->m_parent = node;
        // Colours belong to the places, not to the nodes, so they change over too. The node now
        // has one child at most.
        std::swap(node->m_red, next->m_red);
    }

    Node* child = node->m_left ? node->m_left : node->m_right;
    replaceChild(node, child);
    // Taking out a red node shortens no path. The node's parent link still names its old parent
    // here.
    if (!node->m_red) balanceAfterErase(child, node->m_parent);
    node->m_left = node->m_right = node->m_parent = nullptr;
    --m_size;
    return std::unique_ptr<Node>(node);
}

// The paths through `node` (which may be null) lack one black node.
template <class K, class V>
void map<K, V>::balanceAfterErase(Node* node, Node* parent) {
    while (parent && !isRed(node)) {
        const bool onLeft = node == parent->m_left;
        const Side near = onLeft ? &Node::m_left : &Node::m_right;
        const Side far = onLeft ? &Node::m_right : &Node::m_left;
        Node* sibling = parent->*far;
        // A red sibling is rotated above the parent, so that the new sibling is black and the
        // cases below apply.
        if (isRed(sibling)) {
            sibling->m_red = false;
            parent->m_red = true;
            rotate(parent, near, far);
            sibling = parent->*far;
        }
        if (!sibling) break;  // only after a caller's own rotations
        if (!isRed(sibling->*near) && !isRed(sibling->*far)) {
            // Reddening the sibling makes its side one black node short too, so the lack moves up
            // to the parent. If the parent is red, the loop ends and the last line turns it black,
            // which makes up for it.
            sibling->m_red = true;
            node = parent;
            parent = node->m_parent;
            continue;
        }
        // Only the near nephew is red: it is turned into the sibling's place, so that the far one
        // is red for the last rotation.
        if (!isRed(sibling->*far)) {
            (sibling->*near)->m_red = false;
            sibling->m_red = true;
            rotate(sibling, far, near);
            sibling = parent->*far;
        }
        // The sibling takes over the parent's place and colour, and the parent adds the missing
        // black on the short side. Erasing 1 from black 2 over black 1 and 3, with red 4 under 3,
        // leaves 3 over 2 and 4, all black.
        sibling->m_red = parent->m_red;
        parent->m_red = false;
        (sibling->*far)->m_red = false;
        rotate(parent, near, far);
        return;
    }
    if (node) node->m_red = false;
}

// This instance is compiled once, in the library, and exported; code that includes this header
// links to it.
extern template class TIVORA_API map<int, unsigned int>;

}  // namespace vumostl
