/*
 * Answers the calls that generated code makes to its global context without doing anything:
 * actions are dropped, and questions get false, 0 or null.
 */
#pragma once

#include "platform/runtime/codecontext.h"

/// The context of generated code in a test that does not check what the code does with it.
struct PlainGlobalContext : IGlobalCodeContext
{
    ICodeContext *queryCodeContext() override { return nullptr; }
    // Returns normally, so the generated code goes on after its call.
    void fail(int, const char *) override {}
    bool isResult(const char *, unsigned) override { return false; }
    unsigned getWorkflowIdDeprecated() override { return 0; }
    void doNotify(const char *, const char *) override {}
    int queryLastFailCode() override { return 0; }
    // The output parameters stay untouched here and in the two event getters below. A caller that
    // reads them must have set them before the call.
    void getLastFailMessage(unsigned &, char *&, const char *) override {}
    bool fileExists(const char *) override { return false; }
    void deleteFile(const char *) override {}
    void selectCluster(const char *) override {}
    void restoreCluster() override {}
    void setWorkflowCondition(bool) override {}
    void returnPersistVersion(const char *, unsigned, uint64_t, bool) override {}
    void setResultDataset(const char *, unsigned, unsigned, const void *, unsigned, bool) override {}
    void getEventName(unsigned &, char *&) override {}
    void getEventExtra(unsigned &, char *&, const char *) override {}
    void doNotify(const char *, const char *, const char *) override {}
};
