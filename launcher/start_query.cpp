// Runs one query that the command line names, and ends.
#include "kzn/kznmain/entry.h"

int main(int argc, const char **argv)
{
    int result = start_query(argc, argv);
    return result ? result : quirn_exit_status();
}
