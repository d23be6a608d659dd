// Merges the answers of many servers, from their "Endpoint" elements. The second tree is taken apart.
#pragma once

class IPropertyTree;

/// For "queryStats": merges the graphs of a query with their nodes. Counters and times are added, and maxima are kept.
void mergeStats(IPropertyTree *s1, IPropertyTree *s2);
/// Merges the attributes of two copies of a graph's node.
void mergeNodes(IPropertyTree *s1, IPropertyTree *s2);
/// For "queries": lists each query once, with the number of servers that have suspended it.
void mergeQueries(IPropertyTree *dest, IPropertyTree *src);
