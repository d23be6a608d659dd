#include "platform/loader/elffile.h"
#include "platform/loader/dllserver.h"

#include <cerrno>
#include <elf.h>
#include <fcntl.h>
#include <link.h>
#include <sys/stat.h>
#include <unistd.h>
#include <vector>

namespace {
#if defined(__x86_64__)
constexpr unsigned thisMachine = EM_X86_64;
#elif defined(__aarch64__)
constexpr unsigned thisMachine = EM_AARCH64;
#else
#error "Name the ELF machine here"
#endif

[[noreturn]] void throwCannotOpen(const char *path)
{
    int code = errno;
    throwErrorf(MSGAUD_operator, code, "Cannot open query library %s: %s", path, strerror(code));
}

class Reader
{
public:
    explicit Reader(const char *path) : path(path), file(open(path, O_RDONLY | O_CLOEXEC))
    {
        struct stat found;
        if (file < 0)
            throwCannotOpen(path);
        if (fstat(file, &found) != 0 || S_ISDIR(found.st_mode)) {
            if (S_ISDIR(found.st_mode))
                errno = EISDIR;
            close(file);
            throwCannotOpen(path);
        }
        size = uint64_t(found.st_size);
    }
    ~Reader() { close(file); }
    Reader(const Reader &) = delete;
    Reader &operator=(const Reader &) = delete;

    bool holds(uint64_t offset, uint64_t length) const { return offset <= size && length <= size - offset; }
    bool read(uint64_t offset, size_t length, void *out) const
    {
        if (!holds(offset, length))
            return false;
        ssize_t got = pread(file, out, length, off_t(offset));
        if (got < 0)
            throwCannotOpen(path);
        return size_t(got) == length;
    }
    template <class T> bool readTable(uint64_t offset, unsigned count, std::vector<T> &out) const
    {
        out.resize(count);
        return read(offset, count * sizeof(T), out.data());
    }

    [[noreturn]] void throwOtherProcessor() const
    {
        throwErrorf(MSGAUD_operator, DllErrOtherHeaders,
                    "Query library %s was built for another kind of processor: build it on a machine of this kind",
                    path);
    }

private:
    const char *path;
    int file;
    uint64_t size = 0;
};

std::string readSection(const Reader &file, const ElfW(Shdr) & section)
{
    std::string content(file.holds(section.sh_offset, section.sh_size) ? section.sh_size : 0, '\0');
    return file.read(section.sh_offset, content.size(), content.data()) ? content : "";
}

std::string findSection(const Reader &file, const std::vector<ElfW(Shdr)> &sections, unsigned namesAt, const char *name)
{
    if (namesAt >= sections.size())
        return "";
    const std::string names = readSection(file, sections[namesAt]);
    for (const auto &section : sections)
        if (section.sh_name < names.size() && !strcmp(names.c_str() + section.sh_name, name))
            return readSection(file, section);
    return "";
}

const char *findDamage(const Reader &file, StringBuffer &interface)
{
    ElfW(Ehdr) head;
    if (!file.read(0, sizeof head, &head) || memcmp(head.e_ident, ELFMAG, SELFMAG) != 0)
        return "it is not a shared library";
    if (head.e_ident[EI_CLASS] != ELFCLASS64 || head.e_ident[EI_DATA] != ELFDATA2LSB || head.e_machine != thisMachine)
        file.throwOtherProcessor();
    if (head.e_type != ET_DYN || head.e_phentsize != sizeof(ElfW(Phdr)) ||
        (head.e_shnum && head.e_shentsize != sizeof(ElfW(Shdr))))
        return "it is not a shared library";

    std::vector<ElfW(Phdr)> segments;
    std::vector<ElfW(Shdr)> sections;
    if (!file.readTable(head.e_phoff, head.e_phnum, segments) || !file.readTable(head.e_shoff, head.e_shnum, sections))
        return "it was cut short";
    for (const auto &segment : segments)
        if (!file.holds(segment.p_offset, segment.p_filesz))
            return "it was cut short";
    for (const auto &section : sections)
        if (section.sh_type != SHT_NOBITS && !file.holds(section.sh_offset, section.sh_size))
            return "it was cut short";
    interface.append(findSection(file, sections, head.e_shstrndx, "quirn_interface").c_str());
    return nullptr;
}
} // namespace

bool checkSharedObjectFile(const char *path, StringBuffer &reason, StringBuffer &interface)
{
    Reader file(path);
    const char *damage = findDamage(file, interface);
    reason.append(damage);
    return !damage;
}

std::string readObjectSection(const char *path, const char *name)
{
    Reader file(path);
    ElfW(Ehdr) head;
    std::vector<ElfW(Shdr)> sections;
    if (!file.read(0, sizeof head, &head) || !file.readTable(head.e_shoff, head.e_shnum, sections))
        return "";
    return findSection(file, sections, head.e_shstrndx, name);
}
