/*
 * Describes the files that a resolved file consists of, and passes these descriptions between
 * nodes in a buffer. writeSubFiles picks the parts that the receiving channel needs, and
 * readSubFiles rebuilds the list on the other side. The two must handle the same fields in the
 * same order, as the buffer has no field names. A layout equal to the previous one is sent as a
 * single byte; this works because shareLayout makes neighbours point to the same object.
 */
#include "kzn/kznfile/subfile.h"

#include "kzn/kzn/errors.h"
#include "platform/core/buffer.h"
#include "platform/observe/log.h"
#include "platform/runtime/storedlayout.h"
#include "platform/udp/topology.h"

// Parts are dealt out in turn. With 3 channels, parts 0, 3 and 6 belong to channel 1, and part 4
// to channel 2.
bool isPartOfChannel(unsigned part, unsigned channel) { return !channel || part % numChannels + 1 == channel; }

SubFile describeSubFile(const char *name, IFileDescriptor *descriptor, IFileDescriptor *remote)
{
    SubFile sub{name, Linked(descriptor), Linked(remote), 0, {}};
    const IPropertyTree &properties = descriptor->queryProperties();
    sub.formatCrc = int(properties.readInt64("@formatCrc"));
    sub.layout.take(readRtlFormat(properties, properties.readBool("@grouped")));
    return sub;
}

SubFile shareLayout(SubFile sub, const std::vector<SubFile> &others)
{
    const SubFile *last = others.empty() ? nullptr : &others.back();
    // A checksum of 0 means unknown, so two zeros do not count as equal.
    const bool isEqual = last && last->layout && sub.formatCrc && sub.formatCrc == last->formatCrc;
    const bool isGrouped = sub.descriptor && sub.descriptor->queryProperties().readBool("@grouped");
    // Grouping is compared separately, so a layout is not shared between a grouped and an
    // ungrouped file. Sharing the object, not just an equal layout, is what lets writeSubFiles
    // recognise it by its address.
    if (isEqual && last->layout->isGrouped() == isGrouped)
        sub.layout = last->layout;
    return sub;
}

namespace {

// The values are written to the buffer as bytes, so changing them breaks the exchange with nodes
// that use the old ones.
enum class LayoutKind : byte
{
    none = 0,
    ungrouped = 1,
    grouped = 2,
    asBefore = 3 // the same as for the previous subfile
};

UnsignedArray chooseParts(IFileDescriptor &file, unsigned channel, bool isLocal, bool isIndex)
{
    UnsignedArray chosen;
    unsigned numParts = file.countParts();
    // For 5 parts, 2 channels and channel 1, this leaves parts 0 to 3, of which 0 and 2 are
    // chosen. An index with a single part has no separate top-level key, so nothing is taken off.
    if (numParts > 1 && isIndex && isLocal)
        --numParts;
    for (unsigned part = 0; part < numParts; ++part)
        if (file.queryPartAt(part) && (!isLocal || isPartOfChannel(part, channel)))
            chosen.append(part);
    return chosen;
}

// Writes a list even if no part was chosen, so that the reader finds the same structure. The
// result tells whether there was any part.
bool writeParts(MemoryBuffer &out, IFileDescriptor &file, unsigned channel, bool isLocal, bool isIndex)
{
    const UnsignedArray chosen = chooseParts(file, channel, isLocal, isIndex);
    file.writeParts(out, chosen);
    return chosen.length() != 0;
}

Linked<IFileDescriptor> readParts(MemoryBuffer &in, const char *kind, unsigned subFile, const char *fileName)
{
    IArrayOf<IPartDescriptor> parts;
    deserializePartFileDescriptors(in, parts);
    // The file is reached through its first part, so an empty list gives null.
    if (parts.length())
        return Linked(&parts.item(0)->queryFile());
    if (doTrace(traceQuirnFiles, traceDetailed))
        DBGLOG("No information for %s subFile %d of file %s", kind, int(subFile), fileName);
    return {};
}

} // namespace

void writeSubFiles(MemoryBuffer &out, const std::vector<SubFile> &subFiles, unsigned channel, bool isLocal,
                   bool isIndex)
{
    out.append(unsigned(subFiles.size()));
    const IOutputMetaData *lastWritten = nullptr;
    for (const SubFile &sub : subFiles) {
        out.append(sub.name.get());
        Linked<IFileDescriptor> local = sub.descriptor;
        if (!local)
            local.take(createFileDescriptor()); // without parts
        bool anyParts = writeParts(out, *local, channel, isLocal, isIndex);
        out.append(bool(sub.remote));
        if (sub.remote)
            anyParts |= writeParts(out, *sub.remote, channel, isLocal, isIndex);
        out.append(sub.formatCrc);

        // A node without any parts of this subfile, local or remote, has no rows to interpret, so
        // the layout is left out.
        IOutputMetaData *layout = anyParts ? sub.layout.get() : nullptr;
        const LayoutKind kind = !layout                 ? LayoutKind::none
                                : layout == lastWritten ? LayoutKind::asBefore
                                : layout->isGrouped()   ? LayoutKind::grouped
                                                        : LayoutKind::ungrouped;
        out.append(byte(kind));
        if (kind == LayoutKind::grouped || kind == LayoutKind::ungrouped)
            REQUIRE(dumpTypeInfo(out, layout->queryTypeInfo()));
        // Also set when it is null, because `asBefore` refers to the subfile directly before. If A
        // and C share a layout and B between them has none, C's layout is written in full again.
        lastWritten = layout;
    }
}

static Linked<IOutputMetaData> readLayout(MemoryBuffer &in, const std::vector<SubFile> &before)
{
    byte kind;
    in.read(kind);
    Linked<IOutputMetaData> layout;
    switch (LayoutKind(kind)) {
    case LayoutKind::none:
        return layout;
    case LayoutKind::ungrouped:
    case LayoutKind::grouped:
        layout.take(createTypeInfoOutputMetaData(in, LayoutKind(kind) == LayoutKind::grouped));
        return layout;
    case LayoutKind::asBefore:
        // The first subfile has none before it, so the kind `asBefore` would be an error there.
        REQUIRE_AS(!before.empty(), "fileNo > 0");
        return before.back().layout;
    }
    // Reached only if the byte is none of the known kinds.
    throwInternalError();
}

std::vector<SubFile> readSubFiles(MemoryBuffer &in, const char *fileName)
{
    unsigned count;
    in.read(count);
    std::vector<SubFile> subFiles;
    for (unsigned i = 0; i < count; ++i) {
        SubFile sub;
        const char *name;
        in.read(name);
        sub.name = name;
        sub.descriptor = readParts(in, "", i, fileName);
        bool isRemote;
        in.read(isRemote);
        if (isRemote)
            sub.remote = readParts(in, "remote", i, fileName);
        in.read(sub.formatCrc);
        // Has to come before the push_back, so that the last element of `subFiles` is still the
        // previous subfile.
        sub.layout = readLayout(in, subFiles);
        subFiles.push_back(std::move(sub));
    }
    return subFiles;
}
