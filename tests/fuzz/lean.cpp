// The address sanitizer's defaults suit programs that run once. A target makes and frees the same few blocks for each
// input: filling them, and keeping hundreds of megabytes of them aside, took most of its time.
extern "C" const char *__asan_default_options()
{
    return "max_malloc_fill_size=0:quarantine_size_mb=4:thread_local_quarantine_size_kb=64:malloc_context_size=5";
}
