/**
 * Keeps how long the steps of a turn's preparation took. Agents in the cloud fill the same record,
 * and most of its fields do not apply to a desktop and stay null.
 */
import type { FirstTextResponseEvent } from "../../agent-rpc/records/first-text.ts";

const FIELDS = [
  "setup_rpc_metrics_group_ms",
  "setup_rpc_fetch_ms",
  "setup_rpc_fetch_cache_hit",
  "setup_sync_metrics_ms",
  "setup_sync_docs_ms",
  "setup_download_files_ms",
  "setup_download_files_count",
  "setup_report_context_ms",
  "setup_dag_cache_ms",
  "setup_duckdb_rehydrate_ms",
  "setup_duckdb_rehydrate_tables",
  "setup_notion_load_ms",
  "setup_message_convert_ms",
  "setup_first_turn_after_pod_start",
  "setup_startup_inputs_ms",
  "setup_cli_runtime_config_ms",
  "setup_connector_forced_skills_ms",
  "setup_tagged_dataset_hydrate_ms",
  "setup_mcp_connections_fetch_ms",
  "setup_opencode_model_create_ms",
  "opencode_write_config_ms",
  "opencode_symlink_skills_ms",
  "opencode_sync_custom_skills_ms",
  "opencode_copy_plugins_ms",
  "opencode_plugin_prebake_ms",
  "opencode_provider_construct_ms",
  "opencode_client_init_path",
  "opencode_get_client_ms",
  "opencode_sdk_import_ms",
  "opencode_subprocess_spawn_to_listening_ms",
  "opencode_existing_server_check_ms",
  "opencode_session_path",
  "opencode_session_get_ms",
  "opencode_session_create_ms",
  "opencode_session_create_timed_out",
  "opencode_plugin_deps_present_before",
  "opencode_plugin_install_observed",
  "opencode_seed_count",
  "opencode_seed_total_ms",
  "opencode_tool_outputs_materialize_ms",
  "opencode_tool_outputs_materialize_count",
  "opencode_version",
  "opencode_phase_residual_ms",
] as const;

export type SetupTimings = {
  -readonly [Field in (typeof FIELDS)[number]]: Exclude<FirstTextResponseEvent[Field], undefined>;
};

export function createSetupTimings(): SetupTimings {
  return Object.fromEntries(FIELDS.map((field) => [field, null])) as SetupTimings;
}

/** Returns the time of the preparation that was not spent in OpenCode's measured steps. */
export function setupResidualMs(setupMs: number, timings: SetupTimings): number | null {
  if (timings.opencode_client_init_path === null) return null;
  const explainedMs = [
    timings.opencode_get_client_ms,
    timings.opencode_session_get_ms,
    timings.opencode_session_create_ms,
    timings.opencode_seed_total_ms,
    timings.opencode_tool_outputs_materialize_ms,
  ].reduce((sum: number, stepMs) => sum + (stepMs ?? 0), 0);
  return Math.max(0, setupMs - explainedMs);
}
