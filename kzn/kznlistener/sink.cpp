#include "kzn/kznlistener/listener.h"
#include "platform/core/pattern.h"
#include <memory>
#include <vector>

namespace {

struct AccessTableEntry
{
    bool allow, allowBlind;
    IpSubnet subnet;
    TextPattern queries; ///< found in the query's name or text
    StringAttr errorMsg;
    int errorCode;
};

class QuirnProtocolMsgSink final : public CInterfaceOf<IZorvProtocolMsgSink>
{
public:
    QuirnProtocolMsgSink(unsigned poolSize, bool suspended) : poolSize(poolSize), suspended(suspended) {}
    bool getIsSuspended() const override { return suspended; }
    unsigned getPoolSize() const override { return poolSize; }
    void addAccess(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query,
                   const char *errorMsg, int errorCode) override;

private:
    const unsigned poolSize;
    const bool suspended;
    std::vector<std::unique_ptr<AccessTableEntry>> accessTable;
};

void QuirnProtocolMsgSink::addAccess(bool allow, bool allowBlind, const char *ip, const char *mask, const char *query,
                                     const char *errorMsg, int errorCode)
{
    if (!ip && mask)
        throwError(1439, "ip not specified");
    IpSubnet subnet;
    if (!subnet.set(ip ? ip : "0.0.0.0", mask ? mask : ip ? "255.255.255.255" : "0.0.0.0"))
        throwError(1439, "Invalid mask");
    accessTable.emplace_back(
        new AccessTableEntry{allow, allowBlind, subnet, {query ? query : ".*", true}, errorMsg, errorCode});
}

} // namespace

IZorvProtocolMsgSink *createQuirnProtocolMsgSink(const IpAddress &, uint16_t, unsigned poolSize, bool suspended)
{
    return new QuirnProtocolMsgSink(poolSize, suspended);
}
