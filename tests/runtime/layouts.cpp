/*
 * Turns layout texts into record metadata and checks what can be asked of it. createRecordMeta()
 * is the way in for each test: it parses a text or throws. The later tests question its result
 * about sizes, flags, the disk form and the keyed part, measure raw bytes against it, or send it
 * through a buffer. The metadata is held in Owned, so a test that fails early still releases it.
 */
#include "support.h"

TEST(Layout, TextIsReadAndMadeCanonical)
{
    const char *cases[][2] = {
        {"unsigned4 id;string  name ;", "unsigned4 id; string name"},
        {"bigunsigned4 id; payload : string name; bigunsigned8 fpos@fileposition",
         "bigunsigned4 id; payload: string name; bigunsigned8 fpos @fileposition"},
        {"set< string3 >tags;dataset{ real8 x;\n real8 y; } points",
         "set<string3> tags; dataset{real8 x; real8 y} points"},
        {"udecimal5_0 a.b; decimal32_32 _c-1", "udecimal5_0 a.b; decimal32_32 _c-1"},
        {"unsigned4 größe;string 年", "unsigned4 größe; string 年"},
    };
    // The canonical text has to describe the same record as the loose one, so both must give one
    // checksum. Zero is ruled out as well, as two zeros would agree without telling anything.
    for (auto &[text, canonical] : cases) {
        Owned<IOutputMetaData> meta(createRecordMeta(text));
        EXPECT_STREQ(meta->queryTypeInfo()->queryLayout(), canonical);
        Owned<IOutputMetaData> again(createRecordMeta(canonical));
        EXPECT_EQ(rtlFormatCrc(meta.get()), rtlFormatCrc(again.get()));
        EXPECT_NE(rtlFormatCrc(meta.get()), 0u);
    }
}

TEST(Layout, BadTextsAreRefused)
{
    std::string deep, wide, heavy;
    for (int i = 0; i < 40; i++)
        deep += "dataset{";
    // The 40 braces are all closed again, so the depth is what gets this text refused, not its
    // grammar.
    deep += "bool b" + std::string(40, '}');
    for (int i = 0; i < 5000; i++)
        wide += "bool f" + std::to_string(i) + ";";
    // Five times 16000000 bytes make 80000000 for the row, although each field alone stays below
    // the 16777216 that another case names.
    for (int i = 0; i < 5; i++)
        heavy += "inline{string16000000 s} f" + std::to_string(i) + ";";
    const std::string cases[] = {"",
                                 ";",
                                 "int9 a",
                                 "int a",
                                 "unsigned0 a",
                                 "real5 a",
                                 "integer4 a",
                                 "int4",
                                 "int4 1a",
                                 "int4 a; int4 A",
                                 "int4 a int4 b",
                                 "int4 a%s",
                                 "string99999999999 a",
                                 "string16777216 a; bool b",
                                 "decimal33_2 a",
                                 "decimal5_6 a",
                                 "decimal5 a",
                                 "set<set<int4>> a",
                                 "set<dataset{int4 x}> a",
                                 "dataset{int4 x a",
                                 "dataset{} a",
                                 "inline{dataset{int4 x} y} a",
                                 "int4 a @fileposition",
                                 "int4 a @filename",
                                 "int4 a; payload: payload: int4 b",
                                 "int4 a..b",
                                 deep,
                                 wide,
                                 heavy,
                                 std::string(2 << 20, ' ')};
    // Some of these texts run to megabytes (the blanks alone are 2097152 bytes), hence the message
    // shows just the first 60 characters.
    for (const std::string &text : cases)
        EXPECT_TRUE(errorOf([&] {
                        Owned<IOutputMetaData> m(createRecordMeta(text.c_str()));
                    }).starts_with("3103: Record layout"))
            << text.substr(0, 60);
}

TEST(Layout, SizesAndFlags)
{
    Owned<IOutputMetaData> fixed(createRecordMeta("bool a; int3 b; decimal4_2 c; string5 d", true));
    // 1 + 3 + 3 + 5 bytes: four digits and a sign are five half bytes, which decimal4_2 rounds up
    // to 3.
    EXPECT_EQ(fixed->getFixedSize(), 12u);
    EXPECT_EQ(fixed->getMetaFlags(), unsigned(MDFhasxml | MDFgrouped));
    // Without child rows the memory form can be stored as it is, so the very same object is
    // expected, not an equal one.
    EXPECT_EQ(fixed->querySerializedDiskMeta(), fixed.get());

    Owned<IOutputMetaData> owning(createRecordMeta("string s; dataset{int4 x; dataset{int4 y} inner} rows; bool b"));
    EXPECT_EQ(owning->getFixedSize(), 0u);
    // The smallest row has an empty string (4 bytes of length), an empty child set (12 bytes for
    // count and pointer) and the bool. A fixed size of 0 stands for "varies".
    EXPECT_EQ(owning->getMinRecordSize(), 4u + 12 + 1);
    EXPECT_GE(owning->getRecordSize(nullptr), owning->getMinRecordSize());
    EXPECT_EQ(owning->getMetaFlags(), unsigned(MDFhasxml | MDFneeddestruct | MDFneedserializedisk));
    EXPECT_STREQ(rtlLayoutText(rtlDiskForm(owning.get())),
                 "string s; inline{int4 x; inline{int4 y} inner} rows; bool b");

    Owned<IOutputMetaData> key(
        createRecordMeta("bigint4 a; string5 b; payload: string c; bigunsigned8 fpos @fileposition"));
    // The fields before "payload:" count: 4 + 5 bytes. A layout without that mark yields NotFound,
    // not its full size.
    EXPECT_EQ(rtlKeyedSize(key.get()), 9u);
    EXPECT_EQ(key->queryTypeInfo()->countKeyedFields(), 2u);
    EXPECT_TRUE(key->queryTypeInfo()->hasTrailingFileposition());
    EXPECT_EQ(rtlKeyedSize(fixed.get()), NotFound);
}

TEST(Layout, MeasureNeverTrustsLengths)
{
    Owned<IOutputMetaData> meta(createRecordMeta("int2 a; string b; set<int4> c; int2 d"));
    const RtlRecord &record = *meta->queryTypeInfo();
    // The size is given because the text has zero bytes in it: 2 for the number, 4 + 3 for the
    // string, 1 + 4 + 4 for the set, 2 for the last number.
    std::string row("\1\0\3\0\0\0abc\0\4\0\0\0\7\0\0\0\2\0", 20);
    EXPECT_EQ(record.measure(row.data(), row.size()), row.size());
    EXPECT_EQ(record.getRecordSize(row.data()), row.size());
    for (size32_t length = 0; length < row.size(); length++) {
        std::string shorter = row.substr(0, length); // so that the address sanitizer sees a read behind it
        EXPECT_EQ(record.measure(shorter.data(), length), NotFound);
    }
    // The string now claims 0xFFFFFFFF bytes. Added to offset 6 in 32 bits that would wrap round
    // to 5 and seem to fit.
    memset(row.data() + 2, 0xFF, 4);
    EXPECT_EQ(record.measure(row.data(), row.size()), NotFound);
}

TEST(Layout, TypeInfoTravels)
{
    Owned<IOutputMetaData> meta(createRecordMeta("int4 a; string b"));
    MemoryBuffer buffer;
    EXPECT_TRUE(dumpTypeInfo(buffer, meta->queryTypeInfo()));
    // A null type must write nothing: a byte left by it would show up in remaining() at the end.
    EXPECT_FALSE(dumpTypeInfo(buffer, nullptr));
    Owned<IOutputMetaData> read(createTypeInfoOutputMetaData(buffer, true));
    EXPECT_STREQ(rtlLayoutText(read.get()), rtlLayoutText(meta.get()));
    EXPECT_TRUE(read->isGrouped());
    EXPECT_EQ(buffer.remaining(), 0u);
}
