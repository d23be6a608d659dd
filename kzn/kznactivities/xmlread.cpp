#include "kzn/kzn/errors.h"
#include "kzn/kznactivities/activities.h"
#include "kzn/kznactivities/diskactivity.h"
#include "kzn/kznfile/markupparts.h"

namespace {

/// Reads XML and JSON. One reply contains all rows of the channel.
class CQuirnXmlReadActivity final : public CQuirnDiskReadBaseActivity, private IXMLSelect, private IVundDiskCallback
{
public:
    CQuirnXmlReadActivity(AgentContextLogger &logctx, IQuirnQueryPacket *packet,
                          const CQuirnDiskBaseActivityFactory &factory)
        : CQuirnDiskReadBaseActivity(logctx, packet, factory, asText)
    {
    }

private:
    const char *kindName() const override { return "XmlRead"; }

    void doProcess(IMessagePacker &output) override
    {
        CallbackScope callback(helper, *this);
        setLimits(xmlHelper);
        Linked<IXmlToRowTransformer> transformer(xmlHelper.queryTransformer());
        Owned<IXMLParse> parser = createParser();
        OptimizedRowBuilder rowBuilder = createRowBuilder(output);
        while (!isAborted() && parser->next()) {
            if (!lastMatch)
                continue;
            const size32_t size =
                namingLine(fileposition, [&] { return transformer->transform(rowBuilder, lastMatch.get(), this); });
            const size32_t written = rowBuilder.writeToOutput(size, false);
            lastMatch.clear();
            if (!noteRow(written))
                return;
        }
    }

    Owned<IXMLParse> createParser()
    {
        const RtlText path(xmlHelper.getIteratorPath());
        const unsigned flags = xmlHelper.getFlags();
        return Owned<IXMLParse>(createMarkupPartsParse(*stream, factory.getKind() == VAKjsonread, path.get(), *this,
                                                       flags & VDRxmlnoroot, flags & VDRusexmlcontents));
    }
    void match(IColumnProvider &entry, offset_t startOffset, offset_t) override
    {
        lastMatch.set(&entry);
        fileposition = startOffset;
    }

    uint64_t getFilePosition(const void *) override { return stream->makeFilePosition(fileposition); }
    uint64_t getLocalFilePosition(const void *) override { return stream->makeFilePositionLocal(fileposition); }
    const char *queryLogicalFilename(const void *) override { return stream->queryLogicalFilename(fileposition); }
    const byte *lookupBlob(uint64_t) override { throwInternalError(); }

    IHVundXmlReadArg &xmlHelper = static_cast<IHVundXmlReadArg &>(helper);
    Linked<IColumnProvider> lastMatch;
    offset_t fileposition = 0; // position of this element in the stream
};

} // namespace

AgentActivityCreator *const createQuirnXmlReadActivityFactory = createFactory<SimpleDiskFactory<CQuirnXmlReadActivity>>;
