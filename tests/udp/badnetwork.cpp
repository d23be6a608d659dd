// Stands in front of the system's own sendmsg, which the transport calls.

#include "tests/udp/badnetwork.h"

#include <atomic>
#include <cerrno>
#include <mutex>
#include <random>
#include <string>
#include <sys/socket.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <vector>

namespace {

// Owns copies, since the caller may reuse its buffers as soon as sendmsg returns.
struct Held
{
    int socket;
    std::string address, bytes;
    unsigned left; // datagrams that go first
};

std::atomic<bool> bad{false};
std::mutex lock;
NetworkFaults faults;
std::minstd_rand chance(1);
std::vector<Held> held;

// Goes to the kernel directly: a call of sendmsg would land in the function below again.
ssize_t sendNow(int socket, const msghdr *message, int flags) { return syscall(SYS_sendmsg, socket, message, flags); }

void sendHeld(const Held &each)
{
    iovec bytes{const_cast<char *>(each.bytes.data()), each.bytes.size()};
    msghdr message{};
    message.msg_name = const_cast<char *>(each.address.data());
    message.msg_namelen = socklen_t(each.address.size());
    message.msg_iov = &bytes;
    message.msg_iovlen = 1;
    sendNow(each.socket, &message, MSG_NOSIGNAL);
}

bool happens(unsigned percent) { return chance() % 100 < percent; }

} // namespace

extern "C" ssize_t sendmsg(int socket, const msghdr *message, int flags)
{
    if (!bad || !message->msg_name)
        return sendNow(socket, message, flags);
    if (message->msg_iovlen != 1) {
        errno = EINVAL; // one by one, please
        return -1;
    }
    // The generator and the list are shared by whatever threads send.
    std::lock_guard<std::mutex> block(lock);
    // Held datagrams move only when a later one is sent. With left at 2, two later sends go by,
    // and the third sends this one first and then its own.
    std::erase_if(held, [](Held &each) {
        if (each.left--)
            return false;
        sendHeld(each);
        return true;
    });
    const auto length = ssize_t(message->msg_iov->iov_len);
    // Reports the full length, so the caller takes it for sent. With {30, 20, 30}, 30% end here,
    // 30% of the other 70% (21%) are held, and 20% of the last 49% (about 10%) go out twice.
    if (happens(faults.lost) || (faults.longest && length > faults.longest))
        return length;
    if (happens(faults.overtaken)) {
        held.push_back({socket,
                        {static_cast<char *>(message->msg_name), message->msg_namelen},
                        {static_cast<char *>(message->msg_iov->iov_base), size_t(length)},
                        unsigned(chance() % 8)});
        return length;
    }
    if (happens(faults.repeated))
        sendNow(socket, message, flags);
    return sendNow(socket, message, flags);
}

BadNetwork::BadNetwork(NetworkFaults given)
{
    std::lock_guard<std::mutex> block(lock);
    faults = given;
    bad = faults.lost || faults.repeated || faults.overtaken || faults.longest;
}

BadNetwork::~BadNetwork()
{
    std::lock_guard<std::mutex> block(lock);
    // From here on sends pass again, and what is still held never goes out.
    bad = false;
    held.clear();
}
