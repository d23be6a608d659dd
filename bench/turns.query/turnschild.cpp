// A child query for each row.
#include "../../docs/queries/divisors.cpp"
