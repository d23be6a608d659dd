#pragma once

#include "platform/runtime/contextbases.h"

/// Passes every call on, except those that turn rows into text, which it handles itself.
class IndirectCodeContextEx : public IndirectCodeContext
{
public:
    using IndirectCodeContext::IndirectCodeContext;
    void getRowXML(unsigned &len, char *&text, IOutputMetaData &meta, const void *row, unsigned flags) override;
    void getRowJSON(unsigned &len, char *&text, IOutputMetaData &meta, const void *row, unsigned flags) override;
};
