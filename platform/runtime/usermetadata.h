#pragma once

#include "platform/core/refcount.h"

class IPropertyTree;
struct IHVundIndexWriteArg;

/// Puts the names and values that a query stores with an index into a tree "metadata". If there are none, it returns
/// false and does not change the tree.
bool buildUserMetadata(Owned<IPropertyTree> &metadata, IHVundIndexWriteArg &helper);
