#pragma once

#include <algorithm>
#include <cstdint>
#include <map>
#include <string>
#include <vector>

/// What workflow items have put behind results, so that it can be taken away again from an item that has failed and
/// runs once more. Whoever has it locks it.
class ResultExtensions
{
public:
    /// Stands in front of the last `behind` units of a result: bytes or rows, as that is kept.
    struct Piece
    {
        std::string name;
        unsigned sequence;
        uint64_t length, rows, behind;
    };

    void add(unsigned item, const char *name, unsigned sequence, uint64_t length, uint64_t rows)
    {
        byResult[{sequence, name}].push_back({item, length, rows});
    }
    /// The result was written anew.
    void forgetResult(const char *name, unsigned sequence) { byResult.erase({sequence, name}); }

    /// What the item has added, to be taken away in this order.
    std::vector<Piece> takeItem(unsigned item)
    {
        std::vector<Piece> taken;
        for (auto &[result, added] : byResult) {
            uint64_t behind = 0;
            for (auto last = added.rbegin(); last != added.rend(); ++last)
                if (last->item == item)
                    taken.push_back({result.second, result.first, last->length, last->rows, behind});
                else
                    behind += last->length;
            std::erase_if(added, [&](const Added &each) { return each.item == item; });
        }
        return taken;
    }

private:
    struct Added
    {
        unsigned item;
        uint64_t length, rows;
    };
    std::map<std::pair<unsigned, std::string>, std::vector<Added>> byResult; // in the order of their places
};
