// Loaded into a program before its libraries, this is a bad network: of a hundred datagrams that the program sends,
// $FAULTY_DATAGRAMS are lost, repeated, delayed or swapped with the next. Those to the address $UNREACHABLE are all
// lost.

#include <arpa/inet.h>
#include <cerrno>
#include <chrono>
#include <cstdlib>
#include <cstring>
#include <dlfcn.h>
#include <mutex>
#include <netinet/in.h>
#include <netinet/udp.h>
#include <random>
#include <string>
#include <sys/socket.h>
#include <thread>
#include <unistd.h>
#include <utility>

using Sendmsg = ssize_t(int, const msghdr *, int);

namespace {

Sendmsg *realSendmsg()
{
    // Looks up the next sendmsg after this library's own, once. A plain call would come back to
    // the function below and not end.
    static auto real = reinterpret_cast<Sendmsg *>(dlsym(RTLD_NEXT, "sendmsg"));
    return real;
}

// Holds all that a later send needs, as the program may reuse its buffers once sendmsg has
// returned. Copying the struct copies the number of the socket, not the socket, so just one copy
// may send or drop it.
struct Datagram
{
    int socket = -1; // its own number, which outlives the program's
    std::string bytes;
    sockaddr_storage to{};
    socklen_t toLength = 0;

    void send()
    {
        // An empty datagram has no socket and is passed over, so callers need not check.
        if (socket < 0)
            return;
        iovec part{bytes.data(), bytes.size()};
        msghdr message{};
        message.msg_name = &to;
        message.msg_namelen = toLength;
        message.msg_iov = &part;
        message.msg_iovlen = 1;
        realSendmsg()(socket, &message, MSG_NOSIGNAL);
        drop();
    }
    void drop() { close(std::exchange(socket, -1)); }
};

Datagram copyOf(int socket, const msghdr &message)
{
    Datagram copy;
    copy.socket = dup(socket);
    for (size_t i = 0; i < message.msg_iovlen; ++i)
        copy.bytes.append(static_cast<const char *>(message.msg_iov[i].iov_base), message.msg_iov[i].iov_len);
    copy.toLength = message.msg_namelen;
    // Needs an address, which isDatagram has made sure of.
    memcpy(&copy.to, message.msg_name, message.msg_namelen);
    return copy;
}

// Guards the datagram below and also the generator in random, which is called just while this is
// held.
std::mutex lock;
Datagram swapped; // goes after the next

unsigned random(unsigned end)
{
    static std::mt19937 numbers{unsigned(getpid())};
    return unsigned(numbers() % end);
}

bool isDatagram(int socket, const msghdr &message)
{
    int type = 0;
    socklen_t length = sizeof(type);
    // Messages without an address, as on connected sockets, do not count and go through untouched.
    return message.msg_name && getsockopt(socket, SOL_SOCKET, SO_TYPE, &type, &length) == 0 && type == SOCK_DGRAM;
}

bool isUnreachable(const msghdr &message)
{
    static const char *const unreachable = getenv("UNREACHABLE");
    return unreachable && static_cast<const sockaddr_in *>(message.msg_name)->sin_addr.s_addr == inet_addr(unreachable);
}

} // namespace

extern "C" ssize_t sendmsg(int socket, const msghdr *message, int flags)
{
    // With 5, the numbers 0 to 4 of 0 to 99 cause a fault; with 0, none does.
    static const unsigned faults = unsigned(atoi(getenv("FAULTY_DATAGRAMS") ? getenv("FAULTY_DATAGRAMS") : "0"));
    if (!isDatagram(socket, *message))
        return realSendmsg()(socket, message, flags);
    const cmsghdr *option = CMSG_FIRSTHDR(message);
    if (option && option->cmsg_level == IPPROTO_UDP) { // several at once: they are to come one by one
        errno = EINVAL;
        return -1;
    }
    Datagram last, now = copyOf(socket, *message);
    // Taken before the datagram can be dropped or swapped away. A lost one is reported as sent,
    // too.
    const auto size = ssize_t(now.bytes.size());
    if (isUnreachable(*message)) {
        now.drop();
        return size;
    }
    {
        std::lock_guard<std::mutex> block(lock);
        // Takes out the datagram that was held back, if there is one, and leaves the place empty.
        std::swap(last, swapped);
        if (random(100) < faults) {
            switch (random(4)) {
            case 0:
                now.drop();
                break;
            case 1:
                // Sent here and once more at the end.
                realSendmsg()(socket, message, flags);
                break;
            case 2:
                // The wait is 0 to 39 ms, drawn here while the lock is held. The copy now owns the
                // socket, so the original must forget it, or it would be sent twice and closed
                // twice.
                std::thread([delayed = now, ms = random(40)]() mutable {
                    std::this_thread::sleep_for(std::chrono::milliseconds(ms));
                    delayed.send();
                }).detach();
                now.socket = -1;
                break;
            case 3:
                // Leaves an empty datagram in now, so that nothing more is sent of it in this
                // call. If A is held back here and B comes next, B goes out first and then A, as
                // last.
                std::swap(now, swapped);
            }
        }
    }
    now.send();
    last.send();
    return size;
}

extern "C" ssize_t sendto(int socket, const void *bytes, size_t length, int flags, const sockaddr *to,
                          socklen_t toLength)
{
    // Packed as a message, so that both ways of sending meet the same faults.
    iovec part{const_cast<void *>(bytes), length};
    msghdr message{};
    message.msg_name = const_cast<sockaddr *>(to);
    message.msg_namelen = toLength;
    message.msg_iov = &part;
    message.msg_iovlen = 1;
    return sendmsg(socket, &message, flags);
}
