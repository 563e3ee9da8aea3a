#include "client/protocol/commands.h"

#include <ctime>
#include <unordered_map>
#include <utility>

#include "client/base/system/codepage.h"
#include "client/protocol/metadata_record.h"
#include "client/protocol/raster_record.h"
#include "client/protocol/release_record.h"
#include "client/protocol/state_record.h"
#include "kob/raster_band.h"
#include "kob/raster_column.h"
#include "platform/sqlite/admin.h"
#include "platform/sqlite/deletes.h"
#include "platform/sqlite/extents.h"
#include "platform/sqlite/fulltext.h"
#include "platform/sqlite/generated_values.h"
#include "platform/sqlite/indexes.h"
#include "platform/sqlite/layer_statistics.h"
#include "platform/sqlite/layers.h"
#include "platform/sqlite/log_files.h"
#include "platform/sqlite/metadata.h"
#include "platform/sqlite/registry.h"
#include "platform/sqlite/release.h"
#include "platform/sqlite/session.h"
#include "platform/sqlite/shape_properties.h"
#include "platform/sqlite/spatial_indexes.h"
#include "platform/sqlite/spatial_references.h"
#include "platform/sqlite/sql_fragments.h"
#include "platform/sqlite/stream_settings.h"
#include "platform/sqlite/streams.h"
#include "platform/sqlite/table_columns.h"
#include "platform/sqlite/table_metadata.h"
#include "platform/sqlite/tables.h"
#include "platform/sqlite/transactions.h"
#include "platform/sqlite/versions.h"
#include "platform/sqlite/views.h"
#include "platform/sqlite/xml.h"

namespace kob::sqlite {
namespace {

constexpr int32_t kSqlite = 15;

// --- The connection ---

// From now on the client's release chooses the layouts, and texts travel in SCSU.
void take_client_release(Session& s) {
  const auto release = s.read<int32_t>();
  CH_set_release(s.channel(), release);
  s.check(CH_set_converter(s.channel(), nullptr, GXS_ucnv_open, GXS_ucnv_close, GXS_ucnv_fromWChars,
                           GXS_ucnv_toWChars));
}

void get_instance_release(Session& s) {
  s.write(GXE_SUCCESS);
  const GX_RELEASE release = server_release();
  s.check(CH_write_release(s.channel(), &release));
}

void has_engine_tables(Session& s) {
  s.read<int32_t>();
  s.answer(GXE_SUCCESS, int32_t{1});
}

void get_dbms_info(Session& s) {
  constexpr int64_t kNamesKeepTheirCase = int64_t{1} << 4, kSearchesText = int64_t{1} << 45;
  s.answer(GXE_SUCCESS, kSqlite, kNamesKeepTheirCase | kSearchesText);
}

// Whoever may open the file may do everything with it.
void is_administrator(Session& s) {
  s.write(int32_t{1});
}

void set_property(Session& s) {
  const std::u16string name = s.read_dynamic_text(), value = s.read_dynamic_text();
  if (name == u"GX_ALLOW_LOAD_EXTENSION") {
    // By SQL, too, since that is how clients do it.
    sqlite3_enable_load_extension(s.database.get(), value == u"TRUE");
  }
}

void get_server_time(Session& s) {
  s.write(static_cast<int32_t>(std::time(nullptr) & INT32_MAX));
}
void get_database_time(Session& s) {
  s.answer(GXE_SUCCESS, int64_t{std::time(nullptr)});
}
void get_dbms_version(Session& s) {
  s.write(sqlite_version().c_str());
}
void list_keywords(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{sqlite3_keyword_count()});
  for (int i = 0; i < sqlite3_keyword_count(); ++i) {
    const char* word = nullptr;
    int length = 0;
    sqlite3_keyword_name(i, &word, &length);
    s.write(std::u16string(word, word + length).c_str());
  }
}
// Clients name functions by numbers that mean nothing here.
void list_functions(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{0});
}
// Each session has a thread of its own.
void get_session_id(Session& s) {
  s.write(int32_t{gettid()});
}
void get_error_text(Session& s) {
  s.read<int32_t>();
  s.answer(GXE_NO_LOCALIZED_MESSAGES);
}
void list_databases(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{1}, u"main");
}
// Bare names of tables, and columns as table.column.
void get_naming_rules(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{0x21}, u"...");
}
void is_read_only(Session& s) {
  s.answer(GXE_SUCCESS, int32_t{s.database.is_read_only()});
}
void update_statistics(Session& s) {
  s.read_dynamic_text();
  s.answer(s.run("ANALYZE"));
}

// What SQLite said of the last command that failed. 0 when it had nothing to say.
void tell_error(Session& s) {
  s.write(s.error_status);
  if (!s.error_status) return;
  s.write(int32_t{s.error_number});
  s.write(s.error_message.substr(0, 500).c_str());
  s.write(u"");
}
void tell_stream_error(Session& s) {
  s.read<int32_t>();
  tell_error(s);
}

// --- Transactions ---

// SQLite knows one level: what a transaction reads never changes under it.
void get_isolation_level(Session& s) {
  constexpr int32_t kSerializable = 5;
  s.answer(GXE_SUCCESS, kSerializable);
}

// --- Refusals ---

// What SQLite has not, with the arguments that have to be taken all the same.
constexpr int32_t kNotSupported = GXE_DBMS_UNSUPPORTED;

template <class... Arguments>
void refuse(Session& s) {
  (s.read<Arguments>(), ...);
  s.answer(kNotSupported);
}
// What needs no work here.
template <class... Arguments>
void allow(Session& s) {
  (s.read<Arguments>(), ...);
  s.answer(GXE_SUCCESS);
}
template <class... Arguments>
void deny(Session& s) {
  (s.read<Arguments>(), ...);
  s.answer(GXE_SUCCESS, int32_t{0});
}
// One process, or all of them; and the password.
void refuse_termination(Session& s) {
  constexpr int32_t kOneProcess = 1;
  if (s.read<int32_t>() == kOneProcess) s.read<int32_t>();
  refuse<Text>(s);
}
void allow_applications(Session& s) {
  const auto count = s.read<int32_t>();
  std::vector<int32_t> ids(static_cast<size_t>(std::clamp(count, 0, 1000)));
  if (!ids.empty() && !s.is_lost())
    s.check(CH_read_long_array(s.channel(), ids.data(), static_cast<uint32_t>(ids.size())));
  s.answer(GXE_SUCCESS);
}
// A refused import tells what was wrong with the file.
void refuse_import(Session& s) {
  s.read_text();
  s.answer(kNotSupported);
  for (int i = 0; i < 3; ++i) s.write(u"");
}
void refuse_branch_session(Session& s) {
  GX_BRANCHSESSION session{};
  if (!s.is_lost()) s.check(CH_read_branch_session(s.channel(), &session));
  s.answer(kNotSupported);
}
void refuse_raster_column(Session& s) {
  GX_RASCOLINFO* column = nullptr;
  s.check(GX_rascolinfo_create(&column));
  if (!s.is_lost()) s.check(CH_read_rastercolumn(s.channel(), column));
  GX_rascolinfo_free(column);
  s.answer(kNotSupported);
}
void refuse_raster_band(Session& s) {
  GX_RASBANDINFO* band = nullptr;
  s.check(GX_rasbandinfo_create(&band));
  if (!s.is_lost()) s.check(read_band(s.channel(), *band));
  GX_rasbandinfo_free(band);
  s.answer(kNotSupported);
}
void refuse_locator(Session& s) {
  GX_LOCATORINFO locator{};
  if (!s.is_lost()) s.check(CH_read_locator(s.channel(), &locator));
  std::free(locator.properties);
  std::free(locator.values);
  s.answer(kNotSupported);
}
void find_no_locator(Session& s) {
  s.read_text();
  s.answer(GXE_LOCATOR_NOT_FOUND);
}
void list_no_locators(Session& s) {
  s.read_dynamic_text();
  s.answer(GXE_SUCCESS, int32_t{0});
}
// The server keeps no locks of layers: SQLite locks the file.
void refuse_area_lock(Session& s) {
  s.read_text();
  s.read_text();
  s.read<int32_t>();
  for (int i = 0; i < 4; ++i) s.read<double>();
  s.answer(kNotSupported);
}
using Serve = void (*)(Session&);

const std::unordered_map<Command, Serve>& commands() {
  static const std::unordered_map<Command, Serve> table = {
      {Command::GetConnectionError, tell_error},
      {Command::GetstreamError, tell_stream_error},
      {Command::TellServerClientRelease, take_client_release},
      {Command::ConnectionGetInstanceRelease, get_instance_release},
      {Command::ConnectionIsMVL, has_engine_tables},
      {Command::GetDbmsInfo, get_dbms_info},
      {Command::IsConnectionAdmin, is_administrator},
      {Command::SetConnectionProperty, set_property},
      {Command::GetServerTime, get_server_time},
      {Command::GetDatabaseTime, get_database_time},
      {Command::GetDbmsVersion, get_dbms_version},
      {Command::GetDbmsVersionString, get_dbms_version},
      {Command::GetDbmsResKeyword, list_keywords},
      {Command::GetDbmsFunction, list_functions},
      {Command::GetSessionId, get_session_id},
      {Command::GetConnectionErrorString, get_error_text},
      {Command::DatabaseList, list_databases},
      {Command::DatabaseUse, refuse<Text>},
      {Command::DbmsQualifyRules, get_naming_rules},
      {Command::IsDatabaseReadOnly, is_read_only},
      {Command::UpdateTableStats, update_statistics},
      {Command::BeginTransaction, begin_transaction},
      {Command::CommitTransaction, commit_transaction},
      {Command::RollbackTransaction, roll_back_transaction},
      {Command::SetAutoCommit, set_autocommit},
      {Command::GetAutoCommit, get_autocommit},
      {Command::GetCurrentIsolationLevel, get_isolation_level},
      {Command::SetIsolationLevel, refuse<int32_t>},
      {Command::IsIsolationAllowed, deny<int32_t>},
      {Command::RestorePrimarySession, refuse<>},
      {Command::ProcessTermntPriv, deny<>},
      {Command::IsPlexformConfigured, deny<>},
      {Command::AcquireConnection, allow<>},
      {Command::ReleaseConnection, allow<>},
      {Command::ServerTest, allow<>},
      {Command::DisableTLMCheck, allow<>},
      {Command::EnableTLMCheck, allow<>},
      {Command::ApplicationIdsSet, allow_applications},
      {Command::SetReplicaGuid, allow<Text>},
      {Command::ConnectionSetServiceOwner, allow<Text>},
      {Command::SetBranchSessionInfo, refuse_branch_session},
      {Command::DIZovaImport, refuse_import},
      {Command::CalculateFieldValue, refuse_calculation},
      {Command::EnableSchemaCache, allow<>},
      {Command::DisableSchemaCache, allow<>},
      {Command::DatabaseEditOperation, allow<int16_t>},
      {Command::ConnectionSetReadonly, refuse<int32_t>},
      {Command::CreateStream, create_stream},
      {Command::CloseStream, close_stream},
      {Command::DeleteStream, delete_stream},
      {Command::GetStreamSpec, get_stream_spec},
      {Command::SetStreamSpec, set_stream_spec},
      {Command::PrepareSql, prepare_sql},
      {Command::QueryLayer, query_with_info},
      {Command::QueryWithInfo, query_with_info},
      {Command::ExecuteSql, run_query},
      {Command::ExecuteSpatialQuery, run_query},
      {Command::TableCreate, create_table},
      {Command::TableDelete, delete_table},
      {Command::TableDescribe, describe_table},
      {Command::TableDeleteForce, delete_table_by_force},
      {Command::TableAddColumn, add_column},
      {Command::DbmsTableAddColumnWithMetadata, add_column_with_metadata},
      {Command::TableAlterColumn, alter_column},
      {Command::DbmsTableAlterColumnWithMetadata, alter_column_with_metadata},
      {Command::TableDropColumn, drop_column},
      {Command::TableRenameColumn, rename_column},
      {Command::TableGetColumnList, list_columns},
      {Command::DbmsTableMetadataGet, get_table_metadata},
      {Command::TableCreateView, create_view},
      {Command::DbmsTableGetViewDefinition, get_view_definition},
      {Command::DbmsViewGetBaseLyrName, get_base_layer},
      {Command::TableCreateIMVView, refuse<Text, Text>},
      {Command::TableDeleteIMVView, refuse<Text>},
      {Command::MaterializedViewCreate, refuse<Text, Text>},
      {Command::DbmsTableCreateWithMetadata, create_table_with_metadata},
      {Command::TableCreateLongIndex, create_index},
      {Command::TableCreateIndexes, create_indexes},
      {Command::TableDeleteIndex, delete_index},
      {Command::TableDescribeIndexes, describe_indexes},
      {Command::TableRebuildIndex, rebuild_indexes},
      {Command::TableCreateRecursiveIndexes, refuse<Text, int16_t>},
      {Command::TableDeleteRecursiveIndexes, refuse<Text, int16_t>},
      {Command::TableGetPermissions, get_permissions},
      {Command::TableGetUserPermissions, get_user_permissions},
      {Command::TableGrantAccess, grant_access},
      {Command::TableRevokeAccess, revoke_access},
      {Command::TableDuplicatePrivileges, duplicate_privileges},
      {Command::TableRename, rename_table},
      {Command::TableList, list_tables},
      {Command::TableListTables, list_tables_with_shapes},
      {Command::TableGetLocator, list_locators},
      {Command::GetPaginationSupport, get_paging},
      {Command::GetPaginationSql, get_page_clause},
      {Command::GetSpatialFilterSql, refuse_spatial_filter},
      {Command::GetEntityFilterSql, refuse_entity_filter},
      {Command::GetSRIDShapeTypeFilterSql, refuse_srid_filter},
      {Command::GetOidHashSql, refuse_hash},
      {Command::GenerateSpatialAnalysisSql, refuse_analysis},
      {Command::GenerateSpatialJoinSql, refuse_join},
      {Command::MaterializeSpatialAnalysisSql, refuse_materializing},
      {Command::QueryGetShapeType, get_query_properties},
      {Command::SDOQueryGetShapeProps, refuse<Text, int32_t>},
      {Command::TableGetShapeType, get_table_properties},
      {Command::TableGetCoordref, get_table_coordref},
      {Command::TableGetComment, get_comment},
      {Command::TableSetComment, set_comment},
      {Command::TableClearCaches, clear_caches},
      {Command::StreamSetState, set_state},
      {Command::StreamSetBranchMoment, set_branch_moment},
      {Command::SetSridFilter, set_srid_filter},
      {Command::SetLogFile, set_result_log},
      {Command::StreamSetCoordref, set_column_coordref},
      {Command::StreamSetShpDims, refuse_dimensions},
      {Command::QueryLogfile, query_log},
      {Command::QueryUsingPredefined, refuse_predefined_query},
      {Command::QueryArchiveDifferences, refuse_archive_query},
      {Command::QueryRowidByUuid, log_rows_by_uuid},
      {Command::QueryRowidByUuidArray, list_rows_by_uuid},
      {Command::SetSpatialConstraints, set_spatial_constraints},
      {Command::LayerCreate, create_layer},
      {Command::LayerAlter, alter_layer},
      {Command::LayerDelete, delete_layer},
      {Command::GetFeatureType, get_layer_by_id},
      {Command::GetAllFeatureTypes, list_layers},
      {Command::LayersTableLastModified, get_layers_stamp},
      {Command::MigrateGeometryStorage, migrate_layer},
      {Command::LayerGetEnvelope, get_layer_extent},
      {Command::GetEnvelopeByLog, get_log_extent},
      {Command::StreamCalcLayerEnvelope, get_stream_extent},
      {Command::QueryGetEnvelope, get_query_extent},
      {Command::TableGetEnvelope, get_table_extent},
      {Command::TableGetSpatEnvelope, get_selection_extent},
      {Command::TableSetStoredEnvelope, store_extent},
      {Command::TableClearStoredEnvelope, clear_extent},
      {Command::GetFeatureTypeByName, get_layer},
      {Command::NextBuffer, next_block},
      {Command::SendBlob, send_object},
      {Command::FetchRow, fetch_row},
      {Command::InsertTable, insert_table},
      {Command::UpdateTable, update_table},
      {Command::UpdateRow, update_row},
      {Command::SetRow, set_row},
      {Command::DeleteRow, delete_row},
      {Command::ExecuteInsertTable, insert_row},
      {Command::ExecuteUpdateRow, update_row_by_id},
      {Command::ExecuteUpdateTable, update_rows},
      {Command::SetWriteMode, set_write_mode},
      {Command::FlushBufferedWrites, flush_rows},
      {Command::RegistrationCreate, create_registration},
      {Command::RegistrationAlter, alter_registration},
      {Command::RegistrationDelete, delete_registration},
      {Command::RegistrationGetByName, get_registration},
      {Command::RegistrationGetById, get_registration_by_id},
      {Command::RegistrationGetList, list_registrations},
      {Command::RegistrationGetDiffList, list_differing_registrations},
      {Command::RegistrationGetDependentTab, list_dependent_tables},
      {Command::RegistrationGetModList, refuse<int32_t>},
      {Command::RegistrationMakeSingleVersion, make_single_version},
      {Command::RowIdsGetRange, reserve_row_ids},
      {Command::RowIdsReturnRange, return_row_ids},
      {Command::SpatialRefCreate, create_spatial_reference},
      {Command::SpatialRefAlter, alter_spatial_reference},
      {Command::SpatialRefDelete, delete_spatial_reference},
      {Command::SpatialRefGetInfo, get_spatial_reference},
      {Command::SpatialRefGetInfoList, list_spatial_references},
      {Command::GetSrText, get_spatial_reference_text},
      {Command::GetValidSrid, get_valid_srid},
      {Command::TerminateProcess, refuse_termination},
      {Command::DIZovaExport, refuse<Text>},
      {Command::TableSchemaAlter, refuse<Text, Text>},
      {Command::ConvertBinaryLayer, refuse<Text, Text, int32_t>},
      {Command::ConvertBinaryTable, refuse<Text, int32_t>},
      {Command::BranchGetById, refuse<int32_t>},
      {Command::LocatorGetInfoById, refuse<int32_t>},
      // Rows deleted or updated many at a time
      {Command::SetBulkCopyMode, set_copy_mode},
      {Command::StreamGetCoordref, get_column_coordref},
      {Command::UpdateOrdered, update_ordered},
      {Command::StreamDeleteByIds, delete_by_ids},
      {Command::StreamSyncDeleteByIds, delete_by_ids},
      {Command::StreamDeleteWhere, delete_where},
      {Command::StreamDeleteTable, define_deletion},
      {Command::ExecuteDeleteTable, run_deletion},
      {Command::StreamCopyStateRows, refuse_ids},
      {Command::StreamRestoreRows, refuse_ids},
      {Command::StreamRestoreRowsFromLineageByRowid, refuse_ids},
      {Command::StreamDeleteTableByLogfile, define_log_deletion},
      {Command::StreamUpdateTableByLogfile, update_log_rows},
      {Command::StreamUpdateBranchByLogfile, refuse_branch_update},
      {Command::UpdateSdoDimTable, refuse_text_of_stream},
      {Command::GetLastAincrId, get_last_generated_id},
      // Rasters
      {Command::RasterColumnDelete, refuse<Text, Text, int32_t>},
      {Command::RasterColumnGetById, refuse<int32_t>},
      {Command::RasterColumnGetByName, refuse<Text, Text>},
      {Command::RasterColumnGetList, deny<>},
      {Command::RasterColumnCreate, refuse_raster_column},
      {Command::RasterColumnAlter, refuse_raster_column},
      {Command::MigrateRasterStorage, refuse<Text, Text, Text>},
      {Command::RasterBandCreate, refuse_raster_band},
      {Command::RasterBandAlter, refuse_raster_band},
      {Command::RasterBandDelete, refuse<int32_t, int32_t>},
      {Command::RasterBandGetById, refuse<int32_t, int32_t>},
      {Command::RasterGetById, refuse<int32_t, int32_t>},
      {Command::RasterBandGetList, refuse<int32_t, int32_t>},
      {Command::RasterBandGetObject, refuse<int32_t, int32_t, int32_t, int32_t>},
      {Command::RasterAddBand, refuse<int32_t, int32_t, int32_t>},
      {Command::RasterDropBand, refuse<int32_t, int32_t, int32_t>},
      // Ids by the name of their table
      {Command::RowIdsGetRangeByName, reserve_named_ids},
      {Command::RowIdsReturnRangeByName, return_named_ids},
      {Command::GetNextAincrId, get_next_counted},
      {Command::TableSetAutoIncrement, set_counting},
      {Command::TablePopulateUUIDColumn, fill_uuids},
      // Spatial indexes by their column, full-text indexes
      {Command::DbmsTableCreateSidx, create_spatial_index},
      {Command::TableCreateSpatialIndexWithInfo, create_described_spatial_index},
      {Command::TableDescribeSpatialIndex, describe_spatial_index},
      {Command::DbmsTableRebuildSidx, rebuild_spatial_index},
      {Command::TableDropSpatialIndex, refuse<Text, Text>},
      {Command::TableAlterSpatialIndex, refuse<Text, Text, int32_t>},
      {Command::TableCreateFulltextIndex, create_fulltext_index},
      {Command::TableDeleteFulltextIndex, delete_fulltext_index},
      {Command::TableDescribeFulltextIndexedColumns, list_fulltext_columns},
      {Command::TableDescribeFulltextIndexes, describe_fulltext_indexes},
      {Command::TableGetFulltextSql, get_fulltext_sql},
      {Command::FulltextCatalogCreate, allow<Text, Text>},
      {Command::FulltextCatalogList, deny<>},
      // XML, sets of keys, other storage
      {Command::XmlColumnCreate, refuse_xml_column},
      {Command::XmlColumnAlter, refuse_xml_column},
      {Command::XmlColumnDelete, refuse<Text, Text>},
      {Command::XmlColumnGetInfo, refuse<Text, Text>},
      {Command::XmlIndexCreate, refuse_xml_index},
      {Command::XmlIndexAlter, refuse_xml_index},
      {Command::XmlIndexDelete, refuse<Text>},
      {Command::XmlIndexGetByName, refuse<Text>},
      {Command::XmlIndexGetList, deny<>},
      {Command::XmlIndexUpdTextIndex, refuse<Text, Text>},
      {Command::GenerateXmlIndexFromDoc, refuse_xml_analysis},
      {Command::XmlGetTagConflicts, refuse_xml_analysis},
      {Command::XmlSchemaCreateKOB, refuse_xml_schema},
      {Command::XmlSchemaGetInfo, refuse<Text>},
      {Command::XmlSchemaDelete, refuse<Text, int32_t>},
      {Command::KeysettableCreate, refuse<>},
      {Command::KeysettableRemove, refuse<Text>},
      {Command::KeysettableGetKeysetID, refuse<>},
      {Command::KeysettableDeleteKeyset, refuse<int32_t>},
      {Command::MigrateAttributeBinaryStorage, refuse<Text, Text, Text>},
      // Metadata entries, log files
      {Command::TableMetadataAdd, add_table_metadata},
      {Command::TableMetadataAlter, alter_table_metadata},
      {Command::TableMetadataDelete, delete_table_metadata},
      {Command::TableMetadataDeleteWhere, delete_table_metadata_where},
      {Command::TableMetadataGetList, list_table_metadata},
      {Command::MetadataGetById, get_metadata_by_id},
      {Command::MetadataGetList, list_metadata},
      {Command::ConnectionInstanceMetadataAdd, add_instance_metadata},
      {Command::ConnectionInstanceMetadataAlter, alter_instance_metadata},
      {Command::ConnectionInstanceMetadataDelete, delete_instance_metadata},
      {Command::OpenLog, open_log_by_name},
      {Command::LogOpenByLoginfo, open_log_by_info},
      {Command::CloseLog, close_log},
      {Command::LogCreate, create_log},
      {Command::LogAlter, alter_log},
      {Command::DeleteLog, delete_log},
      {Command::CopyLog, copy_log},
      {Command::CombineLogs, combine_logs},
      {Command::SortLog, sort_log},
      {Command::SetLogType, set_log_type},
      {Command::MakeLogName, make_log_name},
      {Command::LogCount, count_open_log},
      {Command::LogCountIds, count_log},
      {Command::LogGetOpenLoginfo, get_open_log},
      {Command::LogGetByName, get_log},
      {Command::LogGetByOwner, list_logs},
      {Command::LogGetByTable, list_logs_of_table},
      {Command::LogId, add_log_id},
      {Command::LogIdList, add_log_ids},
      {Command::LogDeleteIdList, delete_log_ids},
      {Command::LogGetIdList, get_log_ids},
      {Command::LogAdduuidList, add_log_uuids},
      {Command::LogDeleteuuidList, delete_log_uuids},
      {Command::LogGetuuidList, get_log_uuids},
      {Command::LogGrantAccess, allow<Text, Text>},
      {Command::LogRevokeAccess, refuse<Text, Text>},
      {Command::LogCreateSysTables, create_log_tables},
      // Locators, locks and statistics of layers
      {Command::LocatorCreate, refuse_locator},
      {Command::LocatorAlter, refuse_locator},
      {Command::LocatorDelete, refuse<int32_t>},
      {Command::LocatorGetInfo, find_no_locator},
      {Command::LocatorGetInfoList, list_no_locators},
      {Command::LockFeatureType, refuse<Text, Text, int32_t>},
      {Command::LockFeatureTypeArea, refuse_area_lock},
      {Command::ModifyAreaLock, refuse_area_lock},
      {Command::FreeLock, refuse<Text, Text>},
      {Command::FreeAllLocks, allow<>},
      {Command::GetLayerLocks, deny<Text, Text>},
      {Command::LayerGrantAccess, allow<Text, Text, int32_t, int32_t, Text>},
      {Command::LayerRevokeAccess, refuse<Text, Text, int32_t, Text>},
      {Command::LayerStatistics, count_layer},
      {Command::LayerSiStatistics, count_index},
      {Command::StreamCalcLayerStats, count_query},
      {Command::StreamCalcExtentStats, count_extents},
      {Command::LayerShapeAttributeName, refuse<>},
      {Command::LayerShapeAttrNameResolve, refuse<Text, Text, int32_t>},
      // What administrators ask
      {Command::TableSvrConfigGetInfo, get_configuration},
      {Command::TableSvrConfigAlter, alter_configuration},
      {Command::SessionSvrConfigGetInfo, get_session_configuration},
      {Command::SessionSvrConfigAlter, alter_session_configuration},
      {Command::TableDIZovaGetInfo, list_no_storage},
      {Command::TableDIZovaAlter, refuse_storage},
      {Command::TableDIZovaGetKeywords, list_no_storage_names},
      {Command::TableDIZovaGetParams, list_no_storage_names},
      {Command::TableDIZovaDeleteData, refuse_storage_deletion},
      {Command::GetAllLayerLocks, refuse},
      {Command::GetAllObjectLocks, refuse},
      {Command::GetAllStateLocks, refuse},
      {Command::GetAllTableLocks, refuse},
      {Command::GetAllUserStatistics, refuse},
      {Command::GetAllUsersList, refuse},
      {Command::GetAllVersionLocks, refuse},
      {Command::GetInstanceStatus, refuse},
      {Command::InstanceControl, refuse<int32_t>},
      {Command::InstanceGetList, refuse},
      // States, versions, branches, archives and their locks
      {Command::StateGet, get_state},
      {Command::StateGetList, list_nothing<DynamicText>},
      {Command::StateCompressTree, compress_states},
      {Command::StateTreeGetCompressInfo, refuse_with<kNotSupported, int32_t>},
      {Command::StateOpen, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
      {Command::StateClose, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
      {Command::StateDelete, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
      {Command::StateUnlock, refuse_with<GXE_STATE_NOT_FOUND, int64_t>},
      {Command::StateLock, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int32_t>},
      {Command::StateSaveToBase, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int32_t>},
      {Command::StateCreate, refuse_with<kNotSupported, int64_t, GX_STATEINFO>},
      {Command::StateNewEdit, refuse_with<kNotSupported, int64_t, GX_STATEINFO>},
      {Command::StateMerge, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int64_t>},
      {Command::StateDeleteLayer, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int64_t>},
      {Command::StateTrimTree, refuse_with<GXE_STATE_NOT_FOUND, int64_t, int64_t>},
      {Command::StateArchiveTables, refuse_with<kNotSupported, int64_t, int64_t>},
      {Command::VersionCreate, refuse_with<kNotSupported, GX_VERSIONINFO, int16_t>},
      {Command::VersionCreateInTrans, refuse_with<kNotSupported, GX_VERSIONINFO, int16_t>},
      {Command::VersionAlter, refuse_with<GXE_VERSION_NOT_FOUND, GX_VERSIONINFO>},
      {Command::VersionChangeState, refuse_with<GXE_VERSION_NOT_FOUND, GX_VERSIONINFO, int64_t>},
      {Command::VersionChangeStateInTrans,
       refuse_with<GXE_VERSION_NOT_FOUND, GX_VERSIONINFO, int64_t>},
      {Command::VersionDelete, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
      {Command::VersionRename, refuse_with<GXE_VERSION_NOT_FOUND, Text, Text>},
      {Command::VersionGet, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
      {Command::VersionGetById, refuse_with<GXE_VERSION_NOT_FOUND, int32_t>},
      {Command::VersionGetList, list_nothing<DynamicText>},
      {Command::VersionLock, refuse_with<GXE_VERSION_NOT_FOUND, Text, int16_t>},
      {Command::VersionUnlock, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
      {Command::VersionGetLocks, refuse_with<GXE_VERSION_NOT_FOUND, Text>},
      {Command::BranchCreate, refuse_with<kNotSupported, GX_BRANCHINFO>},
      {Command::BranchAlter, refuse_with<kNotSupported, GX_BRANCHINFO>},
      {Command::BranchDelete, refuse_with<kNotSupported, GX_BRANCHINFO>},
      {Command::BranchRename, refuse_with<kNotSupported, GX_BRANCHINFO, Text>},
      {Command::BranchChangeOwner, refuse_with<kNotSupported, GX_BRANCHINFO, Text>},
      {Command::BranchChangeMoment, refuse_with<kNotSupported, GX_BRANCHINFO, double>},
      {Command::BranchReconcile, refuse_with<kNotSupported, GX_BRANCHINFO, double>},
      {Command::BranchDeleteForwardEdits, refuse_with<kNotSupported, GX_BRANCHINFO, double>},
      {Command::BranchTrim, refuse_with<kNotSupported, GX_BRANCHINFO, double>},
      {Command::BranchSetValidationMoment, refuse_with<kNotSupported, GX_BRANCHINFO, double>},
      {Command::BranchUpdateAncestorMoment, refuse_with<kNotSupported, GX_BRANCHINFO, double>},
      {Command::BranchSynchronize,
       refuse_with<kNotSupported, GX_BRANCHINFO, double, double, int16_t>},
      {Command::BranchPostRows, post_to_branch},
      {Command::BranchGet, refuse_with<GXE_BRANCH_NOT_FOUND, Text, Text>},
      {Command::BranchGetList, list_nothing<DynamicText>},
      {Command::ArchiveCreate, refuse_with<kNotSupported, GX_ARCHIVEINFO>},
      {Command::ArchiveAlter, refuse_with<kNotSupported, GX_ARCHIVEINFO>},
      {Command::ArchiveDelete, refuse_with<kNotSupported, Text, int32_t>},
      {Command::ArchiveGetByArchivingTable, refuse_with<kNotSupported, Text>},
      {Command::ArchiveGetByHistoryTable, refuse_with<kNotSupported, Text>},
      {Command::ArchiveDifferencesInit, begin_archive_differences},
      {Command::SetArchiveEditTime, refuse_with<kNotSupported, int32_t, Text, double>},
      {Command::GetArchiveEditTime, refuse_with<kNotSupported, int32_t, Text>},
      {Command::ArchiveImportEdit, refuse_with<kNotSupported, int32_t>},
      {Command::ArchiveImportError, refuse_with<kNotSupported, int32_t>},
      {Command::ArchiveErrorNext, refuse_with<kNotSupported, int32_t>},
      {Command::ObjectLockLock, refuse_with<kNotSupported, GX_OBJECTLOCKINFO, int16_t>},
      {Command::ObjectLockUnlock, refuse_with<kNotSupported, GX_OBJECTLOCKINFO>},
      {Command::ObjectLockGetList, list_nothing<GX_OBJECTLOCKINFO>},
      {Command::MBTableAlter, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, GX_MULTIBRANCHTABLE>},
      {Command::MBTableGetById, refuse_with<GXE_TABLE_NOT_MULTIBRANCH, int32_t>},
  };
  return table;
}

}  // namespace

bool serve(Session& session, int32_t command) {
  const auto found = commands().find(static_cast<Command>(command));
  if (found == commands().end()) return false;
  serve_within_transaction(session, found->first, found->second);
  return true;
}

}  // namespace kob::sqlite
