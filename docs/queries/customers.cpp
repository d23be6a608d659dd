#include <querylib.h>

static const RowFormat order("string item");
static const RowFormat customer("string email; string phone; dataset{string item} orders");

struct Merge : CVundArgOf<IHVundRollupArg>
{
    Merge() : CVundArgOf(customer) {}
    bool matches(const void *left, const void *right) override
    {
        return !customer.read(left).getText(0).empty() && byEmail.sameGroup(left, right);
    }
    size32_t transform(ARowBuilder &out, const void *left, const void *right) override
    {
        const RtlDynRow first = customer.read(left), second = customer.read(right);
        Owned<IEngineRowAllocator> allocator(ctx->getRowAllocator(order, 0));
        RtlLinkedDatasetBuilder orders(allocator.get());
        for (const RtlDynRow *from : {&first, &second}) {
            unsigned count;
            const byte **rows = from->queryRows(2, count);
            orders.appendRows(count, rows);
        }
        const std::string_view phone = first.getText(1).empty() ? second.getText(1) : first.getText(1);
        return customer.write(out).put(first.getText(0)).put(phone).putRows(orders.count(), orders.linkRows()).finish();
    }
    GroupBy byEmail{customer, "email"};
};

QUIRN_QUERY { STEPS(RequestRows(customer, "customers"), Sort("email"), Merge, QueryResult("Customers")); };
