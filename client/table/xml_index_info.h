// Descriptions of XML indexes within other records.
#ifndef KOB_CLIENT_TABLE_XML_INDEX_INFO_H_
#define KOB_CLIENT_TABLE_XML_INDEX_INFO_H_

#include "kob/xml_index.h"

// Copies with all tags. Without memory the target has none.
int32_t GXS_xmlindexinfo_copy(const GX_XMLINDEXINFO* source, GX_XMLINDEXINFO* target);

namespace kob {

void drop_tags(GX_XMLINDEXINFO* index);
// Pointers and records in one block, which free() gives back; null without memory. The records are
// live and empty.
GX_XMLTAGINFO** new_tag_array(int32_t count);

}  // namespace kob

#endif  // KOB_CLIENT_TABLE_XML_INDEX_INFO_H_
