#pragma once

// From a query's description, as its author writes it, to the resources of its library.

#include "platform/core/refcount.h"

#include <string>
#include <vector>

class IPropertyTree;

/// The workunit that a description makes. Errors tell "FILE:LINE: what is wrong".
///
///   <Query>
///    <Option name="timeLimit" value="5000"/>       copied: Option, Result, Workflow, Application, Library
///    <Result seq="0" name="People" type="{unsigned8 id; string20 name}"/>
///    <Graph name="graph1">                         optional: wfid (1), library, sequential
///     <Subgraph id="1">
///      <Activity id="2" kind="indexread" _fileName="people.idx"/>
///      <Activity id="3" kind="filter" in="2"/>
///      <Activity id="4" kind="workunitwrite" in="3" after="7"/>
///      <ChildQuery id="20" of="3"> <Activity .../> </ChildQuery>
///     </Subgraph>
///    </Graph>
///   </Query>
///
/// `kind`: name or number. `in`: the inputs in order, "id" or "id:output". `after`: what has to run before, "id" or
/// "id:control id" (success, failure, parallel, before or a branch). `label` is for people. Any other attribute becomes
/// an "att" of the node; "att" and "hint" elements are copied. What follows from the place of an activity needs no
/// attribute: the graph of a local result, the body of a loop, the outputs of a library that are read. A "graph"
/// element inside a Graph is taken as it is, for what this form cannot say.
[[nodiscard]] IPropertyTree *compileQueryDescription(const char *file, const char *name); // new reference

struct EmbedRequest
{
    struct ManifestFile
    {
        std::string type;
        std::string file;
    };
    std::string name; // of the query; its library is "lib<name>.so"
    std::string description;
    std::vector<std::string> data; // "DATA" 1, 2, ...
    std::vector<ManifestFile> manifest;
    std::string directory;    // into which workunit.xml, resources.cpp and madefrom go
    std::string sources = {}; // a file that changes with the code of the library; empty: no "MADEFROM"
};
void embedQuery(const EmbedRequest &request);
