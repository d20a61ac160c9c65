/**
 * The tables and columns of the product's database that are not synced, as far as the mutators use
 * them.
 */
export const SERVER_TABLES = `
alter table report_items add layout jsonb;
alter table report_node_items add layout jsonb;
alter table report_versions add data_snapshot_id uuid;
alter table nodes add is_private boolean not null default false;
alter table node_runs add is_private boolean not null default false;
alter table metrics add foreign key (analytical_database_config_id) references analytical_database_configs;

create table activity_events (
  id text primary key, organization_id text not null, event_type text not null, actor_type text not null,
  actor_id text not null, subject_type text not null, subject_id text not null, payload jsonb not null
);
create table artifact_element_doc_activity (
  doc_id text primary key, organization_id text not null, last_edit_at timestamptz not null,
  pending_author_ids jsonb not null, pending_has_ai_edit boolean not null,
  created_at timestamptz not null, updated_at timestamptz not null
);
create table looker_dashboard_translation_targets (
  artifact_id uuid primary key, organization_id text not null, lifecycle_state text
);
create table managed_datasets (id uuid primary key, organization_id text not null, source_kind text);
create table report_flows (
  report_version_id uuid, flow_id uuid, organization_id text not null,
  primary key (report_version_id, flow_id)
);
create table data_snapshots (
  id uuid primary key default gen_random_uuid(), organization_id text not null,
  captured_at timestamptz not null, created_by text, source_type text not null, source_json jsonb not null
);
create table data_snapshot_binding_node_runs (
  data_snapshot_binding_id uuid, node_id uuid, organization_id text not null, node_run_id uuid,
  expected_cache_key text, pinned_version_id uuid not null, role text not null, status text not null,
  requested_by text, requested_at timestamptz not null, attached_by text, attached_at timestamptz,
  primary key (data_snapshot_binding_id, node_id)
);

create index on node_versions (node_id, version_ordinal);
create index on node_runs (version_id, created_at);
create index on dag_visualization_versions (visualization_id, version_ordinal);
create index on report_items (report_version_id);
create index on report_node_items (report_version_id);`;
