#pragma once

#include "platform/runtime/order.h"
#include "platform/runtime/rowcopier.h"

#include <string>
#include <vector>

/// Keeps what helpers find out about their formats: the orders that they make of texts, and where the fields of their
/// rows come from. Each run makes new helpers, with the same texts and formats. So this is learnt once, when the query
/// is loaded, and all runs use it.
class KeptPlans
{
public:
    /// While an object of this class exists, what the helpers of its thread find out is learnt, or used if it is known.
    class Learning
    {
    public:
        explicit Learning(KeptPlans &plans) : outer(std::exchange(learner, &plans)) {}
        ~Learning() { learner = outer; }
        Learning(const Learning &) = delete;
        Learning &operator=(const Learning &) = delete;

    private:
        KeptPlans *const outer;
    };
    class Use
    {
    public:
        explicit Use(const KeptPlans &plans) : outer(std::exchange(known, &plans)) {}
        ~Use() { known = outer; }
        Use(const Use &) = delete;
        Use &operator=(const Use &) = delete;

    private:
        const KeptPlans *const outer;
    };

    /// Returns the format of an order that is not for these rows, or null.
    const RtlRecord *findForeignOrder(const RtlRecord &rows) const
    {
        for (const Kept &kept : orders)
            if (!kept.order.fits(rows))
                return kept.left;
        return nullptr;
    }

private:
    friend class RtlFieldOrder;
    friend class RtlFieldSources;
    struct Texts
    {
        const RtlRecord &left;
        const char *leftFields;
        const RtlRecord &right;
        const char *rightFields;
    };
    struct Kept
    {
        const RtlRecord *left, *right; // the order keeps these alive
        std::string leftFields, rightFields;
        RtlFieldOrder order;
    };
    struct Sources // where the fields of rows come from
    {
        Linked<IOutputMetaData> output, first, second;
        RtlFieldSources::Plan plan;
    };
    static const RtlFieldOrder *find(const Texts &texts); // null: the order is not known
    static void learn(const Texts &texts, const RtlFieldOrder &order);

    static constinit thread_local KeptPlans *learner __attribute__((tls_model("initial-exec")));
    static constinit thread_local const KeptPlans *known __attribute__((tls_model("initial-exec")));

    std::vector<Kept> orders;
    std::vector<Sources> sources; // helpers point to these plans
};
