/* A node that works on a value behind a reference, without copying it. */
#pragma once

struct ValueNode {
    int count, next;
    unsigned char isPrepared, hasDuplicates, reserved[2];
    int errorSource;
    unsigned ref;
    int state;
    void** data;
    void *fallback, *error;
    int type, nextDuplicate;
    unsigned char isBound, hasDuplicate, isDuplicate, reservedToo;
    void* value;
    int failure;
};

/* The node works on the fallback, a value of its own, when the reference has none of this type. */
static void PrepareValueNode(struct ValueNode* node, unsigned ref, int type, void* fallback)
{
    enum { kHasNoValue = 3 };
    node->count = 1;
    node->next = node->errorSource = node->nextDuplicate = 0;
    node->isPrepared = node->hasDuplicates = node->isBound = node->hasDuplicate = node->isDuplicate = 0;
    node->ref = ref;
    node->state = kHasNoValue;
    node->data = &node->value;
    node->fallback = fallback;
    node->error = 0;
    node->type = type;
    node->failure = 0;
}
