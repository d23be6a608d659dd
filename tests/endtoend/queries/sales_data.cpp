// Reads the sales of a shop from XML, and writes an index of them and a CSV file with a line for each day.
#include "sales.h"

static const RowFormat perDay("string day; decimal9_2 price; unsigned4 sales");

QUIRN_HELPER(2, XmlRead("sales.xml", "/shop/sales/sale", sale))
QUIRN_HELPER(3, Split(sale, 2))
QUIRN_HELPER(4, Sort(sale, "day"))
QUIRN_HELPER(5, IndexWrite("shop::by_day", byDay, sale))
QUIRN_HELPER(6, TotalsBy(sale, "day", perDay, "sales = rows"))
QUIRN_HELPER(7, Sort(perDay, "day"))
QUIRN_HELPER(8, CsvWrite("sales.csv", ",", "day,price,sales", perDay))
QUIRN_PROCESS("graph1")
