#pragma once

#include "platform/io/file.h"
#include "platform/threads/lock.h"

#include <vector>

/// The parts of a data file that one channel reads. Parts are numbered from 1, so entry 0 is empty. In a superfile, the
/// numbers continue through all its subfiles. Entries are also empty for parts that are missing or belong to other
/// channels. Any thread may use it.
class IFileIOArray : public IInterface
{
public:
    /// Returns a new reference or null. `base` is where the part begins in its file. Throws error 1410 if the number is
    /// too large.
    [[nodiscard]] virtual IFileIO *getFilePart(unsigned partNo, offset_t &base) const = 0;
    virtual unsigned length() const = 0; ///< number of entries
    virtual unsigned numValid() const = 0;
    virtual bool isValid(unsigned partNo) const = 0;
    virtual offset_t size() const = 0; ///< total size of all parts; opens them
    virtual offset_t partSize(unsigned partNo) const = 0;
    /// Appends 32 digits. They are equal for arrays of the same parts.
    virtual StringBuffer &getId(StringBuffer &out) const = 0;
    /// Returns the name of the subfile. Throws error 1410 if the number is too large.
    virtual const char *queryLogicalFilename(unsigned partNo) const = 0;
    virtual int queryActualFormatCrc() const = 0; ///< 0 if unknown
    virtual bool allFormatsMatch() const = 0;
    virtual unsigned getSubFile(unsigned partNo) const = 0;
};

class CFileIOArray final : public CInterfaceOf<IFileIOArray>
{
public:
    CFileIOArray() { addFile(nullptr, 0, 0, nullptr, 0); }

    /// Call it only before the array is shared. Takes ownership of the file; null adds an empty entry. If formatCrc is
    /// 0, the checksum of the format is unknown.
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
        Owned<IFileIO> file; // null for an empty entry
        offset_t base;
        unsigned subFile;
        StringAttr logicalName;
        mutable offset_t size = unknownFileSize; // unknown until it is asked for
    };

    const Part &findPart(unsigned partNo, const char *operation) const;

    std::vector<Part> parts;
    unsigned valid = 0;
    int actualCrc = 0;
    bool multipleFormatsSeen = false;
    mutable CriticalSection crit;
    mutable offset_t totalSize GUARDED_BY(crit) = unknownFileSize;
};
