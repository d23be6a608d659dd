#pragma once

class IProbeManager;
class IQuirnAgentContext;
class IQuirnServerActivity;
class IQuirnServerActivityFactory;
class IQueryFactory;

// Activities that stand in for others. New references.

/// Its input's rows, unchanged.
IQuirnServerActivity *createQuirnServerPassThroughActivity(IQuirnAgentContext *ctx,
                                                           const IQuirnServerActivityFactory *factory,
                                                           IProbeManager *probeManager);
/// No rows.
IQuirnServerActivity *createQuirnServerNullActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                                    IProbeManager *probeManager);
/// A sink that stops its input without starting it.
IQuirnServerActivity *createQuirnServerNullSinkActivity(IQuirnAgentContext *ctx,
                                                        const IQuirnServerActivityFactory *factory,
                                                        IProbeManager *probeManager);
/// Gives the rows of one input to `num` outputs, each at its own pace.
IQuirnServerActivity *createQuirnServerThroughSpillActivity(IQuirnAgentContext *ctx,
                                                            const IQuirnServerActivityFactory *factory,
                                                            IProbeManager *probeManager, unsigned num);
/// The same for a place between activities; made while a query runs.
IQuirnServerActivityFactory *createQuirnServerSplitterFactory(IQueryFactory &queryFactory, unsigned numOutputs);
