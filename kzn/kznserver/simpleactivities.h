#pragma once

class IProbeManager;
class IQuirnAgentContext;
class IQuirnServerActivity;
class IQuirnServerActivityFactory;
class IQueryFactory;

// Activities that take the place of others. All functions return new references.

/// Returns the rows of its input unchanged.
IQuirnServerActivity *createQuirnServerPassThroughActivity(IQuirnAgentContext *ctx,
                                                           const IQuirnServerActivityFactory *factory,
                                                           IProbeManager *probeManager);
/// Returns no rows.
IQuirnServerActivity *createQuirnServerNullActivity(IQuirnAgentContext *ctx, const IQuirnServerActivityFactory *factory,
                                                    IProbeManager *probeManager);
/// A sink that stops its input without starting it.
IQuirnServerActivity *createQuirnServerNullSinkActivity(IQuirnAgentContext *ctx,
                                                        const IQuirnServerActivityFactory *factory,
                                                        IProbeManager *probeManager);
/// Passes the rows of one input to `num` outputs. Each output can be read at its own pace.
IQuirnServerActivity *createQuirnServerThroughSpillActivity(IQuirnAgentContext *ctx,
                                                            const IQuirnServerActivityFactory *factory,
                                                            IProbeManager *probeManager, unsigned num);
/// Creates the factory of such a splitter while a query runs, to put it between two activities.
IQuirnServerActivityFactory *createQuirnServerSplitterFactory(IQueryFactory &queryFactory, unsigned numOutputs);
