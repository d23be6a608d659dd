#pragma once

#include "kzn/kznserver/pieces.h"

// What the readers of stored rows have in common. The rows are results of graphs, of runs or of workunits.

/// Factory of activities that have no input. `name` is the name of the kind in the message that reports an input.
class StoredRowsFactory : public SourceFactory<>
{
public:
    StoredRowsFactory(const ActivityNode &node, const char *name)
        : SourceFactory(node), graphId(node.graphId()), name(name)
    {
    }
    unsigned queryGraphId() const override { return graphId; }

    const unsigned graphId; // graph whose results are read, if the activity reads those of a graph

protected:
    const char *kindName() const override { return name; }

private:
    const char *const name;
};
