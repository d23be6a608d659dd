#include "platform/io/heldfiles.h"
#include "platform/core/hash.h"
#include "platform/io/localfile.h"
#include "platform/threads/lock.h"

#include <csignal>
#include <cstdlib>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <sys/socket.h>

// A message consists of a letter and, if it comes from a reader, a name. A file is sent along as a descriptor.

namespace {

enum class Letter : char
{
    ask = '?',   // from a reader
    wrote = '!', // from a reader, which expects no answer
    held = 'h',  // with the file
    missing = 'm',
    refused = 'r'
};

constexpr size_t mostBytes = 0x10000;

/// Returns false and sets errno if the other process has ended.
bool sendMessage(int socket, Letter letter, const std::string &name, int file = -1)
{
    std::string text = char(letter) + name;
    iovec bytes{text.data(), text.size()};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{};
    message.msg_iov = &bytes;
    message.msg_iovlen = 1;
    if (file >= 0) {
        message.msg_control = control;
        message.msg_controllen = sizeof(control);
        cmsghdr *rights = CMSG_FIRSTHDR(&message);
        rights->cmsg_level = SOL_SOCKET;
        rights->cmsg_type = SCM_RIGHTS;
        rights->cmsg_len = CMSG_LEN(sizeof(int));
        memcpy(CMSG_DATA(rights), &file, sizeof(int));
    }
    ssize_t sent = 0;
    while ((sent = sendmsg(socket, &message, MSG_NOSIGNAL)) < 0 && errno == EINTR) {
    }
    return sent >= 0;
}

/// Returns false if the other process has ended. `file` is set to -1 if none was sent.
bool receiveMessage(int socket, Letter &letter, std::string &name, int &file)
{
    std::string text(mostBytes, '\0');
    iovec bytes{text.data(), text.size()};
    alignas(cmsghdr) char control[CMSG_SPACE(sizeof(int))] = {};
    msghdr message{};
    message.msg_iov = &bytes;
    message.msg_iovlen = 1;
    message.msg_control = control;
    message.msg_controllen = sizeof(control);
    ssize_t got = 0;
    while ((got = recvmsg(socket, &message, MSG_CMSG_CLOEXEC)) < 0 && errno == EINTR) {
    }
    if (got <= 0)
        return false;
    file = -1;
    if (const cmsghdr *rights = CMSG_FIRSTHDR(&message); rights && rights->cmsg_type == SCM_RIGHTS)
        memcpy(&file, CMSG_DATA(rights), sizeof(int));
    letter = Letter(text[0]);
    name.assign(text, 1, size_t(got) - 1);
    return true;
}

/// Returns whether a process has the file open to write it. Only the owner of a file can find out. For other users,
/// this returns false.
bool isBeingWritten(int file)
{
    // The lease is only given if there is no writer. If one comes before it is returned, the system sends a signal,
    // which must not be the usual one, because that would end this process.
    fcntl(file, F_SETSIG, SIGURG);
    const bool isFree = fcntl(file, F_SETLEASE, F_RDLCK) == 0;
    const int error = errno;
    if (isFree)
        fcntl(file, F_SETLEASE, F_UNLCK);
    return !isFree && error == EAGAIN;
}

/// Returns whether the file has been whole for a while, and has had its name for a while.
bool isAtRest(int file)
{
    constexpr int64_t ms = 1'000'000, second = 1000 * ms;
    constexpr int64_t betweenFiles = 100 * ms; // at most, if a program replaces several files one after another
    constexpr int64_t betweenWrites = 10 * second;
    struct stat info;
    timespec now;
    if (fstat(file, &info) != 0 || clock_gettime(CLOCK_REALTIME, &now) != 0)
        return true;
    const auto age = [&](const timespec &time) {
        return std::abs((now.tv_sec - time.tv_sec) * second + now.tv_nsec - time.tv_nsec);
    };
    // Some file systems store whole seconds. Only when the second has passed does a later write change the time.
    const int64_t unit = info.st_ctim.tv_nsec ? 0 : second;
    return age(info.st_ctim) > betweenFiles + unit && (age(info.st_mtim) > betweenWrites || !isBeingWritten(file));
}

int openRegularFile(const char *path)
{
    const int file = ::open(path, O_RDONLY | O_NONBLOCK | O_CLOEXEC);
    // If there is such a file, its readers would open whatever has the name then.
    if (file < 0 && (errno == EMFILE || errno == ENFILE || errno == ENOMEM))
        throwSystemError(errno, "Could not open file", path);
    struct stat info;
    if (file < 0 || (fstat(file, &info) == 0 && S_ISREG(info.st_mode)))
        return file;
    ::close(file);
    return -1;
}

} // namespace

// ---- The keeper -----------------------------------------------------------------------------------------------------

std::string getPlainPath(const char *path)
{
    // The folder before ".." may be a link, and then the parts between mean something.
    return strstr(path, "..") ? path : std::filesystem::path(path).lexically_normal().string();
}

HeldFiles::File::File(const char *path) : descriptor(openRegularFile(path))
{
    struct stat info;
    if (isOpen() && fstat(descriptor.query(), &info) == 0)
        stamp = stampOf(info);
}

HeldFiles::File *HeldFiles::hold(const std::string &name)
{
    const auto found = files.try_emplace(name, name.c_str()).first;
    if (found->second.isOpen())
        return &found->second;
    files.erase(found);
    return nullptr;
}

std::string HeldFiles::open(const Names &names)
{
    files.clear();
    hasRefused = false;
    lookedAtNs = 0;
    for (const std::string &name : names)
        hold(name);
    for (const auto &[name, file] : files)
        if (!isAtRest(file.descriptor.query()))
            return name;
    return findReplaced();
}

std::string HeldFiles::findReplaced() const
{
    for (const auto &[name, file] : files)
        if (!(getFileStamp(name.c_str()) == file.stamp))
            return name;
    return {};
}

/// Returns whether all files were there at one moment. The newest one has to be at rest.
bool HeldFiles::isOfSameMoment(const File &newest)
{
    constexpr int64_t second = 1'000'000'000; // some file systems store no fractions
    constexpr uint64_t share = 10;            // looks at thousands of files take a tenth of the time at most
    struct stat info;
    const bool wasThere = fstat(newest.descriptor.query(), &info) == 0 && // during the last look
                          info.st_ctim.tv_sec * second + info.st_ctim.tv_nsec + second < lookedAtNs;
    if (wasThere && sinceLook.elapsedNs() < share * lookNs)
        return true;
    const auto now = int64_t(getTimeStampNowValue()) * 1000;
    sinceLook.restart();
    const bool areThere = findReplaced().empty();
    lookNs = sinceLook.elapsedNs();
    lookedAtNs = areThere ? now : 0;
    return areThere;
}

HeldFiles::Names HeldFiles::serve(int reader)
{
    Names asked;
    Letter letter;
    std::string name;
    for (int file; receiveMessage(reader, letter, name, file);)
        if (letter == Letter::wrote) {
            files.erase(name);
            hold(name);
        } else {
            asked.insert(name);
            answer(reader, name);
        }
    return asked;
}

void HeldFiles::answer(int reader, const std::string &name)
{
    const bool isNew = !files.count(name);
    const File *file = hold(name);
    if (isNew && file && !(isAtRest(file->descriptor.query()) && isOfSameMoment(*file))) {
        sendMessage(reader, Letter::refused, {});
        files.erase(name);
        hasRefused = true;
    } else if (file) {
        sendMessage(reader, Letter::held, {}, file->descriptor.query());
    } else {
        sendMessage(reader, Letter::missing, {});
    }
}

std::optional<hash64_t> HeldFiles::getHash(const std::string &name)
{
    const auto found = files.find(name);
    if (found == files.end())
        return {};
    File &file = found->second;
    if (!file.hash) {
        std::string piece(0x100000, '\0');
        hash64_t hash = 0;
        ssize_t got = 0;
        for (off_t at = 0; (got = pread(file.descriptor.query(), piece.data(), piece.size(), at)) > 0; at += got)
            hash = hashBytes64(size_t(got), piece.data(), hash);
        if (got < 0)
            throwSystemError(errno, "Could not read file", name.c_str());
        file.hash = hash;
    }
    return file.hash;
}

bool HeldFiles::hasChanged(const std::string &name) const
{
    const auto found = files.find(name);
    struct stat info;
    return found != files.end() &&
           (fstat(found->second.descriptor.query(), &info) != 0 || !(stampOf(info) == found->second.stamp));
}

// ---- Readers --------------------------------------------------------------------------------------------------------

namespace {

/// The files that this process has read by their paths.
class ReadFiles
{
public:
    explicit ReadFiles(int keeper) : keeper(keeper) {}

    std::string find(const std::string &name)
    {
        LockScope block(lock);
        auto known = files.find(name);
        if (known == files.end()) {
            const int file = keeper < 0 ? openRegularFile(name.c_str()) : askKeeper(name);
            if (file < 0)
                return name;
            known = files.emplace(name, file).first;
        }
        return "/proc/self/fd/" + std::to_string(known->second);
    }
    void noteWritten(const std::string &name)
    {
        LockScope block(lock);
        files.erase(name); // the old file stays open, because parts of the process may still read it
        if (keeper >= 0)
            sendMessage(keeper, Letter::wrote, name);
    }

private:
    int askKeeper(const std::string &name) const
    {
        Letter letter;
        std::string nothing;
        int file = -1;
        if (!sendMessage(keeper, Letter::ask, name) || !receiveMessage(keeper, letter, nothing, file))
            throwErrorf(MSGAUD_user, ECONNRESET, "The program that has opened %s has ended", name.c_str());
        if (letter == Letter::refused)
            throwErrorf(MSGAUD_user, EAGAIN, "%s was replaced after other files had been opened", name.c_str());
        if (letter == Letter::held && file < 0) // it was sent, but this process has no room for it
            throwSystemError(EMFILE, "Could not open file", name.c_str());
        return file;
    }

    const int keeper; // a socket, or -1
    Mutex lock;
    std::map<std::string, int> files GUARDED_BY(lock); // they stay open until the process ends
};

ReadFiles *readFiles = nullptr; // set before there are other threads

} // namespace

void readHeldFiles(int keeper)
{
    if (readFiles)
        return;
    if (keeper >= 0)
        fcntl(keeper, F_SETFD, FD_CLOEXEC); // the keeper waits until all who have the socket have ended
    readFiles = new ReadFiles(keeper);
}

std::string findHeldFile(const char *path) { return readFiles ? readFiles->find(getPlainPath(path)) : path; }

void noteWrittenFile(const char *path)
{
    if (readFiles)
        readFiles->noteWritten(getPlainPath(path));
}
