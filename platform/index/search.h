#pragma once

namespace keyfile {

// The first of sorted rows, from `low` to before `high`, that is not below something; `high` when all are. Goes away
// from a guess, which is one of them, in growing steps, then by halves.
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
