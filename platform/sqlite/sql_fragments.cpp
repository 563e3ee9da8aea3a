// Pieces of SQL for clients that write their own statements.
#include <cstdlib>

#include "client/connection/server_programs.h"
#include "client/protocol/analysis_record.h"
#include "platform/sqlite/commands.h"

namespace kob::sqlite {
namespace {

void refuse(Session& s) {
  s.answer(GXE_DBMS_UNSUPPORTED);
}
void skip_numbers(Session& s, int count) {
  for (; count > 0; --count) s.read<int32_t>();
}

// Takes a record off the channel with all that it owns.
template <class Info, class Read, class Free>
void refuse_record(Session& s, Read&& read, Free&& free_record) {
  auto* info = static_cast<Info*>(std::calloc(1, sizeof(Info)));
  if (!info) return s.check(GXE_OUT_OF_MEMORY);
  if (!s.is_lost()) s.check(read(s.channel(), info));
  free_record(info);
  refuse(s);
}

}  // namespace

void get_paging(Session& s) {
  s.write(int32_t{1});
}
// The client has put the order in front of it.
void get_page_clause(Session& s) {
  s.read_text();
  s.answer(GXE_SUCCESS, u" LIMIT ? OFFSET ? ");
}

void refuse_spatial_filter(Session& s) {
  constexpr int32_t kRelation = 8;
  s.read_text();
  s.read<int32_t>();
  if (s.read<int32_t>() == kRelation) s.read_text();
  refuse(s);
}
void refuse_entity_filter(Session& s) {
  s.read_text();
  skip_numbers(s, 2);
  refuse(s);
}
void refuse_srid_filter(Session& s) {
  s.read_text();
  skip_numbers(s, 3);
  refuse(s);
}
void refuse_hash(Session& s) {
  for (int16_t left = s.read<int16_t>(); left > 0 && !s.is_lost(); --left) s.read_dynamic_text();
  refuse(s);
}
void refuse_analysis(Session& s) {
  refuse_record<GX_DBANALYSISINFO>(s, CH_read_dbanalysis_info, GXS_free_dbanalysisinfo_struct);
}
void refuse_join(Session& s) {
  refuse_record<GX_DBSPATIALJOININFO>(s, CH_read_dbspatialjoin_info,
                                      GXS_free_db_spatialjoininfo_struct);
}
void refuse_calculation(Session& s) {
  refuse_record<GX_DBCALCULATEFIELDINFO>(s, CH_read_dbcalculatefield_info,
                                         GXS_free_db_calculatefieldinfo_struct);
}
void refuse_materializing(Session& s) {
  s.read_dynamic_text();
  s.read_text();
  s.read<int16_t>();
  refuse(s);
}

const Commands kCommands = {
    {Command::CalculateFieldValue, refuse_calculation},
    {Command::GetPaginationSupport, get_paging},
    {Command::GetPaginationSql, get_page_clause},
    {Command::GetSpatialFilterSql, refuse_spatial_filter},
    {Command::GetEntityFilterSql, refuse_entity_filter},
    {Command::GetSRIDShapeTypeFilterSql, refuse_srid_filter},
    {Command::GetOidHashSql, refuse_hash},
    {Command::GenerateSpatialAnalysisSql, refuse_analysis},
    {Command::GenerateSpatialJoinSql, refuse_join},
    {Command::MaterializeSpatialAnalysisSql, refuse_materializing},
};

}  // namespace kob::sqlite
