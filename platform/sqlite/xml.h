// SQLite keeps XML documents as texts. It has neither indexes of their tags nor schemas for them:
// these commands are refused, with what comes with them.
#ifndef KOB_PLATFORM_SQLITE_XML_H_
#define KOB_PLATFORM_SQLITE_XML_H_

#include "platform/sqlite/session.h"

namespace kob::sqlite {

void refuse_xml_column(Session& s);
void refuse_xml_index(Session& s);
void refuse_xml_analysis(Session& s);  // of a document, for an index
void refuse_xml_schema(Session& s);

}  // namespace kob::sqlite

#endif  // KOB_PLATFORM_SQLITE_XML_H_
