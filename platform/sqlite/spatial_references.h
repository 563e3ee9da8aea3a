// The commands on spatial references. They are kept in the table kob_spatial_references.
#ifndef KOB_PLATFORM_SQLITE_SPATIAL_REFERENCES_H_
#define KOB_PLATFORM_SQLITE_SPATIAL_REFERENCES_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void create_spatial_reference(Session& s);
void alter_spatial_reference(Session& s);
void delete_spatial_reference(Session& s);
void get_spatial_reference(Session& s);
void list_spatial_references(Session& s);
void get_spatial_reference_text(Session& s);
void get_valid_srid(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_SPATIAL_REFERENCES_H_
