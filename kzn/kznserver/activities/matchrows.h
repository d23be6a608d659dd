#pragma once

#include "kzn/kznplan/keyedjoin.h"
#include "platform/rowmem/row.h"
#include "platform/runtime/rowbuilder.h"

#include <vector>

/// Matches of a keyed join that are released together, each after its header. They are stored one after another, which
/// takes far less time than allocating a row for each: the first ones in this object, and then in a few blocks of row
/// memory.
class MatchRows final : private ARowBuilder // builds the fields of the next match
{
public:
    /// Borrows all. `meta` describes a match with its header. The allocator is any of the activity: it makes the rows
    /// that matches own.
    MatchRows(quirnmem::IRowManager &manager, IOutputMetaData &meta, IEngineRowAllocator &allocator)
        : manager(manager), meta(meta), allocator(allocator)
    {
        beginIn(own, sizeof(own));
    }
    ~MatchRows() { clear(); }
    MatchRows(const MatchRows &) = delete;
    MatchRows &operator=(const MatchRows &) = delete;

    /// `build` writes the fields and returns their size.
    template <class Build> void append(const KeyedJoinHeader &header, Build build)
    {
        if (rows.size() == rows.capacity()) // do it before the row owns other rows
            rows.reserve(std::max<size_t>(2 * rows.size(), 16));
        const size32_t size = build(static_cast<ARowBuilder &>(*this));
        finish(header, size);
    }
    void append(const KeyedJoinHeader &header, const byte *fields, size32_t size)
    {
        if (rows.size() == rows.capacity() || !self || size > known)
            return append(header, [&](ARowBuilder &out) {
                memcpy(out.need(size, "match"), fields, size);
                return size;
            });
        memcpy(self, fields, size);
        finish(header, size);
    }
    size_t length() const { return rows.size(); }
    const void *const *begin() const { return rows.data(); } // valid until a match is appended
    void clear();                                            // keeps some memory for later matches

private:
    byte *createSelf() override { return ensureCapacity(0, nullptr); }
    byte *ensureCapacity(size32_t required, const char *fieldName) override;
    IEngineRowAllocator *queryAllocator() const override { return &allocator; }
    void finish(const KeyedJoinHeader &header, size32_t size)
    {
        byte *match = row() - sizeof(header);
        REQUIRE(size <= known);
        memcpy(match, &header, sizeof(header));
        rows.push_back(match);
        beginIn(self + size, known - size);
    }
    /// If there is no room for a header, the next match has to begin in a new block.
    void beginIn(byte *place, size32_t room)
    {
        self = room < sizeof(KeyedJoinHeader) ? nullptr : place + sizeof(KeyedJoinHeader);
        known = room < sizeof(KeyedJoinHeader) ? 0 : room - size32_t(sizeof(KeyedJoinHeader));
    }

    quirnmem::IRowManager &manager;
    IOutputMetaData &meta;
    IEngineRowAllocator &allocator;
    std::vector<const void *> rows;
    std::vector<quirnmem::OwnedRow> blocks; // the last one is being filled; if there is none, `own` is
    byte own[1000];
};
