// It lies below, for all folders.
#include "client/base/system/table_name_checks.h"
