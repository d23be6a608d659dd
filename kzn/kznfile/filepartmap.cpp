#include "kzn/kznfile/filepartmap.h"
#include "kzn/kzn/errors.h"

#include "platform/core/error.h"
#include "platform/runtime/transform.h"
#include "platform/store/filedesc.h"

#include <algorithm>
#include <vector>

namespace {

constexpr offset_t notRecorded = ~offset_t(0);

offset_t readSize(const IPropertyTree &properties, const char *name)
{
    return offset_t(properties.readInt64(name, int64_t(notRecorded)));
}

class CFilePartMap final : public CInterfaceOf<IFilePartMap>
{
public:
    CFilePartMap(const char *fileName, IFileDescriptor &file)
        : fileName(fileName), totalSize(readSize(file.queryProperties(), "@size")),
          recordCount(readSize(file.queryProperties(), "@recordCount"))
    {
        const unsigned numParts = file.countParts();
        REQUIRE(numParts);
        offset_t top = 0;
        for (unsigned i = 0; i < numParts; ++i) {
            const offset_t size = readSize(file.queryPartAt(i)->queryProperties(), "@size");
            if (size == notRecorded && i + 1 < numParts)
                throwErrorf(errorDataValue, "CFilePartMap: file sizes not known for file %s", fileName);
            top = size == notRecorded ? notRecorded : top + size;
            tops.push_back(top);
        }
        if (totalSize == notRecorded)
            totalSize = top;
        else if (totalSize != top)
            throwErrorf(errorDataValue,
                        "CFilePartMap: file part sizes do not add up to expected total size (%lld vs %lld",
                        (long long)top, (long long)totalSize);
    }

    unsigned mapOffset(offset_t pos) const override
    {
        auto found = std::upper_bound(tops.begin(), tops.end(), pos);
        if (found == tops.end())
            throwErrorf(errorDataValue,
                        "CFilePartMap: file position %lld in file %s out of range (max offset permitted is %lld)",
                        (long long)pos, fileName.get(), (long long)totalSize);
        return unsigned(found - tops.begin()) + 1;
    }
    unsigned getNumParts() const override { return unsigned(tops.size()); }
    offset_t getBase(unsigned part) const override
    {
        if (!part || part > tops.size())
            throwErrorf(errorFile, "Internal error - requesting base for non-existent file part %d (valid are 1-%d)",
                        int(part), int(tops.size()));
        return part == 1 ? 0 : tops[part - 2];
    }
    offset_t getFileSize() const override { return tops.back(); }
    offset_t getTotalSize() const override { return totalSize; }
    uint64_t getRecordCount() const override { return recordCount; }

private:
    const StringAttr fileName;
    std::vector<offset_t> tops; // where each part ends, and the next one begins
    offset_t totalSize;
    uint64_t recordCount;
};

} // namespace

unsigned findPart(const IFilePartMap &map, uint64_t position)
{
    if (!(position & LocalPositionFlag))
        return map.mapOffset(position);
    constexpr unsigned bitsOfOffset = 48;
    return unsigned((position & ~LocalPositionFlag) >> bitsOfOffset) + 1;
}

IFilePartMap *createFilePartMap(const char *fileName, IFileDescriptor &descriptor)
{
    return new CFilePartMap(fileName ? fileName : "", descriptor);
}
