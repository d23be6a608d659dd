#pragma once

// Makes the resources of a query library from the description that its author writes.

#include "platform/core/refcount.h"
#include "platform/tree/tree.h"

#include <map>
#include <string>
#include <vector>

/// Returns the workunit for a description. Errors have the form "FILE:LINE: what is wrong".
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
/// `kind` is a name or a number. `in` lists the inputs in order, as "id" or "id:output". `after` lists what has to run
/// before, as "id" or "id:control id" (success, failure, parallel, before or a branch). `label` is for readers. All
/// other attributes become "att" elements of the node, and "att" and "hint" elements are copied.
///
/// Some attributes follow from the place of an activity and need not be written: the graph of a local result, the body
/// of a loop, and which outputs of a library are read. A "graph" element inside a Graph is copied unchanged, for
/// anything that this form does not support.
///
/// If `steps` is set, `file` is the source code of the query, and `steps` is what readListedSteps reads.
[[nodiscard]] IPropertyTree *compileQueryDescription(const char *file, const char *name,
                                                     const std::string *steps = nullptr); // a new reference

/// A description, and the lines that its elements are from.
struct QueryDescription
{
    Owned<IPropertyTree> query; // null: the source lists no steps
    std::map<const IPropertyTree *, unsigned> lines;
};
/// Reads what a list of steps has left in the QUIRN_STEP_SECTION of an object file or a library (querysteps.h).
QueryDescription readListedSteps(const std::string &section);

struct EmbedRequest
{
    struct ManifestFile
    {
        std::string type;
        std::string file;
    };
    std::string name;              // the name of the query; its library is "lib<name>.so"
    std::string description;       // an XML file, or the source code of `object`, which can have an XML file beside it
    std::vector<std::string> data; // become "DATA" 1, 2, ...
    std::vector<ManifestFile> manifest;
    std::string directory; // gets workunit.xml, resources.cpp and madefrom
    std::string object = {};
    std::string sources = {}; // a file with what the compiler has read, for OwnCode; empty: no "MADEFROM"
    std::string engine = {};  // the folder with the engine's sources
};
/// Returns warnings for the author, a line each.
std::string embedQuery(const EmbedRequest &request);
