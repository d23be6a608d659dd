/*
 * Lets a context change a few operations of the ICodeContext contract without writing out the
 * rest. The operation list declares the overrides, which either forward to `inner` or refuse, and
 * a derived class replaces those it handles itself. GlobalCodeContextExtra serves both interfaces:
 * global calls go to `outer`, while code context calls go through a nested forwarder that answers
 * only getWorkflowId on its own. The contexts pointed to are not owned.
 */
#pragma once

// Bases of the code contexts that the engine gives to query code.

#include "platform/runtime/codecontext.h"

enum : unsigned
{
    // Change this together with the list in codecontextops.h: a static_assert in contextbases.cpp
    // compares the two.
    NumCodeContextSlots = 73
};

// Passes all operations on to another context. Without one, they fail with 1413.
class IndirectCodeContext : public ICodeContext
{
public:
    IndirectCodeContext(ICodeContext *c = nullptr) : inner(c) {} // borrowed
    // Does not release the previous context. After null, the forwarded operations fail until
    // another context is set.
    void set(ICodeContext *c) { inner = c; }
#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness)                                         \
    result name parameters constness override;
#include "platform/runtime/codecontextops.h"

protected:
    // Tested at each forwarded call, so it can be set after construction.
    ICodeContext *inner;
};

// All operations fail with "Unexpected call to ...". This is the base of contexts that support only a few.
class CRefusingCodeContext : public ICodeContext
{
public:
#define CODE_CONTEXT_OPERATION(result, name, parameters, arguments, constness)                                         \
    result name parameters constness override;
#include "platform/runtime/codecontextops.h"
};

// Passes calls on to another context. But getWorkflowId of its code context returns the id of one workflow item.
class GlobalCodeContextExtra : public IGlobalCodeContext
{
public:
    // Both `outer` and the code context it returns at this moment must outlive this object,
    // because pointers to both are kept.
    GlobalCodeContextExtra(IGlobalCodeContext *outer, unsigned wfid); // borrowed
    // Points into this object, so it must not be used after the object is gone.
    ICodeContext *queryCodeContext() override { return &codeContext; }
    void fail(int code, const char *text) override { outer->fail(code, text); }
    bool isResult(const char *name, unsigned sequence) override { return outer->isResult(name, sequence); }
    unsigned getWorkflowIdDeprecated() override { return outer->getWorkflowIdDeprecated(); }
    void doNotify(const char *name, const char *text) override { outer->doNotify(name, text); }
    int queryLastFailCode() override { return outer->queryLastFailCode(); }
    void getLastFailMessage(unsigned &outLen, char *&outStr, const char *tag) override
    {
        outer->getLastFailMessage(outLen, outStr, tag);
    }
    bool fileExists(const char *filename) override { return outer->fileExists(filename); }
    void deleteFile(const char *logicalName) override { outer->deleteFile(logicalName); }
    void selectCluster(const char *cluster) override { outer->selectCluster(cluster); }
    void restoreCluster() override { outer->restoreCluster(); }
    void setWorkflowCondition(bool value) override { outer->setWorkflowCondition(value); }
    void returnPersistVersion(const char *logicalName, unsigned oxtCRC, uint64_t allCRC, bool isFile) override
    {
        outer->returnPersistVersion(logicalName, oxtCRC, allCRC, isFile);
    }
    void setResultDataset(const char *name, unsigned sequence, unsigned len, const void *data, unsigned numRows,
                          bool extend) override
    {
        outer->setResultDataset(name, sequence, len, data, numRows, extend);
    }
    void getEventName(unsigned &outLen, char *&outStr) override { outer->getEventName(outLen, outStr); }
    void getEventExtra(unsigned &outLen, char *&outStr, const char *tag) override
    {
        outer->getEventExtra(outLen, outStr, tag);
    }
    void doNotify(const char *name, const char *text, const char *target) override
    {
        outer->doNotify(name, text, target);
    }

private:
    class ItemCodeContext : public IndirectCodeContext
    {
    public:
        ItemCodeContext(ICodeContext *c, unsigned wfid) : IndirectCodeContext(c), wfid(wfid) {}
        // Replaces the forwarding override, so `inner` is not asked. If `inner` calls its own
        // getWorkflowId, it still gets its own answer.
        unsigned getWorkflowId() const override { return wfid; }

    private:
        unsigned wfid;
    };
    IGlobalCodeContext *outer;
    ItemCodeContext codeContext;
};
