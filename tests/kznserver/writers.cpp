// Files and indexes that queries write, read back as the catalogue says that they are.
#include "kzn/kznfile/splitfile.h"
#include "platform/fileservice/fileservice.h"
#include "platform/index/format.h"
#include "platform/index/keyindex.h"
#include "platform/io/compress.h"
#include "platform/runtime/activities/flags.h"
#include "platform/runtime/activities/write.h"
#include "platform/runtime/record.h"
#include "platform/runtime/rowbuilder.h"
#include "platform/runtime/rowwriter.h"
#include "platform/store/catalogue.h"
#include "platform/workunit/workunit.h"
#include "tests/kit/graph.h"
#include "tests/kznpilk/node.h"

#include <csignal>
#include <random>
#include <sys/resource.h>
#include <sys/wait.h>

using testing::HasSubstr;

namespace {

// In memory and in flat files, a name is its length in 4 bytes and then its text. stored() and
// IndexWriter::transform() rely on this.
constexpr char rowLayout[] = "unsigned4 id; string name";
// The id is big-endian, so that its bytes sort as its number does. IndexWriter::transform() does
// not write fpos into the row but gives it through its position argument.
constexpr char keyLayout[] = "bigunsigned4 id; payload: string name; bigunsigned8 fpos @fileposition";

struct What // a helper has to say
{
    // Fits flat files. The tests of indexes pass VIWoverwrite instead, and 0 stands for no leave
    // to overwrite.
    unsigned flags = VDWoverwrite;
    std::string key = {}; // of the encryption
    bool isOnNamedCluster = false;
};

template <class Base> struct Writer : CVundArgOf<Base>
{
    explicit Writer(const What &what)
        : CVundArgOf<Base>(Owned<IOutputMetaData>(createRecordMeta(rowLayout))), what(what)
    {
    }
    unsigned getFlags() override { return what.flags; }
    char *getFileName() override { return rtlCopyText("~s::f"); }
    // A null ends the list of clusters, so without a named one the list is empty.
    const char *getCluster(unsigned i) override { return i == 0 && what.isOnNamedCluster ? "testnode" : nullptr; }
    int getSequence() override { return 0; }
    const What what;
};

struct FlatWriter : Writer<IHVundDiskWriteArg>
{
    using Writer::Writer;
    void getEncryptKey(size32_t &length, void *&key) override
    {
        // The length leaves out the terminating zero of the copy. Length 0 with a null key asks
        // for no encryption.
        length = size32_t(what.key.size());
        key = length ? rtlCopyText(what.key.c_str()) : nullptr;
    }
};

struct IndexWriter : Writer<IHVundIndexWriteArg>
{
    using Writer::Writer;
    IOutputMetaData *queryDiskRecordSize() override
    {
        static const Owned<IOutputMetaData> meta(createRecordMeta(keyLayout));
        return meta.get();
    }
    // Turns a row of rowLayout into one of keyLayout without its fpos. Both begin with 4 bytes of
    // id and 4 of length, so the row is copied whole and just the id is turned round: 300 is 2C 01
    // 00 00 in the row and 00 00 01 2C in the key. Its position becomes 3000, which readKey()
    // shows as @3000.
    size32_t transform(ARowBuilder &out, const void *row, IVundBlobCreator *, uint64_t &position) override
    {
        uint32_t id, length;
        memcpy(&id, row, sizeof(id));
        memcpy(&length, static_cast<const byte *>(row) + 4, sizeof(length));
        const size32_t size = 8 + length;
        byte *target = out.ensureCapacity(size, "name");
        memcpy(target, row, size);
        const uint32_t ordered = __builtin_bswap32(id);
        memcpy(target, &ordered, sizeof(ordered));
        position = id * 10;
        return size;
    }
};

class Writers : public NodeTest
{
protected:
    Writers() { connect(); }
    void connect()
    {
        pilk.take(connectToPilk(60000)); // on a busy machine it takes more than a few seconds
        REQUIRE(pilk->connected());
    }

    // Writes rows with a new Helper through a graph of two activities, and gives the text of the
    // run: empty when it succeeds, or the error. With a failure, the source of the rows fails with
    // code 77 and that text. The workunit may be null.
    template <class Helper>
    std::string write(VundActivityKind kind, const char *rows, const What &what = {}, const char *failure = nullptr)
    {
        TestGraph graph(
            ("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='" + std::to_string(kind) + "' in='1'/>")
                .c_str());
        graph.rows(1, rowLayout, rows).helper(2, [&] { return new Helper(what); }).workunit(workunit.get());
        if (failure)
            graph.failure(1, 77, failure);
        return graph.run();
    }
    static Owned<IFileDescriptor> describe()
    {
        // Asks the catalogue anew on each call, so a test sees the file that is published now. The
        // result is null if there is none.
        Owned<IDistributedFile> file(lookupDistributedFile("s::f", AccessMode::none, true));
        return Owned<IFileDescriptor>(file ? file->getDescriptor() : nullptr);
    }
    static std::string pathOf(IFileDescriptor &file, unsigned part = 0)
    {
        StringBuffer path;
        return file.queryPartAt(part)->getLocalPath(path, 0).text();
    }
    // The text is taken with its length, because flat rows hold zero bytes. The word none stands
    // for a file that is missing from the catalogue as well as for one that cannot be read.
    static std::string readText()
    {
        Owned<IFileDescriptor> file = describe();
        StringBuffer text;
        if (!file || !readWholeFile(pathOf(*file).c_str(), text))
            return "none";
        return {text.text(), text.length()};
    }
    // Lists the whole index as name@position, each with a space after it. The file must exist, as
    // the result of describe() is not checked here.
    static std::string readKey()
    {
        Owned<IFileDescriptor> file = describe();
        const std::string path = pathOf(*file);
        Owned<IFile> physical(createFileObject(path.c_str()));
        Owned<IFileIO> io(physical->open(IFOread));
        Owned<IKeyIndex> key(createKeyIndex(path.c_str(), 0, io.get(), 0, false, 0));
        Owned<IOutputMetaData> meta(createRecordMeta(keyLayout));
        Owned<IKeyManager> rows(createLocalKeyManager(*meta->queryTypeInfo(), key.get(), nullptr, true, true));
        rows->sealFilter();
        std::string found;
        // Cuts off 8 bytes at the front, the id and the length of the name, and 8 at the end, the
        // fpos.
        for (rows->rewind(false); rows->nextMatch();)
            found += std::string(rows->queryRow() + 8, rows->queryRow() + rows->queryRowSize() - 8) + "@" +
                     std::to_string(rows->queryFilePosition()) + " ";
        return found;
    }
    // Counts the files on the disk, whether the catalogue knows them or not. A replaced or
    // unfinished file that stays behind makes it greater than the tests expect.
    unsigned countDataFiles() const
    {
        unsigned count = 0;
        for (auto &entry : std::filesystem::recursive_directory_iterator(directory + "/data"))
            count += entry.is_regular_file();
        return count;
    }
    /// What the call gives in another process. Neither the store's session nor its threads outlive a fork.
    std::string inOtherProcess(const std::function<std::string()> &call)
    {
        // Dropped before the fork, so the child does not inherit it; both sides connect again for
        // themselves.
        pilk.clear();
        int ends[2];
        EXPECT_EQ(pipe(ends), 0);
        const pid_t child = fork();
        if (child == 0) {
            std::string text;
            connect();
            const std::string error = errorOf([&] { text += call(); });
            text += error;
            // _exit() leaves out the destructors and the rest of the test run, which belong to the
            // parent. The status is 0 only if the whole text went into the pipe.
            _exit(::write(ends[1], text.data(), text.size()) != ssize_t(text.size()));
        }
        // While the parent holds this end open, the read below would wait for ever on a child that
        // died without writing.
        close(ends[1]);
        std::string text(10000, 0);
        // Reads before it waits, so the child cannot be stuck on a full pipe. One read is enough
        // for the short texts of these tests; anything after 10000 bytes would be cut.
        text.resize(size_t(read(ends[0], text.data(), text.size())));
        close(ends[0]);
        int status;
        waitpid(child, &status, 0);
        EXPECT_EQ(status, 0) << text;
        connect();
        return text;
    }

    Owned<IQuirnPilkHelper> pilk;
    Owned<IConstWorkUnit> workunit;
};

// The bytes of one row in a flat file: stored(2, "bb") is 10 long, with the numbers 2 and 2 in 4
// bytes each and then the text.
std::string stored(unsigned id, const std::string &name)
{
    const uint32_t numbers[] = {id, uint32_t(name.size())};
    return std::string(reinterpret_cast<const char *>(numbers), sizeof(numbers)) + name;
}

} // namespace

TEST_F(Writers, WriteFlatFiles)
{
    workunit.take(createLocalWorkUnit("<WorkUnit id='w1' user='ann' job='j'><Results><Result seq='0' name='r'/>"
                                      "</Results></WorkUnit>"));
    EXPECT_EQ(write<FlatWriter>(VAKdiskwrite, "1,a; 2,bb"), "");
    EXPECT_EQ(inOtherProcess(readText), stored(1, "a") + stored(2, "bb"));
    Owned<IFileDescriptor> file = describe();
    EXPECT_EQ(file->queryProperties().readInt("@recordCount"), 2) << "and not those of both runs";
    EXPECT_STREQ(file->queryProperties().queryAttribute("@owner"), "ann");
    EXPECT_STREQ(file->queryProperties().queryAttribute("@kind"), "flat");
    EXPECT_EQ(Owned<IWorkUnitResult>(workunit->getResult("r", 0))->getTotalRows(), 2u);
    EXPECT_EQ(countDataFiles(), 1u);

    EXPECT_EQ(write<FlatWriter>(VAKdiskwrite, "1,a | 2,b; 3,c", {VDWoverwrite | VDXgrouped}), "");
    // A grouped file has one more byte after each row: 1 if the row ends its group, otherwise 0.
    // Here the groups are 1 alone and then 2 with 3.
    EXPECT_EQ(readText(), stored(1, "a") + '\1' + stored(2, "b") + '\0' + stored(3, "c") + '\1');
}

TEST_F(Writers, WriteOnlyInTheChosenBranch)
{
    struct Choice : CVundSinkArgOf<IHVundIfArg>
    {
        explicit Choice(bool cond) : cond(cond) {}
        bool isTrue() override { return cond; }
        const bool cond;
    };
    for (const bool cond : {true, false}) {
        // Both writers have the same file name, so its content tells which branch ran. In the
        // after attribute, 2:1 puts activity 2 into the first branch and 4:2 puts activity 4 into
        // the second.
        TestGraph graph("<Activity id='1' kind='inlinetable'/><Activity id='2' kind='diskwrite' in='1'/>"
                        "<Activity id='3' kind='inlinetable'/><Activity id='4' kind='diskwrite' in='3'/>"
                        "<Activity id='5' kind='ifaction' after='2:1,4:2'/>");
        graph.rows(1, rowLayout, "1,a").rows(3, rowLayout, "2,b").helper(5, [=] { return new Choice(cond); });
        for (const unsigned id : {2, 4})
            graph.helper(id, [] { return new FlatWriter(What{}); });
        EXPECT_EQ(graph.run(), "");
        EXPECT_EQ(readText(), cond ? stored(1, "a") : stored(2, "b"));
    }
}

TEST_F(Writers, CompressAndEncrypt)
{
    std::string rows;
    for (int i = 0; i < 500; ++i)
        rows += (i ? ";" : "") + std::to_string(i) + ",the same text";
    for (const std::string key : {"", "0123456789abcdef0123456789abcdef"}) {
        SCOPED_TRACE(key);
        EXPECT_EQ(write<FlatWriter>(VAKdiskwrite, rows.c_str(), {VDWoverwrite | VDWnewcompress, key}), "");
        Owned<IFileDescriptor> file = describe();
        Owned<IFile> physical(createFileObject(pathOf(*file).c_str()));
        Owned<IExpander> expander(key.empty() ? nullptr : createAESExpander256(size32_t(key.size()), key.data()));
        Owned<IFileIO> plain(createCompressedFileReader(physical.get(), expander.get()));
        const std::string first = stored(0, "the same text");
        std::string read(first.size(), 0);
        plain->read(0, size32_t(read.size()), read.data());
        EXPECT_EQ(read, first);

        const IPropertyTree &part = file->queryPartAt(0)->queryProperties();
        // The size in the catalogue is that of the plain rows: 500 times 21 bytes, 8 for the
        // numbers and 13 for the text. Each row has the same size, whatever its id.
        EXPECT_EQ(part.readInt64("@size"), int64_t(500 * first.size()));
        EXPECT_EQ(file->queryProperties().readInt64("@size"), part.readInt64("@size"));
        EXPECT_EQ(part.readInt64("@compressedSize"), int64_t(physical->size()));
        EXPECT_EQ(file->queryProperties().readBool("@encrypted"), !key.empty());
    }
}

TEST_F(Writers, EncryptedFilesAreSplitWithTheirKey)
{
    const std::string key = "0123456789abcdef0123456789abcdef";
    std::string rows, expected;
    for (int i = 0; i < 500; ++i) {
        rows += (i ? ";" : "") + std::to_string(i) + ",some text";
        expected += stored(unsigned(i), "some text");
    }
    ASSERT_EQ(write<FlatWriter>(VAKdiskwrite, rows.c_str(), {VDWoverwrite, key}), "");
    EXPECT_THAT(errorOf([] { splitPublishedFile("s::f", "s::f", {3}); }), HasSubstr("The file is encrypted"));
    EXPECT_NE(errorOf([] { splitPublishedFile("s::f", "s::f", {3, "another"}); }), "");
    EXPECT_EQ(countDataFiles(), 1u);
    splitPublishedFile("s::f", "s::f", {3, key});

    Owned<IFileDescriptor> file = describe();
    ASSERT_EQ(file->countParts(), 3u);
    EXPECT_TRUE(file->queryProperties().readBool("@encrypted"));
    Owned<IExpander> expander(createAESExpander256(size32_t(key.size()), key.data()));
    std::string found;
    for (unsigned i = 0; i < 3; ++i) {
        Owned<IFile> physical(createFileObject(pathOf(*file, i).c_str()));
        // An encrypted file has the form of a compressed one even without VDWnewcompress, so it
        // takes the same reader.
        Owned<IFileIO> plain(createCompressedFileReader(physical.get(), expander.get()));
        std::string part(size_t(plain->size()), 0);
        EXPECT_EQ(plain->read(0, size32_t(part.size()), part.data()), part.size());
        EXPECT_FALSE(part.empty());
        found += part;
    }
    EXPECT_EQ(found, expected);
}

TEST_F(Writers, FilesWithoutRowsAreSplitToo)
{
    for (const unsigned flags : {unsigned(VDWoverwrite), VDWoverwrite | VDWnewcompress}) {
        ASSERT_EQ(write<FlatWriter>(VAKdiskwrite, "", {flags}), "");
        splitPublishedFile("s::f", "s::f", {3});
        EXPECT_EQ(describe()->countParts(), 3u);
        // The -1 tells a missing size from a size of 0.
        EXPECT_EQ(describe()->queryProperties().readInt64("@size", -1), 0);
    }
}

TEST_F(Writers, WriteText)
{
    struct Csv : Writer<IHVundCsvWriteArg>, ICsvParameters
    {
        using Writer::Writer;
        ICsvParameters *queryCsvParameters() override { return this; }
        char *getHeader() override { return rtlCopyText("id,name"); }
    };
    EXPECT_EQ(write<Csv>(VAKcsvwrite, "1,a | 2,b\"c"), "");
    // The quote in the name makes the field quoted, and is doubled in it. The end of the group
    // leaves no trace in the text.
    EXPECT_EQ(readText(), "id,name\n1,a\n2,\"b\"\"c\"\n");
    EXPECT_STREQ(describe()->queryProperties().queryAttribute("@csvSeparate"), "\\,");

    struct Markup : Writer<IHVundXmlWriteArg>
    {
        using Writer::Writer;
        char *getRowPath() override { return rtlCopyText("/item"); }
    };
    EXPECT_EQ(write<Markup>(VAKxmlwrite, "1,a | 2,<"), "");
    EXPECT_EQ(readText(), "<Dataset>\n<item><id>1</id><name>a</name></item>\n<item><id>2</id><name>&lt;</name></item>\n"
                          "</Dataset>");
    // The 9 characters of the Dataset tag and a line break.
    EXPECT_EQ(describe()->queryProperties().readInt("@headerLength"), 10);
    EXPECT_EQ(write<Markup>(VAKjsonwrite, "1,a; 2,b"), "");
    EXPECT_EQ(readText(), "{\"item\": [{\"id\": 1,\"name\": \"a\"},\n{\"id\": 2,\"name\": \"b\"}\n]}");

    // A row path of two levels, which the writer refuses; the JSON file written just before has to
    // stay.
    struct Nested : Markup
    {
        using Markup::Markup;
        char *getRowPath() override { return rtlCopyText("/a/b"); }
    };
    EXPECT_THAT(write<Nested>(VAKxmlwrite, "1,a"), HasSubstr("ERROR 1417: UNIMPLEMENTED at"));
    EXPECT_THAT(readText(), HasSubstr("item")) << "the file from before";
    EXPECT_EQ(countDataFiles(), 1u);
}

TEST_F(Writers, BuildIndexes)
{
    EXPECT_EQ(write<IndexWriter>(VAKindexwrite, "1,a; 2,bb; 300,c", {VIWoverwrite}), "");
    EXPECT_EQ(inOtherProcess(readKey), "a@10 bb@20 c@3000 ");
    Owned<IFileDescriptor> descriptor = describe();
    const IPropertyTree &file = descriptor->queryProperties();
    EXPECT_STREQ(file.queryAttribute("@kind"), "key");
    EXPECT_EQ(file.readInt("@recordCount"), 3);
    EXPECT_EQ(file.readInt("@keyedSize"), 4);
    EXPECT_EQ(file.readInt("@numLeafNodes"), 1);

    // Rows are counted from 0: row 1 is the second, whose id 1 follows 2.
    EXPECT_THAT(write<IndexWriter>(VAKindexwrite, "2,b; 1,a", {VIWoverwrite}),
                HasSubstr("not in key order (row 1). Sort them by \"id\" before you write the index "));
    EXPECT_THAT(write<IndexWriter>(VAKindexwrite, "1,a", {0}), HasSubstr("ERROR 99: "));
    struct Long : IndexWriter
    {
        using IndexWriter::IndexWriter;
        // 40000 goes over the internal limit and is refused as such. 20 is accepted, but the row
        // needs 8 bytes for its numbers and 18 for its name.
        unsigned getMaxKeySize() override { return what.isOnNamedCluster ? 40000 : 20; }
    };
    EXPECT_THAT(write<Long>(VAKindexwrite, "1,a", {VIWoverwrite | VIWmaxlength, "", true}),
                HasSubstr("ERROR 99: Index maximum record length (40000) exceeds 32k internal limit"));
    EXPECT_THAT(write<Long>(VAKindexwrite, "1,longer than twenty", {VIWoverwrite | VIWmaxlength}),
                HasSubstr("3102: A row of an index can have 20 bytes"));
    // A layout with fixed widths, into which alph fits: its key is alph and its payload ph. The
    // name alpha has one byte too many and must be refused, not cut.
    struct Cutting : IndexWriter
    {
        using IndexWriter::IndexWriter;
        IOutputMetaData *queryDiskRecordSize() override
        {
            static const Owned<IOutputMetaData> meta(createRecordMeta("string4 name; payload: string2 end"));
            return meta.get();
        }
        size32_t transform(ARowBuilder &out, const void *row, IVundBlobCreator *, uint64_t &) override
        {
            const std::string_view name = RtlDynRow(*queryOutputMeta()->queryTypeInfo(), row).getText(1);
            return RtlRowWriter(out, *queryDiskRecordSize()->queryTypeInfo()).put(name).put(name.substr(2)).finish();
        }
    };
    EXPECT_THAT(write<Cutting>(VAKindexwrite, "1,alph; 2,alpha", {VIWoverwrite}),
                HasSubstr("Field 'name' holds 4 bytes, but 'alpha' has 5"));
    // Four letters but six bytes, as each of the last two takes two in UTF-8. The width counts
    // bytes.
    EXPECT_THAT(write<Cutting>(VAKindexwrite, "1,al\xC3\xA4\xC3\xA4", {VIWoverwrite}),
                HasSubstr("Field 'name' holds 4 bytes"));
    EXPECT_EQ(readKey(), "a@10 bb@20 c@3000 ");
    EXPECT_EQ(countDataFiles(), 1u);
}

TEST_F(Writers, SplitIndexesKeepBlobsAndBloomFilters)
{
    // The field text has the number of a blob and not the text itself. It is field 2, which the
    // fetchBlob() below relies on.
    static const Owned<IOutputMetaData> layout(
        createRecordMeta("bigunsigned4 id; payload: string note; unsigned8 text; bigunsigned8 fpos @fileposition"));
    struct WithBlobs : IndexWriter
    {
        using IndexWriter::IndexWriter;
        IOutputMetaData *queryDiskRecordSize() override { return layout.get(); }
        // The list ends with a null. It and the filter are static, because the caller gets only
        // pointers to them.
        const VundBloomFilter *const *queryBloomFilters() override
        {
            static constexpr VundBloomFilter onId{1, 1000, 0.001};
            static constexpr const VundBloomFilter *list[] = {&onId, nullptr};
            return list;
        }
        // Lets IndexWriter write the id and the note, then adds the 8 bytes of the blob's number.
        // position is ten times the id at that point, so dividing it gives the id back.
        // ensureCapacity() is asked again for the longer row and may move it, hence the fresh
        // pointer.
        size32_t transform(ARowBuilder &out, const void *row, IVundBlobCreator *blobs, uint64_t &position) override
        {
            const size32_t size = IndexWriter::transform(out, row, blobs, position);
            const std::string text = textOf(unsigned(position / 10));
            const uint64_t id = blobs->createBlob(size32_t(text.size()), text.data());
            memcpy(out.ensureCapacity(size + sizeof(id), "text") + size, &id, sizeof(id));
            return size + sizeof(id);
        }
        // Id 2 gives 600 times c. Ids that 7 divides give an empty text, so empty blobs are tested
        // as well.
        static std::string textOf(unsigned id) { return std::string(id % 7 * 300, char('a' + id % 26)); }
    };
    std::string rows;
    for (int i = 0; i < 300; ++i)
        rows += (i ? ";" : "") + std::to_string(2 * i) + "," + std::string(size_t(i % 5), 'n');
    ASSERT_EQ(write<WithBlobs>(VAKindexwrite, rows.c_str(), {VIWoverwrite}), "");
    // The split has to be told which fields refer to blobs. It fails without a name and with the
    // name of a string field, and leaves nothing behind either time.
    EXPECT_THAT(errorOf([] { splitPublishedFile("s::f", "s::f", {3}); }), HasSubstr("More fields refer to blobs than"));
    EXPECT_THAT(errorOf([] {
                    splitPublishedFile("s::f", "s::f", {3, "", {"note"}});
                }),
                HasSubstr("note cannot refer to blobs"));
    EXPECT_EQ(countDataFiles(), 1u);
    splitPublishedFile("s::f", "s::f", {3, "", {"text"}});

    Owned<IFileDescriptor> file = describe();
    ASSERT_EQ(file->countParts(), 4u) << "with the top-level key";
    const RtlRecord &record = *layout->queryTypeInfo();
    unsigned count = 0;
    for (unsigned part = 0; part < 3; ++part) {
        const std::string path = pathOf(*file, part);
        Owned<IFile> physical(createFileObject(path.c_str()));
        Owned<IFileIO> io(physical->open(IFOread));
        Owned<IKeyIndex> key(createKeyIndex(path.c_str(), 0, io.get(), 0, false, 0));
        Owned<IKeyManager> found(createLocalKeyManager(record, key.get(), nullptr, true, true));
        found->sealFilter();
        // count runs on over the parts, so the ids must ascend across them: 0, 2, 4 and so on up
        // to 598.
        for (found->rewind(false); found->nextMatch(); ++count) {
            const RtlDynRow row(record, found->queryRow());
            size32_t size;
            const byte *text = found->fetchBlob(row.getUInt(2), size, nullptr);
            EXPECT_EQ(row.getUInt(0), 2 * count);
            EXPECT_EQ(std::string(text, text + size), WithBlobs::textOf(2 * count));
            found->dropBlobs();
        }
        // The tail is at the start of the last node. A bloom of 0 in it would mean that the split
        // lost the filter.
        keyfile::FileTail tail;
        ASSERT_EQ(io->read(io->size() - key->nodeSize(), sizeof(tail), &tail), sizeof(tail));
        EXPECT_NE(tail.bloom, 0u);
    }
    EXPECT_EQ(count, 300u);
}

TEST_F(Writers, FailingQueriesLeaveTheOldFile)
{
    EXPECT_EQ(write<FlatWriter>(VAKdiskwrite, "1,old"), "");
    // Each of these fails for a reason of its own: a failing source, a failing source for an index
    // of the same name, no leave to overwrite, appending, and appending on a named cluster.
    EXPECT_EQ(write<FlatWriter>(VAKdiskwrite, "2,new", {}, "no more"), "ERROR 77: no more");
    EXPECT_EQ(write<IndexWriter>(VAKindexwrite, "2,new", {VIWoverwrite}, "no more"), "ERROR 77: no more");
    EXPECT_THAT(write<FlatWriter>(VAKdiskwrite, "2,new", {0}), HasSubstr("ERROR 99: "));
    EXPECT_THAT(write<FlatWriter>(VAKdiskwrite, "2,new", {VDWextend}), HasSubstr("Appending to a file"));
    EXPECT_EQ(write<FlatWriter>(VAKdiskwrite, "2,new", {VDWoverwrite | VDWextend, "", true}),
              "ERROR 0: Cannot combine EXTEND and CLUSTER flags on disk write of file ~s::f");
    EXPECT_EQ(readText(), stored(1, "old"));
    EXPECT_EQ(countDataFiles(), 1u);
}

TEST_F(Writers, AFullDiskLeavesTheOldFile)
{
    ASSERT_EQ(write<FlatWriter>(VAKdiskwrite, "1,old"), "");
    std::string rows;
    // Random letters hold about 4.7 bits each, so even well compressed the 1.5 million of them
    // take some 880000 bytes and go over the limit of 524288.
    std::minstd_rand random;
    for (int i = 0; i < 5000; ++i) {
        rows += (i ? ";" : "") + std::to_string(i) + ",";
        for (int length = 0; length < 300; ++length)
            rows += char('a' + random() % 26);
    }
    rlimit unlimited;
    getrlimit(RLIMIT_FSIZE, &unlimited);
    // Lowers just the soft limit. The hard limit stays, so the process can raise the soft one
    // again.
    const rlimit full{512 << 10, unlimited.rlim_max};
    signal(SIGXFSZ, SIG_IGN); // it is an error of the write then
    setrlimit(RLIMIT_FSIZE, &full);
    const std::string errors[] = {
        write<FlatWriter>(VAKdiskwrite, rows.c_str()),
        write<FlatWriter>(VAKdiskwrite, rows.c_str(), {VDWoverwrite | VDWnewcompress}),
        write<IndexWriter>(VAKindexwrite, rows.c_str(), {VIWoverwrite}),
    };
    setrlimit(RLIMIT_FSIZE, &unlimited);
    for (const std::string &error : errors)
        EXPECT_THAT(error, HasSubstr("File too large"));
    EXPECT_EQ(readText(), stored(1, "old"));
    EXPECT_EQ(countDataFiles(), 1u);
}

TEST_F(Writers, KilledAtAnyMomentLeaveAWholeFile)
{
    std::string rows = "1,x";
    for (int i = 2; i < 2000; ++i)
        rows += ";" + std::to_string(i) + ",x";
    ASSERT_EQ(write<IndexWriter>(VAKindexwrite, rows.c_str(), {VIWoverwrite}), "");
    const std::string whole = readKey();
    for (unsigned round = 0; round < 6; ++round) {
        pilk.clear();
        const pid_t writer = fork();
        if (writer == 0) {
            connect();
            // Each write has the same rows, so readKey() must give the same whichever of them was
            // the last to be published. Only an error ends the loop, and the exit that follows
            // fails the check of WIFSIGNALED().
            while (write<IndexWriter>(VAKindexwrite, rows.c_str(), {VIWoverwrite}).empty())
                ;
            _exit(1);
        }
        // The kill comes after 100, 137 and so on up to 285 milliseconds, to meet the writer at
        // different steps.
        std::this_thread::sleep_for(std::chrono::milliseconds(100 + 37 * round));
        ASSERT_EQ(kill(writer, SIGKILL), 0);
        int status;
        waitpid(writer, &status, 0);
        EXPECT_TRUE(WIFSIGNALED(status));
        connect();
        EXPECT_EQ(readKey(), whole);
    }
}
