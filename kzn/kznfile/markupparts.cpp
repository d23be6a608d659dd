#include "kzn/kznfile/markupparts.h"

#include "kzn/kzn/errors.h"
#include "kzn/kznfile/directreader.h"
#include "platform/core/error.h"
#include "platform/tree/reader.h"

#include <string>

namespace {

/// Reads up to the end of the part that the stream is in.
class PartStream final : public CInterfaceOf<ISimpleReadStream>
{
public:
    explicit PartStream(IDirectStreamReader &stream) : stream(stream), part(stream.queryFilePart()) {}
    size_t read(size_t length, void *data) override
    {
        const bool isEnd =
            stream.eos() || stream.queryFilePart() != part; // in this order, because eos moves on to the next part
        return isEnd ? 0 : stream.read(length, data);
    }

private:
    IDirectStreamReader &stream;
    const unsigned part;
};

class MarkupPartsParse final : public CInterfaceOf<IXMLParse>, private IXMLSelect
{
public:
    MarkupPartsParse(IDirectStreamReader &stream, bool isJson, const char *path, IXMLSelect &select, bool noRoot,
                     bool keepContents)
        : stream(stream), isJson(isJson), path(path), select(select), options(noRoot ? ptr_noRoot : ptr_none),
          keepContents(keepContents)
    {
    }
    bool next() override
    {
        for (;;) {
            if (!parse && stream.eos())
                return false;
            if (!parse)
                openPart();
            if (findNext())
                return true;
            parse.clear();
        }
    }
    void reset() override { throwInternalError(); }

private:
    /// A failure names the file.
    bool findNext()
    {
        try {
            return parse->next();
        } catch (IPTreeReadException *e) {
            const Owned<IPTreeReadException> failure(e);
            StringBuffer text;
            failure->errorMessage(text).append(" (file ").append(stream.queryLogicalFilename(start)).append(')');
            throw makeError(failure->errorAudience(), failure->errorCode(), text.text());
        }
    }
    void openPart()
    {
        start = stream.tell();
        const Owned<ISimpleReadStream> part(new PartStream(stream));
        parse.take(isJson ? createJSONParse(part.get(), path.c_str(), *this, options, keepContents)
                          : createXMLParse(part.get(), path.c_str(), *this, options, keepContents));
    }
    void match(IColumnProvider &entry, offset_t startOffset, offset_t endOffset) override
    {
        select.match(entry, start + startOffset, start + endOffset);
    }
    void foundRow(const IPropertyTree &row) override { select.foundRow(row); }
    void foundPlace() override { select.foundPlace(); }

    IDirectStreamReader &stream;
    const bool isJson;
    const std::string path;
    IXMLSelect &select;
    const PTreeReaderOptions options;
    const bool keepContents;
    Owned<IXMLParse> parse; // for the part that is being read
    offset_t start = 0;     // where this part begins
};

} // namespace

IXMLParse *createMarkupPartsParse(IDirectStreamReader &stream, bool isJson, const char *path, IXMLSelect &select,
                                  bool noRoot, bool keepContents)
{
    return new MarkupPartsParse(stream, isJson, path, select, noRoot, keepContents);
}
