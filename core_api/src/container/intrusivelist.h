// A doubly linked list whose links are members of its elements. Adding and removing an element needs no memory and no
// search. The list doesn't own its elements: a destroyed element is removed from its list, and a destroyed list only
// unlinks its elements.
//
//     class DSPI : public ListNode<DSPI>, public ListNode<DSPI, ReleaseList> ...
//     IntrusiveList<DSPI> all;
//     IntrusiveList<DSPI, ReleaseList> released;   // a tag for each further list that an element can be in
#pragma once
#include "runtime/debug.h"

template <class T, class Tag> class IntrusiveList;

// The links of an element of type T in a list with the same tag.
template <class T, class Tag = void> class ListNode
{
protected:
    ListNode() = default;
    ~ListNode() { unlinkNode(); }
    ListNode(const ListNode &) = delete;
    ListNode &operator=(const ListNode &) = delete;

private:
    friend IntrusiveList<T, Tag>;

    bool isLinked() const { return mNext != this; }
    void unlinkNode()
    {
        mNext->mPrevious = mPrevious;
        mPrevious->mNext = mNext;
        mNext = mPrevious = this;
    }
    void linkBefore(ListNode *successor)
    {
        mNext = successor;
        mPrevious = successor->mPrevious;
        mPrevious->mNext = this;
        successor->mPrevious = this;
    }

    ListNode *mNext = this; // the node itself while it is in no list
    ListNode *mPrevious = this;
};

template <class T, class Tag = void> class IntrusiveList
{
    using Node = ListNode<T, Tag>;
    struct Head : Node // a type of its own, because the constructor of Node is protected
    {
    };

public:
    // Refers to an element, or to the end of the list.
    class Iterator
    {
    public:
        Iterator(const IntrusiveList *list, Node *node) : mList(list), mNode(node) {}

        bool isValid() const { return mNode != mList->head() && mNode->isLinked(); }
        // Null at the end of the list.
        T *get() const { return ZIRK_CHECK(isValid()) ? static_cast<T *>(mNode) : nullptr; }
        T *operator*() const { return get(); }
        T *operator->() const { return get(); }
        void advance() { mNode = ZIRK_CHECK_TEXT(isValid(), "isValid(*e)") ? mNode->mNext : mList->head(); }
        Iterator &operator++()
        {
            advance();
            return *this;
        }
        bool operator==(const Iterator &other) const { return mNode == other.mNode; }

        // Removes the element from the list, returns it, and moves the iterator to the next element.
        T *removeAndAdvance()
        {
            T *element = get();
            advance();
            if (element)
                unlink(element);
            return element;
        }

    private:
        friend IntrusiveList;
        const IntrusiveList *mList;
        Node *mNode;
    };

    IntrusiveList() = default;
    ~IntrusiveList() { clear(); }

    // All functions that add an element fail with ZIRK_ERR_INTERNAL_FAULT if the element is already in a list with this
    // tag.
    ZIRK_RESULT pushBack(T *element) { return link(element, head()); }
    ZIRK_RESULT pushFront(T *element) { return link(element, mHead.mNext); }
    ZIRK_RESULT insertBefore(Iterator itr, T *element)
    {
        ZIRK_ASSERT(itr.isValid(), ZIRK_ERR_INTERNAL_FAULT);
        return link(element, itr.mNode);
    }
    // Inserts `element` after `predecessor`, or at the front when `predecessor` is null.
    ZIRK_RESULT insertAfter(T *predecessor, T *element)
    {
        return link(element, predecessor ? static_cast<Node *>(predecessor)->mNext : mHead.mNext);
    }
    // Inserts `element` before the element at `index`, or at the end if `index` is count().
    ZIRK_RESULT insertAt(int index, T *element)
    {
        ZIRK_ASSERT(index >= 0, ZIRK_ERR_BAD_ARGUMENT);
        Node *successor = mHead.mNext;
        int position = 0;
        for (; position < index && successor != head(); ++position)
            successor = successor->mNext;
        ZIRK_ASSERT_TEXT(position == index, "index == count()", ZIRK_ERR_BAD_ARGUMENT);
        return link(element, successor);
    }
    // Inserts into a list that is sorted with the operator <. Fails with ZIRK_ERR_BAD_ARGUMENT if the list contains an
    // equal element.
    ZIRK_RESULT insertSorted(T *element)
    {
        Node *current = mHead.mNext;
        while (current != head() && *static_cast<T *>(current) < *element)
            current = current->mNext;
        ZIRK_ASSERT_TEXT(current == head() || *element < *static_cast<T *>(current),
                         "current == &mHead || *element < *current", ZIRK_ERR_BAD_ARGUMENT);
        return link(element, current);
    }

    // Removes the element from its list. Returns false if the element was in no list.
    static bool unlink(T *element)
    {
        const bool wasListed = isLinked(element);
        static_cast<Node *>(element)->unlinkNode();
        return wasListed;
    }
    // Whether the element is in a list with this tag.
    static bool isLinked(const T *element) { return static_cast<const Node *>(element)->isLinked(); }
    // Removes all elements from the list, but doesn't destroy them.
    void clear()
    {
        while (!isEmpty())
            mHead.mNext->unlinkNode();
    }

    template <class Less> bool isSorted(Less less) const
    {
        for (const Node *node = mHead.mNext; node != &mHead && node->mNext != &mHead; node = node->mNext)
            if (less(*static_cast<const T *>(node->mNext), *static_cast<const T *>(node)))
                return false;
        return true;
    }
    // Sorts the list by `less(a, b)`, with a merge sort. Equal elements keep their order. If the list is already
    // sorted, it is only read once.
    template <class Less> void sort(Less less)
    {
        if (isSorted(less))
            return;
        int mergeCount;
        int runLength = 1;
        do // merges neighbouring sorted runs of `runLength` elements into runs of twice that length
        {
            mergeCount = 0;
            // `left` and `right` are the next elements to merge, one from each of two neighbouring runs.
            for (Node *left = mHead.mNext; left != head(); ++mergeCount)
            {
                Node *right = left;
                int leftCount = 0;
                int rightCount = runLength;
                for (; leftCount < runLength && right != head(); ++leftCount)
                    right = right->mNext;
                while (leftCount > 0 && rightCount > 0 && right != head())
                {
                    if (!less(*static_cast<T *>(right), *static_cast<T *>(left)))
                    {
                        left = left->mNext;
                        --leftCount;
                        continue;
                    }
                    Node *next = right->mNext;
                    right->unlinkNode();
                    right->linkBefore(left);
                    right = next;
                    --rightCount;
                }
                for (; rightCount > 0 && right != head(); --rightCount)
                    right = right->mNext;
                left = right;
            }
            runLength *= 2;
        } while (mergeCount > 1);
    }

    // Calls `visit` for each element. `visit` may remove or destroy any element, even the one that it was called for.
    // Elements that are removed before their turn are skipped. Elements that are added meanwhile are not visited. While
    // `visit` runs, the list only contains the elements that have been visited or added.
    template <class Visitor> void each(Visitor visit)
    {
        if (isEmpty())
            return;
        IntrusiveList remaining;
        remaining.mHead.linkBefore(head()); // moves all elements to `remaining`
        mHead.unlinkNode();
        while (T *element = remaining.first())
        {
            unlink(element);
            pushBack(element);
            visit(element);
        }
    }

    bool isEmpty() const { return !mHead.isLinked(); }
    // Counts the elements one by one.
    int count() const
    {
        int n = 0;
        for (const Node *node = mHead.mNext; node != &mHead; node = node->mNext)
            ++n;
        return n;
    }
    bool contains(const T *element) const
    {
        for (const Node *node = mHead.mNext; node != &mHead; node = node->mNext)
            if (node == element)
                return true;
        return false;
    }
    // Null when the list is empty.
    T *first() const { return isEmpty() ? nullptr : static_cast<T *>(mHead.mNext); }
    T *last() const { return isEmpty() ? nullptr : static_cast<T *>(mHead.mPrevious); }
    // The element after `element`; null after the last one.
    T *next(const T *element) const
    {
        Node *node = static_cast<const Node *>(element)->mNext;
        return node == head() ? nullptr : static_cast<T *>(node);
    }
    // The element before `element`; null before the first one.
    T *previous(const T *element) const
    {
        Node *node = static_cast<const Node *>(element)->mPrevious;
        return node == head() ? nullptr : static_cast<T *>(node);
    }

    Iterator begin() const { return {this, mHead.mNext}; }
    Iterator end() const { return {this, head()}; }

private:
    Node *head() const { return const_cast<Head *>(&mHead); }

    static ZIRK_RESULT link(T *element, Node *successor)
    {
        ZIRK_ASSERT_TEXT(element && !isLinked(element), "node && node->count() == 0", ZIRK_ERR_INTERNAL_FAULT);
        static_cast<Node *>(element)->linkBefore(successor);
        return ZIRK_OK;
    }

    // A sentinel node, which closes the list to a ring: its mNext is the first element, its mPrevious the last.
    Head mHead;
};
