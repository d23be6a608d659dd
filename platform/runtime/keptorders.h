#pragma once

#include "platform/runtime/order.h"

#include <string>
#include <vector>

/// The orders that a helper makes of its texts. Each run makes its helpers anew, with the same texts for the same
/// formats: so the query's load learns them, and the runs copy what it has found out.
class KeptOrders
{
public:
    /// While one of these lives, what its thread orders rows by is learnt, or is copied if it is known.
    class Learning
    {
    public:
        explicit Learning(KeptOrders &orders) : outer(std::exchange(learner, &orders)) {}
        ~Learning() { learner = outer; }
        Learning(const Learning &) = delete;
        Learning &operator=(const Learning &) = delete;

    private:
        KeptOrders *const outer;
    };
    class Use
    {
    public:
        explicit Use(const KeptOrders &orders) : outer(std::exchange(known, &orders)) {}
        ~Use() { known = outer; }
        Use(const Use &) = delete;
        Use &operator=(const Use &) = delete;

    private:
        const KeptOrders *const outer;
    };

private:
    friend class RtlFieldOrder;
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
    static const RtlFieldOrder *find(const Texts &texts); // null: has to be made
    static void learn(const Texts &texts, const RtlFieldOrder &order);

    static constinit thread_local KeptOrders *learner __attribute__((tls_model("initial-exec")));
    static constinit thread_local const KeptOrders *known __attribute__((tls_model("initial-exec")));

    std::vector<Kept> orders;
};
