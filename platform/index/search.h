#pragma once

namespace keyfile {

// Returns the first of the sorted rows from `low` up to `high`, which is not included, for which `isBelow` is false;
// `high` if it is true for all. Looks at growing distances from `guess`, which is one of the rows, and then halves what
// is left.
template <class IsBelow> unsigned findFirst(unsigned low, unsigned high, unsigned guess, const IsBelow &isBelow)
{
    if (isBelow(guess)) {
        low = guess + 1;
        for (unsigned step = 0; low + step < high; step = 4 * step + 3) {
            if (!isBelow(low + step)) {
                high = low + step;
                break;
            }
            low += step + 1;
        }
    } else {
        high = guess;
        for (unsigned step = 0; high > low + step; step = 4 * step + 3) {
            if (isBelow(high - step - 1)) {
                low = high - step;
                break;
            }
            high -= step + 1;
        }
    }
    while (low < high) {
        const unsigned middle = (low + high) / 2;
        const bool below = isBelow(middle);
        low = below ? middle + 1 : low;
        high = below ? high : middle;
    }
    return low;
}

} // namespace keyfile
