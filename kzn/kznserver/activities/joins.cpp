/*
 * Connects the two inputs of a join, refuses flags and picks the sort; the factory reads
 * JFparallel when it is built, and setInput later asks it whether to put a read-ahead stage before
 * the left input.
 */
#include "kzn/kznserver/activities/joins.h"
#include "kzn/kznplan/queryfactory.h"

void JoinInputs::setInput(unsigned idx, unsigned newSourceIdx, IFinalQuirnInput *borrowed)
{
    if (idx == 0 && static_cast<const CQuirnServerJoinActivityFactory *>(factory)->isLeftReadAhead()) {
        puller.take(new CQuirnServerReadAheadInput(ctx, unsigned(ctx->queryOptions().parallelJoinPreload)));
        // The puller takes over newSourceIdx, so the join is given source 0 of the puller instead.
        puller->setInput(newSourceIdx, borrowed);
        CQuirnServerTwoInputActivity::setInput(0, 0, puller.get());
    } else
        CQuirnServerTwoInputActivity::setInput(idx, newSourceIdx, borrowed);
}

CQuirnServerJoinActivityFactory::CQuirnServerJoinActivityFactory(const ActivityNode &node)
    : CQuirnServerActivityFactory(node, joinStatistics),
      readsAhead(helperAs<IHVundJoinCommon>(*Owned<IHVundArg>(&getHelper()), id, kind).getJoinFlags() & JFparallel),
      forceSpill(node.tree.readBool("hint[@name='spill']/@value", node.queryFactory.queryOptions().allSortsMaySpill))
{
    mostInputs = 2;
}

void CQuirnServerJoinActivityFactory::refuseFlags(unsigned refused, const char *message)
{
    if (askFixedFlags<&IHVundJoinCommon::getJoinFlags>(refused))
        throwError(errorJoinFlags, message);
}

QuirnSortAlgorithm getJoinSort(bool maySpill, unsigned joinFlags)
{
    // Equal rows keep their order unless JFunstable gives that up: maySpill without this flag
    // yields stableSpillingQuickSortAlgorithm.
    if (maySpill)
        return joinFlags & JFunstable ? spillingQuickSortAlgorithm : stableSpillingQuickSortAlgorithm;
    return joinFlags & JFunstable ? quickSortAlgorithm : stableQuickSortAlgorithm;
}
