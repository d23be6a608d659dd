// A library that gives back what it gets.
#include "thinker.cpp"

static const RowFormat number("unsigned4 n");

struct Asked : CVundArgOf<IHVundLocalResultReadArg>
{
    Asked() : CVundArgOf(number) {}
    unsigned querySequence() override { return 0; }
};

struct Told : CVundArgOf<IHVundLocalResultWriteArg>
{
    Told() : CVundArgOf(number) {}
    unsigned querySequence() override { return 1; }
};

QUIRN_HELPER(2, Asked)
QUIRN_HELPER(3, Told)
