#pragma once

// Helpers return these flags.

// Sorts
enum : unsigned
{
    TAFconstant = 1,
    TAFstable = 2,
    TAFunstable = 4,
    TAFspill = 8,
    TAFparallel = 16
};

// Aggregates
enum : unsigned
{
    TAForderedmerge = 1
};

// Quantiles
enum : unsigned
{
    TQFfirst = 1,
    TQFlast = 2,
    TQFsorted = 4,
    TQFlocalsorted = 8,
    TQFhasscore = 16,
    TQFhasrange = 32,
    TQFhasskew = 64,
    TQFdedup = 128,
    TQFunstable = 256,
    TQFvariabledivisions = 512,
    TQFneedtransform = 1024
};

// Dedup
enum : unsigned
{
    HDFwholerecord = 1,
    HDFcompareall = 2,
    HDFkeepleft = 4,
    HDFkeepbest = 8
};

// Rollup
enum : unsigned
{
    RFrolledismatchleft = 1
};

// N-way merge joins
enum : unsigned
{
    MJFkindmask = 15,
    MJFinner = 0,
    MJFleftonly = 1,
    MJFmofn = 2,
    MJFleftouter = 3,
    MJFtransform = 16,
    MJFdedup = 32,
    MJFhasrange = 64,
    MJFstepped = 128,
    MJFhasdistance = 256,
    MJFassertsorted = 512,
    MJFglobalcompare = 1024,
    MJFhasclearlow = 2048,
    MJFhaspartition = 4096
};

enum : unsigned // joins
{
    JFleftouter = 1,
    JFrightouter = 2,
    JFexclude = 4,
    JFleftonly = 5,
    JFrightonly = 6,
    JFtypemask = 7,
    JFfirst = 8,
    JFfirstleft = 0x10,
    JFfirstright = 0x20,
    JFtransformMaySkip = 0x80,
    JFfetchMayFilter = 0x100,
    JFmatchAbortLimitSkips = 0x200,
    JFonfail = 0x400,
    JFindexoptional = 0x800,
    JFslidingmatch = 0x1000,
    JFmatchrequired = 0x2000,
    JFmanylookup = 0x4000, // a lookup join finds all matches of a row; without this flag only the first
    JFparallel = 0x10000,
    JFcountmatchabortlimit = 0x80000,
    JFtransformmatchesleft = 0x200000,
    JFvarindexfilename = 0x400000,
    JFdynamicindexfilename = 0x800000,
    JFlimitedprefixjoin = 0x1000000,
    JFindexfromactivity = 0x2000000,
    JFsmart = 0x10000000,
    JFunstable = 0x20000000,
    JFnewfilters = 0x80000000
};

// Join transforms get these flags. They say which rows are real ones, not defaults.
enum : unsigned
{
    JTFmatchedleft = 1,
    JTFmatchedright = 2
};

enum : unsigned // files: VDX reads and writes, VDR reads, VDW writes
{
    VDXtemporary = 1,
    VDXgrouped = 2,
    VDXcompress = 4,
    VDXvarfilename = 8,
    VDXdynamicfilename = 0x10,
    VDXjobtemp = 0x40,
    VDRoptional = 0x100,
    VDRunsorted = 0x200,
    VDRkeyedlimitskips = 0x400,
    VDRkeyedlimitcreates = 0x800,
    VDRlimitskips = 0x1000,
    VDRlimitcreates = 0x2000,
    VDRxmlnoroot = 0x4000,
    VDRusexmlcontents = 0x8000,
    VDWextend = 0x100,
    VDWoverwrite = 0x200,
    VDWpersist = 0x400,
    VDWowned = 0x2000,
    VDWresult = 0x4000,
    VDWupdate = 0x10000,
    VDWnewcompress = 0x20000,
    VDWexpires = 0x100000,
    VDWrestricted = 0x200000,
    VDWnocompress = 0x400000
};

enum : unsigned // index reads
{
    VIRvarfilename = 8,
    VIRdynamicfilename = 0x10,
    VIRoptional = 0x100,
    VIRunordered = 0x200,
    VIRkeyedlimitskips = 0x400,
    VIRkeyedlimitcreates = 0x800,
    VIRlimitskips = 0x1000,
    VIRlimitcreates = 0x2000,
    VIRcountkeyedlimit = 0x10000,
    VIRunfilteredtransform = 0x20000,
    VIRnewfilters = 0x40000,
    VIRkeepsrows = 0x80000,  // each row that the field filters allow becomes an output row
    VIRcopiesrows = 0x100000 // output rows are equal to the index rows, so the transform need not be called
};

enum : unsigned // for a keyed join: which operations only copy a row, so that they need not be called
{
    KJcopiesinput = 1, // extractIndexReadInput
    KJcopiesfields = 2 // extractJoinFields, called with the row of the index
};

// Index writes
enum : unsigned
{
    VIWoverwrite = 1,
    VIWupdate = 0x20,
    VIWrowcompress = 0x80,
    VIWnolzwcompress = 0x100,
    VIWexpires = 0x1000,
    VIWmaxlength = 0x2000,
    VIWrestricted = 0x200000
};

// Fetches
enum : unsigned
{
    FFdatafileoptional = 1,
    FFvarfilename = 2,
    FFdynamicfilename = 4
};

// Results
enum : unsigned
{
    POFextend = 1,
    POFgrouped = 2,
    POFmaxsize = 4
};

// Prefetch project
enum : unsigned
{
    PPFparallel = 1,
    PPFsequential = 2,
    PPFnulltransform = 4
};

// Pipes
enum : unsigned
{
    VPFwritecsvtopipe = 1,
    VPFwritexmltopipe = 2,
    VPFreadcsvfrompipe = 4,
    VPFreadxmlfrompipe = 8,
    VPFreadusexmlcontents = 16,
    VPFreadnoroot = 32,
    VPFwritenoroot = 64,
    VPFrecreateeachrow = 256,
    VPFgroupeachrow = 512,
    VPFnofail = 1024
};

// Control ids of dependencies. Branches are numbered from 1.
enum : int
{
    WhenDefaultId = 0,
    WhenSuccessId = -1,
    WhenFailureId = -2,
    WhenParallelId = -3,
    WhenBeforeId = -4
};
