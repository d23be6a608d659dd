#include "kzn/kznprotocol/adaptivewriter.h"

namespace {

/// Notes where the outermost element begins in the text. That element is removed again unless it is the first.
class FirstElement
{
public:
    void begin(const StringBuffer &out) { begun = out.length(); }
    void end(StringBuffer &out)
    {
        if (std::exchange(isThere, true))
            out.setLength(begun);
    }

private:
    bool isThere = false;
    unsigned begun = 0;
};

class FirstRowXmlWriter final : public CommonXmlWriter
{
public:
    FirstRowXmlWriter(const char *tagname, unsigned flags, unsigned initialIndent, IXmlStreamFlusher *flusher)
        : CommonXmlWriter(flags, initialIndent, flusher), tag(tagname)
    {
    }
    void outputBeginNested(const char *name, bool nestChildren) override
    {
        if (!nesting)
            first.begin(out);
        CommonXmlWriter::outputBeginNested(nesting ? name : rowName(name), nestChildren);
    }
    void outputEndNested(const char *name) override
    {
        CommonXmlWriter::outputEndNested(nesting > 1 ? name : rowName(name));
        if (!nesting)
            first.end(out);
    }

private:
    /// Null stands for an element that is not written, and stays null: such an element may be directly in the row.
    const char *rowName(const char *name) const { return tag.isEmpty() || !name ? name : tag.get(); }

    const StringAttr tag;
    FirstElement first;
};

class AdaptiveRESTJsonWriter : public CommonJsonWriter
{
public:
    AdaptiveRESTJsonWriter(AdaptiveRoot model, unsigned flags, unsigned initialIndent, IXmlStreamFlusher *flusher)
        : CommonJsonWriter(flags, initialIndent, flusher), model(model)
    {
    }
    void outputBeginArray(const char *name) override
    {
        if (isNested() || model == AdaptiveRoot::NamedArray) {
            CommonJsonWriter::outputBeginArray(name);
            return;
        }
        beginArrayLevel();
        if (model == AdaptiveRoot::RootArray)
            out.append('[');
    }
    void outputEndArray(const char *name) override
    {
        if (isNestedArray() || model == AdaptiveRoot::NamedArray) {
            CommonJsonWriter::outputEndArray(name);
            return;
        }
        endArrayLevel();
        if (model == AdaptiveRoot::RootArray)
            out.append(']');
    }

private:
    const AdaptiveRoot model;
};

class FirstRowJsonWriter final : public AdaptiveRESTJsonWriter
{
public:
    FirstRowJsonWriter(unsigned flags, unsigned initialIndent, IXmlStreamFlusher *flusher)
        : AdaptiveRESTJsonWriter(AdaptiveRoot::FirstRow, flags, initialIndent, flusher)
    {
    }
    void outputBeginNested(const char *name, bool nestChildren) override
    {
        if (isOutermost())
            first.begin(out);
        CommonJsonWriter::outputBeginNested(name, nestChildren);
    }
    void outputEndNested(const char *name) override
    {
        CommonJsonWriter::outputEndNested(name);
        if (isOutermost())
            first.end(out);
    }

private:
    FirstElement first;
};

} // namespace

IXmlWriter *createAdaptiveRESTWriterExt(AdaptiveRoot model, const char *tagname, unsigned flags, unsigned initialIndent,
                                        IXmlStreamFlusher *flusher, XmlWriterType type)
{
    const bool isFirstAlone = model == AdaptiveRoot::FirstRow;
    if (type == WTJSONRootless)
        return isFirstAlone ? new FirstRowJsonWriter(flags, initialIndent, flusher)
                            : new AdaptiveRESTJsonWriter(model, flags, initialIndent, flusher);
    return isFirstAlone ? new FirstRowXmlWriter(tagname, flags, initialIndent, flusher)
                        : new CommonXmlWriter(flags, initialIndent, flusher);
}
