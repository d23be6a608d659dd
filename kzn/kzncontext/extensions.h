#pragma once

#include <cstdint>
#include <map>
#include <string>
#include <vector>

/// What workflow items have appended to results. If an item fails and runs again, its part can be removed. The owner of
/// the object has to lock it.
class ResultExtensions
{
public:
    /// A part of a result, followed by `behind` more units of it. The units are bytes or rows, depending on how the
    /// result is kept.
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
    /// Call this when the result was written again as a whole.
    void forgetResult(const char *name, unsigned sequence) { byResult.erase({sequence, name}); }

    /// Returns what the item has added. The pieces have to be removed in this order.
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
