#pragma once

#include "platform/runtime/order.h"
#include "platform/runtime/rowcopier.h"

#include <string>
#include <vector>

/// What a helper finds out about its formats: the orders that it makes of texts, and where the fields of its rows come
/// from. Each run makes its helpers anew, with the same texts for the same formats: so the query's load learns all
/// that, and the runs use it.
class KeptPlans
{
public:
    /// While one of these lives, what the helpers of its thread find out is learnt, or is used if it is known.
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
        const RtlRecord *left, *right; // which the order keeps
        std::string leftFields, rightFields;
        RtlFieldOrder order;
    };
    struct Sources // of the fields of rows
    {
        Linked<IOutputMetaData> output, first, second;
        RtlFieldSources::Plan plan;
    };
    static const RtlFieldOrder *find(const Texts &texts); // null: has to be made
    static void learn(const Texts &texts, const RtlFieldOrder &order);

    static constinit thread_local KeptPlans *learner __attribute__((tls_model("initial-exec")));
    static constinit thread_local const KeptPlans *known __attribute__((tls_model("initial-exec")));

    std::vector<Kept> orders;
    std::vector<Sources> sources; // helpers of the runs point to their plans
};
