#pragma once

#include "platform/io/file.h"
#include "platform/threads/lock.h"

#include <vector>

/// The parts of a data file that one channel reads. Entry 0 is empty: parts are numbered from 1, those of a superfile
/// through all its sub files. Entries of other channels, and of parts that are missing, are empty, too. Any thread.
class IFileIOArray : public IInterface
{
public:
    /// New reference, or null; `base`: where the part begins within its file. 1410 past the end.
    [[nodiscard]] virtual IFileIO *getFilePart(unsigned partNo, offset_t &base) const = 0;
    virtual unsigned length() const = 0; ///< entries
    virtual unsigned numValid() const = 0;
    virtual bool isValid(unsigned partNo) const = 0;
    virtual offset_t size() const = 0; ///< of all parts; opens them
    virtual offset_t partSize(unsigned partNo) const = 0;
    /// Appends 32 digits: equal for arrays of the same parts.
    virtual StringBuffer &getId(StringBuffer &out) const = 0;
    virtual const char *queryLogicalFilename(unsigned partNo) const = 0; ///< of its sub file. 1410 past the end
    virtual int queryActualFormatCrc() const = 0;                        ///< 0: unknown
    virtual bool allFormatsMatch() const = 0;
    virtual unsigned getSubFile(unsigned partNo) const = 0;
};

class CFileIOArray final : public CInterfaceOf<IFileIOArray>
{
public:
    CFileIOArray() { addFile(nullptr, 0, 0, nullptr, 0); }

    /// Only before it is shared. Takes the file over; null: an empty entry. Format checksum 0: unknown.
    void addFile(IFileIO *taken, offset_t base, unsigned subFile, const char *logicalName, int formatCrc);

    IFileIO *getFilePart(unsigned partNo, offset_t &base) const override;
    unsigned length() const override { return unsigned(parts.size()); }
    unsigned numValid() const override { return valid; }
    bool isValid(unsigned partNo) const override { return partNo < parts.size() && parts[partNo].file; }
    offset_t size() const override;
    offset_t partSize(unsigned partNo) const override;
    StringBuffer &getId(StringBuffer &out) const override;
    const char *queryLogicalFilename(unsigned partNo) const override;
    int queryActualFormatCrc() const override { return actualCrc; }
    bool allFormatsMatch() const override { return !multipleFormatsSeen; }
    unsigned getSubFile(unsigned partNo) const override;

private:
    struct Part
    {
        Owned<IFileIO> file; // null: empty
        offset_t base;
        unsigned subFile;
        StringAttr logicalName;
        mutable offset_t size = unknownFileSize; // until asked
    };

    const Part &findPart(unsigned partNo, const char *operation) const;

    std::vector<Part> parts;
    unsigned valid = 0;
    int actualCrc = 0;
    bool multipleFormatsSeen = false;
    mutable CriticalSection crit;
    mutable offset_t totalSize GUARDED_BY(crit) = unknownFileSize;
};
