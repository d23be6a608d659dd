#include "similar.h"

static const RowFormat formed("string form; string alpha_2; string name");

struct Forms : CVundArgOf<IHVundNormalizeArg>, Reads // makes a row for each form
{
    Forms() : CVundArgOf(formed), Reads(country) {}
    unsigned getRowCount(const void *row) override
    {
        forms = formsOf(country.read(row).getText(1));
        return forms.size();
    }
    size32_t transform(ARowBuilder &out, const void *row, unsigned number) override // from 1
    {
        return formed.write(out).put(forms[number - 1]).copySame(country.read(row)).finish();
    }
    std::vector<std::string> forms;
};

QUIRN_QUERY
{
    STEPS(JsonRead("/usr/share/iso-codes/json/iso_3166-1.json", "/3166-1", country), Forms, Sort("form"),
          IndexWrite("similar::by_form", byForm));
};
