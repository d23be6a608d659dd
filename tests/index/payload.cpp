#include "platform/runtime/fieldranges.h"
#include "platform/runtime/rowwriter.h"
#include "platform/runtime/transform.h"
#include "platform/runtime/translate.h"
#include "tests/index/support.h"

// Random conditions on what stands behind the key, in files of many layouts, of which the query expects the same or
// another one: a key manager finds what translating every row and testing the result does.

namespace {

class Payload : public testing::Test
{
protected:
    unsigned below(unsigned limit) { return unsigned(random() % limit); }
    template <size_t N> const char *oneOf(const char *const (&texts)[N]) { return texts[below(N)]; }

    std::string makeLayout()
    {
        std::vector<std::string> fields{
            std::string(oneOf({"unsigned1", "unsigned4", "unsigned8", "int3", "int8", "bigunsigned2", "bigint4",
                               "real8", "string5"})) +
                " n;",
            std::string(oneOf({"string3", "string8", "string12", "string"})) + " t;",
            std::string(oneOf({"decimal5_2", "decimal9_1", "decimal20_2", "udecimal8_2", "real4"})) + " d;",
            std::string(oneOf({"data2", "data10", "data"})) + " x;",
            std::string(oneOf({"string6", "string"})) + " s;",
            std::string(oneOf({"bool", "unsigned1"})) + " b;"};
        std::shuffle(fields.begin(), fields.end(), random);
        fields.resize(fields.size() - below(3));
        std::string layout = "bigunsigned2 a; string2 k; payload: ";
        for (const std::string &field : fields)
            layout += field + ' ';
        return layout + oneOf({"", "bigunsigned8 p @fileposition", "unsigned8 p @fileposition"});
    }
    std::string makeText()
    {
        std::string text;
        for (unsigned left = below(below(4) ? 4 : 13); left; left--)
            text += "ab ~"[below(4)];
        return text;
    }
    // As a reader has it: with the position behind it
    std::string makeRow(const RtlRecord &record, unsigned i, bool mayBeNegative)
    {
        MemoryBuffer row;
        RtlBufferRowBuilder builder(row);
        RtlRowWriter writer(builder, record);
        writer.put(i / 4).put(std::string_view("kk"));
        for (unsigned field = 2; field < record.countFields(); field++) {
            const RtlFieldType &type = record.typeOf(field);
            const char name = record.nameOf(field)[0];
            const int least = mayBeNegative && type.isSigned && below(2) ? -5 : 0;
            if (name == 'p')
                writer.put(0);
            else if (type.kind == RtlTypeKind::real && mayBeNegative && !below(3))
                writer.put((const double[]){NAN, -0.0, -INFINITY, 2.5, -2.5}[below(5)]);
            else if (name == 'n' && type.isText())
                writer.put(std::string_view(std::to_string(below(12))));
            else if (name == 'n' || name == 'b')
                writer.put(name == 'b' ? int(below(2)) : least + int(below(12)));
            else if (name == 'd')
                writer.put(double(least) + below(24) / 4.0);
            else
                writer.put(std::string_view(makeText()));
        }
        const size32_t size = writer.finish();
        builder.finish(size);
        std::string made(row.toByteArray(), row.toByteArray() + size);
        if (record.hasTrailingFileposition())
            made.resize(size - 8);
        const uint64_t position = __builtin_bswap64(i * 0x10001ull);
        return made.append(reinterpret_cast<const char *>(&position), 8);
    }
    std::string makeCondition(const RtlRecord &record, unsigned field)
    {
        const RtlFieldType &type = record.typeOf(field);
        const auto value = [&]() -> std::string {
            switch (record.nameOf(field)[0]) {
            case 'a':
                return std::to_string(below(80));
            case 'b':
                return std::to_string(below(2));
            case 'p':
                return std::to_string(below(120) * 0x10001ull);
            case 'd':
                return std::to_string(int(below(8)) - int(2 * type.isSigned)) + oneOf({"", ".25", ".5", ".75"});
            case 'x':
                return std::string("'") + oneOf({"61", "6120", "7e61", "616261626162", "2061626162616261626162"}) + "'";
            case 'n':
                return type.isText() ? std::to_string(below(12)) : std::to_string(int(below(14)) - 3);
            default:
                return "'" + makeText() + "'";
            }
        };
        std::string text = std::string(record.nameOf(field)) + "=";
        for (unsigned i = 0, ranges = below(3) ? 1 : 3; i < ranges; i++) {
            text += i ? "," : "";
            switch (below(6)) {
            case 0:
                text += value() + "..";
                break;
            case 1:
                text += ".." + value();
                break;
            case 2:
                text += "(" + value() + ".." + value() + ")";
                break;
            case 3:
                text += value();
                break;
            default:
                text += value() + ".." + value();
            }
        }
        return text;
    }

    // In any order, as helpers name them
    std::vector<unsigned> chooseFields(const RtlRecord &record)
    {
        std::vector<unsigned> chosen;
        for (unsigned field = 0; field < record.countFields(); field++)
            if (field != 1 && !below(3))
                chosen.push_back(field);
        std::shuffle(chosen.begin(), chosen.end(), random);
        return chosen;
    }
    // False: the field takes none.
    bool addRange(const RtlRecord &record, unsigned field, FieldRanges &ranges)
    {
        const char *name = record.nameOf(field);
        if (record.typeOf(field).isText()) {
            const std::string low = makeText(), high = low + oneOf({"", "~", "~~~"});
            lastRange = std::string(name) + "='" + low + "'..'" + high + "'";
            return ranges.addTexts(record, name, low, high);
        }
        const int low = int(below(10)) - (record.typeOf(field).isSigned ? 4 : 0), high = low + int(below(4));
        lastRange = std::string(name) + "=" + std::to_string(low) + ".." + std::to_string(high);
        return ranges.addIntegers(record, name, low, high);
    }

    std::mt19937 random{5};
    std::string lastRange; // as a condition
    TestDirectory directory;
};

TEST_F(Payload, IsTestedAsInTranslatedRows)
{
    unsigned numFound = 0;
    for (unsigned file = 0; file < 60; file++) {
        TestRows data(makeLayout().c_str());
        for (unsigned i = 0; i < 120; i++)
            data.rows.push_back(makeRow(data.record, i, file % 3 == 0)); // other layouts may not hold such
        const std::string path = directory / std::to_string(file);
        data.build(path, {.compression = file % 4 ? nullptr : "none"});
        useMemoryMappedIndexes = file % 3;
        Owned<IKeyIndex> key(openKey(path));

        Owned<IOutputMetaData> expected(createRecordMeta(file % 3 ? makeLayout().c_str() : data.record.queryLayout()));
        const RtlRecord &record = *expected->queryTypeInfo();
        SCOPED_TRACE(std::string(data.record.queryLayout()) + " read as " + record.queryLayout());
        Owned<IDynamicTransform> translator(createRecordTranslator(data.record, record));
        std::vector<std::string> translated;
        for (const std::string &row : data.rows) {
            MemoryBuffer out;
            FetchVirtualFieldCallback position(TestRows::positionOf(row));
            if (translator->isNeeded()) {
                translator->translate(out, position, reinterpret_cast<const byte *>(row.data()));
                translated.emplace_back(out.toByteArray(), out.toByteArray() + out.length());
            } else {
                translated.push_back(row.substr(0, row.size() - (record.hasTrailingFileposition() ? 0 : 8)));
            }
        }
        Owned<IKeyManager> managers[] = {
            Owned<IKeyManager>(createLocalKeyManager(record, key.get(), nullptr, true, true)),
            Owned<IKeyManager>(createSingleKeyMerger(record, key.get(), 0, nullptr, true, true))};
        for (Owned<IKeyManager> &manager : managers)
            manager->useTranslator(translator.get());

        std::vector<unsigned> asked;
        for (unsigned round = 0; round < 12; round++) {
            if (round % 6 < 2)
                asked = chooseFields(record);
            RowFilter filters;
            FieldRanges ranges;
            for (const unsigned field : asked)
                if (round < 6)
                    filters.addFilter(createFieldFilter(record, makeCondition(record, field).c_str()));
                else if (addRange(record, field, ranges))
                    filters.addFilter(createFieldFilter(record, lastRange.c_str()));
            StringBuffer conditions;
            for (unsigned i = 0; i < filters.numFilters(); i++)
                filters.queryFilter(i)->describe(conditions.append("; "));
            SCOPED_TRACE(conditions.text());
            IKeyManager &manager = *managers[round % 2];
            manager.clearFilter();
            if (ranges.count())
                static_cast<IIndexReadContext &>(manager).append(record, ranges);
            else
                for (unsigned field = 0; field < record.countFields(); field++)
                    if (const IFieldFilter *filter = filters.findFilter(field))
                        manager.append(FFnone, linked(filter));
            manager.sealFilter();
            manager.rewind(false);
            unsigned count = 0;
            RtlDynRow view(record);
            for (size_t i = 0; i < translated.size(); i++) {
                view.setRow(translated[i].data());
                if (!filters.matches(view))
                    continue;
                count++;
                ASSERT_TRUE(manager.nextMatch());
                ASSERT_EQ(asRow(manager).substr(0, translated[i].size()), translated[i]);
                ASSERT_EQ(manager.queryFilePosition(), TestRows::positionOf(data.rows[i]));
            }
            ASSERT_FALSE(manager.nextMatch());
            ASSERT_EQ(manager.countMatches(), count);
            numFound += count;
        }
    }
    useMemoryMappedIndexes = false;
    EXPECT_GT(numFound, 5000u); // else the conditions are none that rows fulfil
}

} // namespace
