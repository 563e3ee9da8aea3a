/*
 * kob: geographic data in an ordinary relational database. This header brings the whole interface;
 * each header under kob/ can be included alone.
 */
#ifndef KOB_H
#define KOB_H

#include "kob/coordref.h"
#include "kob/error.h"
#include "kob/shape.h"
#include "kob/types.h"

#endif
