#pragma once

#include "platform/core/refcount.h"

class IPropertyTree;
struct IHVundIndexWriteArg;

/// The name and value pairs that a query stores with an index, as the elements of a tree "metadata". Without pairs:
/// false, and the tree is untouched.
bool buildUserMetadata(Owned<IPropertyTree> &metadata, IHVundIndexWriteArg &helper);
