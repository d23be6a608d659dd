#pragma once

// What the short forms tell the engine beyond the interface of their helpers. A build that does not know a hint does
// without it, so new ones do not change the interface (libraryInterface).

struct IOutputMetaData;

/// For a keyed join, a flag beside KJcopiesinput: indexMatches accepts every row, so it need not be called.
constexpr unsigned KJacceptsall = 4;

/// Row formats have this interface. After beStrict, these are errors: digits after the point for which there is no
/// room, fields that copySame cannot find, and rows that a helper writes in another format than it has named.
struct IStrictFormat
{
    virtual void beStrict() = 0;

protected:
    ~IStrictFormat() = default;
};

/// A helper with this interface knows the formats of the rows that it gets. If the query gives it others, it is
/// refused.
struct IKnowsInputs
{
    virtual IOutputMetaData *queryInputMeta(unsigned input) = 0; // null: rows of any format

protected:
    ~IKnowsInputs() = default;
};

/// For csvread, a flag beside those of disk reads: column i becomes field i, and no code of the query changes this.
constexpr unsigned VDRcolumnsinorder = 0x40000000;
