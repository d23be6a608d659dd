// Reads the countries and regions of the package iso-codes, and writes an index of each and one of the regions' words.
#include "places.h"

static const RowFormat given("string code; string name; string type");

struct WithCountry : CVundArgOf<IHVundProjectArg>
{
    WithCountry() : CVundArgOf(region) {}
    size32_t transform(ARowBuilder &out, const void *row) override
    {
        const RtlDynRow from = given.read(row);
        const std::string_view code = from.getText(0); // "LU-CA"
        return region.write(out).put(code).put(code.substr(0, 2)).put(from.getText(1)).put(from.getText(2)).finish();
    }
};

struct Words : CVundArgOf<IHVundNormalizeArg>
{
    Words() : CVundArgOf(word) {}
    unsigned getRowCount(const void *row) override
    {
        words = wordsOf(region.read(row).getText(name));
        return words.size();
    }
    size32_t transform(ARowBuilder &out, const void *row, unsigned counter) override
    {
        const size_t score = 100 / words.size(); // a word says more about a short name
        return word.write(out).put(words[counter - 1]).put(region.read(row).getText(0)).put(score).finish();
    }
    const unsigned name = region.field("name");
    std::vector<std::string> words;
};

QUIRN_QUERY
{
    STEPS(JsonRead("/usr/share/iso-codes/json/iso_3166-1.json", "/3166-1", country), Sort("alpha_2"),
          IndexWrite("places::countries", countryByCode));

    const auto regions =
        STEPS(JsonRead("/usr/share/iso-codes/json/iso_3166-2.json", "/3166-2", given), WithCountry, Split);
    regions >> STEPS(Sort("code"), IndexWrite("places::regions", regionByCode));
    regions >> STEPS(Words, Sort("word, code"), IndexWrite("places::words", word));
};
