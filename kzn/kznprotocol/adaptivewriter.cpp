#include "kzn/kznprotocol/adaptivewriter.h"

namespace {

class AdaptiveRESTXmlWriter final : public CommonXmlWriter
{
public:
    AdaptiveRESTXmlWriter(AdaptiveRoot model, const char *tagname, unsigned flags, unsigned initialIndent,
                          IXmlStreamFlusher *flusher)
        : CommonXmlWriter(flags, initialIndent, flusher), tag(tagname), model(model)
    {
    }
    void outputBeginNested(const char *name, bool nestChildren) override
    {
        CommonXmlWriter::outputBeginNested(depth++ ? name : rowName(name), nestChildren);
    }
    void outputEndNested(const char *name) override
    {
        CommonXmlWriter::outputEndNested(--depth ? name : rowName(name));
        if (depth || model != AdaptiveRoot::FirstRow)
            return;
        flush(true);
        dropFlusher();
        clear(); // later rows go nowhere, so they must not gather either
    }

private:
    const char *rowName(const char *name) const
    {
        return model == AdaptiveRoot::FirstRow && !tag.isEmpty() ? tag.get() : name;
    }

    const StringAttr tag;
    const AdaptiveRoot model;
    unsigned depth = 0; // open elements
};

class AdaptiveRESTJsonWriter final : public CommonJsonWriter
{
public:
    AdaptiveRESTJsonWriter(AdaptiveRoot model, unsigned flags, unsigned initialIndent, IXmlStreamFlusher *flusher)
        : CommonJsonWriter(flags, initialIndent, flusher), model(model)
    {
    }
    void outputBeginNested(const char *name, bool nestChildren) override
    {
        CommonJsonWriter::outputBeginNested(name, nestChildren);
        depth++;
    }
    void outputEndNested(const char *name) override
    {
        CommonJsonWriter::outputEndNested(name);
        if (--depth || model != AdaptiveRoot::FirstRow)
            return;
        flush(true);
        dropFlusher();
        clear();
    }
    void outputBeginArray(const char *name) override
    {
        if (isOrdinaryArray()) {
            CommonJsonWriter::outputBeginArray(name);
            return;
        }
        beginArrayLevel(name);
        if (model == AdaptiveRoot::RootArray)
            out.append('[');
    }
    void outputEndArray(const char *name) override
    {
        if (isOrdinaryArray()) {
            CommonJsonWriter::outputEndArray(name);
            return;
        }
        endArrayLevel();
        if (model == AdaptiveRoot::RootArray)
            out.append(']');
    }

private:
    bool isOrdinaryArray() const { return depth || model == AdaptiveRoot::NamedArray; }

    const AdaptiveRoot model;
    unsigned depth = 0; // open objects
};

} // namespace

IXmlWriter *createAdaptiveRESTWriterExt(AdaptiveRoot model, const char *tagname, unsigned flags, unsigned initialIndent,
                                        IXmlStreamFlusher *flusher, XmlWriterType type)
{
    if (type == WTJSONRootless)
        return new AdaptiveRESTJsonWriter(model, flags, initialIndent, flusher);
    return new AdaptiveRESTXmlWriter(model, tagname, flags, initialIndent, flusher);
}
