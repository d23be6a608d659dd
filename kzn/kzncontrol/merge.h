// One answer of many servers, from their "Endpoint" elements. The second tree is taken apart.
#pragma once

class IPropertyTree;

/// Of "queryStats": the graphs of a query with their nodes, counters and times added up, maxima kept.
void mergeStats(IPropertyTree *s1, IPropertyTree *s2);
/// The attributes of two copies of a graph's node.
void mergeNodes(IPropertyTree *s1, IPropertyTree *s2);
/// Of "queries": each query once, with the number of servers that have suspended it.
void mergeQueries(IPropertyTree *dest, IPropertyTree *src);
