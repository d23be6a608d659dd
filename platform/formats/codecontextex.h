#pragma once

#include "platform/runtime/codecontext.h"

/// Passes every operation on, except that rows are turned into text right here.
class IndirectCodeContextEx : public IndirectCodeContext
{
public:
    using IndirectCodeContext::IndirectCodeContext;
    void getRowXML(unsigned &len, char *&text, IOutputMetaData &meta, const void *row, unsigned flags) override;
    void getRowJSON(unsigned &len, char *&text, IOutputMetaData &meta, const void *row, unsigned flags) override;
};
