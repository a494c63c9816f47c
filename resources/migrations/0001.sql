-- Statements are separated by an empty line.

CREATE TABLE series (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  title text NOT NULL,
  description text DEFAULT '',
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE novels (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  title text NOT NULL,
  author text,
  tense text NOT NULL,
  language text NOT NULL,
  structure_mode text NOT NULL DEFAULT 'acts_chapters_scenes',
  pov text,
  series_index text,
  published_date text,
  series_id text REFERENCES series (id),
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE acts (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  title text NOT NULL,
  numerate integer,
  position integer NOT NULL DEFAULT 0,
  novel_id text NOT NULL REFERENCES novels (id),
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE chapters (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  title text NOT NULL,
  numerate integer,
  position integer NOT NULL DEFAULT 0,
  act_id text NOT NULL REFERENCES acts (id) ON DELETE CASCADE,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE scenes (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  subtitle text,
  summary text,
  content text,
  position integer NOT NULL DEFAULT 0,
  include_in_context integer,
  chapter_id text NOT NULL REFERENCES chapters (id) ON DELETE CASCADE,
  pov text,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE labels (
  id text PRIMARY KEY NOT NULL,
  label text NOT NULL,
  color text,
  position integer NOT NULL DEFAULT 0
);

CREATE TABLE novels_to_labels (
  novel_id text NOT NULL REFERENCES novels (id),
  label_id text NOT NULL REFERENCES labels (id),
  PRIMARY KEY (novel_id, label_id)
);

CREATE TABLE scenes_labels (
  scene_id text NOT NULL REFERENCES scenes (id) ON DELETE CASCADE,
  label_id text NOT NULL REFERENCES labels (id),
  state text NOT NULL DEFAULT 'active',
  PRIMARY KEY (scene_id, label_id)
);

CREATE TABLE languages (
  id text PRIMARY KEY NOT NULL,
  name text NOT NULL,
  position integer NOT NULL DEFAULT 0
);

CREATE TABLE notes (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  name text,
  favourite integer,
  content text,
  novel_id text REFERENCES novels (id) ON DELETE CASCADE,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE lore_groups (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  color text,
  name text,
  tags text NOT NULL DEFAULT '[]',
  novel_id text REFERENCES novels (id),
  series_id text REFERENCES series (id),
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE lore_entries (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  type text,
  color text,
  name text,
  description text,
  notes text,
  "aiVisibility" text NOT NULL DEFAULT 'visible',
  "promptInclusions" text NOT NULL DEFAULT '[]',
  aliases text NOT NULL DEFAULT '[]',
  tags text NOT NULL DEFAULT '[]',
  novel_id text REFERENCES novels (id),
  series_id text REFERENCES series (id),
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE lore_fields (
  id text PRIMARY KEY NOT NULL,
  state text NOT NULL DEFAULT 'active',
  name text NOT NULL,
  type text NOT NULL,
  ai_context text DEFAULT 'always',
  show_in_list integer,
  collects text NOT NULL DEFAULT '[]',
  novel_id text REFERENCES novels (id),
  series_id text REFERENCES series (id),
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE lore_field_select_options (
  id text PRIMARY KEY NOT NULL,
  label text NOT NULL,
  color text,
  position integer NOT NULL DEFAULT 0,
  state text NOT NULL DEFAULT 'active',
  lore_field_id text NOT NULL REFERENCES lore_fields (id) ON DELETE CASCADE,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE lore_entries_to_lore_fields (
  id text PRIMARY KEY NOT NULL,
  content text,
  lore_entry_id text NOT NULL REFERENCES lore_entries (id) ON DELETE CASCADE,
  lore_field_id text NOT NULL REFERENCES lore_fields (id) ON DELETE CASCADE,
  UNIQUE (lore_entry_id, lore_field_id)
);

CREATE TABLE lore_entries_relations (
  lore_entry_id text NOT NULL REFERENCES lore_entries (id),
  related_id text NOT NULL REFERENCES lore_entries (id),
  related_type text,
  PRIMARY KEY (lore_entry_id, related_id)
);

CREATE TABLE scenes_to_lore_entries (
  scene_id text NOT NULL REFERENCES scenes (id) ON DELETE CASCADE,
  lore_entry_id text NOT NULL REFERENCES lore_entries (id),
  state text NOT NULL DEFAULT 'active',
  PRIMARY KEY (scene_id, lore_entry_id)
);

CREATE TABLE lore_fields_to_options (
  lore_field_id text NOT NULL REFERENCES lore_fields (id),
  option_id text NOT NULL REFERENCES lore_field_select_options (id),
  PRIMARY KEY (lore_field_id, option_id)
);

CREATE TABLE lore_matches (
  id text PRIMARY KEY NOT NULL,
  scene_id text REFERENCES scenes (id) ON DELETE CASCADE,
  lore_entry_id text NOT NULL REFERENCES lore_entries (id) ON DELETE CASCADE,
  source_type text NOT NULL DEFAULT 'manuscript',
  source_id text NOT NULL,
  start_index integer NOT NULL,
  end_index integer NOT NULL,
  matched_text text NOT NULL,
  is_manual integer DEFAULT 0
);

CREATE TABLE scene_revisions (
  id text PRIMARY KEY NOT NULL,
  scene_id text NOT NULL REFERENCES scenes (id) ON DELETE CASCADE,
  novel_id text REFERENCES novels (id) ON DELETE CASCADE,
  source text NOT NULL DEFAULT 'auto',
  content_json text,
  content_text text NOT NULL,
  content_hash text NOT NULL,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE novel_revisions (
  id text PRIMARY KEY NOT NULL,
  novel_id text NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  source text NOT NULL DEFAULT 'manual',
  label text,
  structure_json text NOT NULL,
  scene_revision_map text NOT NULL,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE novel_preferences (
  novel_id text PRIMARY KEY NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  remember_view_position integer NOT NULL DEFAULT 1,
  outline_sidebar_open integer NOT NULL DEFAULT 1,
  format_settings text,
  auto_summary_settings text,
  spellcheck_settings text,
  export_settings text,
  dialogue_line_settings text,
  floater_settings text,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE novel_view_positions (
  id text PRIMARY KEY NOT NULL,
  novel_id text NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  entry_type text NOT NULL,
  entry_id text NOT NULL,
  scene_id text REFERENCES scenes (id) ON DELETE SET NULL,
  UNIQUE (novel_id)
);

CREATE TABLE undo_history (
  id text PRIMARY KEY NOT NULL,
  entity_type text NOT NULL,
  entity_id text NOT NULL,
  novel_id text,
  action_type text NOT NULL,
  before_json text,
  after_json text,
  description text,
  source text NOT NULL DEFAULT 'ui',
  group_id text,
  undone_at text,
  invalidated_at text,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE revisions (
  id text PRIMARY KEY NOT NULL,
  entity_id text NOT NULL,
  entity_type text NOT NULL,
  "fieldName" text NOT NULL,
  content text,
  date text NOT NULL DEFAULT current_timestamp,
  label text
);

CREATE TABLE prompt_library (
  id text PRIMARY KEY NOT NULL,
  library_id text NOT NULL UNIQUE,
  name text NOT NULL,
  description text,
  type text NOT NULL DEFAULT 'scene_beat_completion',
  category text NOT NULL DEFAULT 'general',
  nsfw integer NOT NULL DEFAULT 0,
  version integer NOT NULL DEFAULT 1,
  changelog text NOT NULL DEFAULT '',
  auto_add integer NOT NULL DEFAULT 0,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE prompt_library_inputs (
  id text PRIMARY KEY NOT NULL,
  prompt_library_id text NOT NULL REFERENCES prompt_library (id) ON DELETE CASCADE,
  position integer NOT NULL DEFAULT 0,
  key text,
  name text NOT NULL,
  description text,
  type text NOT NULL,
  required integer NOT NULL DEFAULT 0,
  allow_multiple integer NOT NULL DEFAULT 0,
  show_in_tweaker_only integer NOT NULL DEFAULT 0,
  settings text
);

CREATE TABLE prompt_library_messages (
  id text PRIMARY KEY NOT NULL,
  prompt_library_id text NOT NULL REFERENCES prompt_library (id) ON DELETE CASCADE,
  position integer NOT NULL DEFAULT 0,
  role text NOT NULL,
  content text NOT NULL
);

CREATE TABLE prompt_library_dependencies (
  id text PRIMARY KEY NOT NULL,
  prompt_library_id text NOT NULL REFERENCES prompt_library (id) ON DELETE CASCADE,
  dependency_prompt_library_id text NOT NULL REFERENCES prompt_library (id) ON DELETE CASCADE,
  position integer NOT NULL DEFAULT 0
);

CREATE TABLE prompts (
  id text PRIMARY KEY NOT NULL,
  name text NOT NULL,
  description text,
  type text NOT NULL DEFAULT 'scene_beat_completion',
  nsfw integer NOT NULL DEFAULT 0,
  library_prompt_id text REFERENCES prompt_library (id),
  library_prompt_version integer,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE prompt_inputs (
  id text PRIMARY KEY NOT NULL,
  prompt_id text NOT NULL REFERENCES prompts (id) ON DELETE CASCADE,
  position integer NOT NULL DEFAULT 0,
  key text,
  name text NOT NULL,
  description text,
  type text NOT NULL,
  required integer NOT NULL DEFAULT 0,
  allow_multiple integer NOT NULL DEFAULT 0,
  show_in_tweaker_only integer NOT NULL DEFAULT 0,
  settings text
);

CREATE TABLE prompt_messages (
  id text PRIMARY KEY NOT NULL,
  prompt_id text NOT NULL REFERENCES prompts (id) ON DELETE CASCADE,
  position integer NOT NULL DEFAULT 0,
  role text NOT NULL,
  content text NOT NULL
);

CREATE TABLE prompt_models (
  id text PRIMARY KEY NOT NULL,
  prompt_id text NOT NULL REFERENCES prompts (id) ON DELETE CASCADE,
  name text NOT NULL DEFAULT '',
  connection_id text NOT NULL REFERENCES llm_providers (id) ON DELETE CASCADE,
  model_id text,
  position integer NOT NULL DEFAULT 0,
  settings text NOT NULL DEFAULT '{}',
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE llm_providers (
  id text PRIMARY KEY NOT NULL,
  provider_key text NOT NULL,
  name text NOT NULL,
  position integer NOT NULL DEFAULT 0,
  enabled integer NOT NULL DEFAULT 1,
  enable_streaming integer NOT NULL DEFAULT 1,
  moderated integer NOT NULL DEFAULT 0,
  settings text NOT NULL DEFAULT '{}',
  host text,
  port text,
  url text,
  models_cache text,
  last_status text NOT NULL DEFAULT 'disconnected',
  last_tested_at text,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE llm_provider_model_overrides (
  id text PRIMARY KEY NOT NULL,
  provider_id text NOT NULL REFERENCES llm_providers (id) ON DELETE CASCADE,
  model_id text NOT NULL,
  overrides text NOT NULL DEFAULT '{}',
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp,
  UNIQUE (provider_id, model_id)
);

CREATE TABLE llm_provider_model_availability (
  id text PRIMARY KEY NOT NULL,
  provider_id text NOT NULL REFERENCES llm_providers (id) ON DELETE CASCADE,
  model_id text NOT NULL,
  enabled integer NOT NULL DEFAULT 0,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp,
  UNIQUE (provider_id, model_id)
);

CREATE TABLE chat_conversations (
  id text PRIMARY KEY NOT NULL,
  novel_id text REFERENCES novels (id) ON DELETE CASCADE,
  title text NOT NULL,
  user_renamed integer NOT NULL DEFAULT 0,
  kind text NOT NULL DEFAULT 'standard',
  character_lore_entry_id text REFERENCES lore_entries (id) ON DELETE SET NULL,
  prompt_id text,
  provider_connection_id text REFERENCES llm_providers (id) ON DELETE SET NULL,
  model_id text,
  summary text,
  active_branch_id text,
  permanent_attachments text NOT NULL DEFAULT '[]',
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE chat_branches (
  id text PRIMARY KEY NOT NULL,
  conversation_id text NOT NULL REFERENCES chat_conversations (id) ON DELETE CASCADE,
  parent_branch_id text,
  forked_from_message_id text,
  title text,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE chat_messages (
  id text PRIMARY KEY NOT NULL,
  conversation_id text NOT NULL REFERENCES chat_conversations (id) ON DELETE CASCADE,
  branch_id text NOT NULL REFERENCES chat_branches (id) ON DELETE CASCADE,
  role text NOT NULL,
  content text NOT NULL,
  tool_calls_json text,
  metadata_json text,
  is_stale integer NOT NULL DEFAULT 0,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE chat_message_attachments (
  id text PRIMARY KEY NOT NULL,
  message_id text NOT NULL REFERENCES chat_messages (id) ON DELETE CASCADE,
  type text NOT NULL,
  entity_id text NOT NULL,
  snapshot_json text
);

CREATE TABLE chat_tool_invocations (
  id text PRIMARY KEY NOT NULL,
  message_id text NOT NULL REFERENCES chat_messages (id) ON DELETE CASCADE,
  branch_id text NOT NULL REFERENCES chat_branches (id) ON DELETE CASCADE,
  tool_name text NOT NULL,
  args_json text,
  result_json text,
  status text NOT NULL,
  error text,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE novel_search_documents (
  id integer PRIMARY KEY AUTOINCREMENT,
  novel_id text NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  scene_id text NOT NULL REFERENCES scenes (id) ON DELETE CASCADE,
  scope text NOT NULL,
  text text NOT NULL,
  content_hash text NOT NULL,
  updated_at text NOT NULL DEFAULT current_timestamp,
  UNIQUE (scene_id, scope)
);

CREATE TABLE novel_search_index_meta (
  id integer PRIMARY KEY,
  version integer NOT NULL,
  status text NOT NULL,
  last_completed_at text,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE entity_search_documents (
  id integer PRIMARY KEY AUTOINCREMENT,
  document_key text NOT NULL,
  kind text NOT NULL,
  scope text NOT NULL,
  entity_id text NOT NULL,
  novel_id text REFERENCES novels (id) ON DELETE CASCADE,
  conversation_id text REFERENCES chat_conversations (id) ON DELETE CASCADE,
  message_id text REFERENCES chat_messages (id) ON DELETE CASCADE,
  branch_id text REFERENCES chat_branches (id) ON DELETE CASCADE,
  lore_field_id text REFERENCES lore_fields (id) ON DELETE CASCADE,
  text text NOT NULL,
  content_hash text NOT NULL,
  updated_at text NOT NULL DEFAULT current_timestamp,
  UNIQUE (document_key)
);

CREATE TABLE entity_search_index_meta (
  id integer PRIMARY KEY,
  version integer NOT NULL,
  status text NOT NULL,
  last_completed_at text,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE scene_text_checks (
  scene_id text PRIMARY KEY NOT NULL REFERENCES scenes (id) ON DELETE CASCADE,
  novel_id text NOT NULL,
  content_hash text NOT NULL,
  config_hash text NOT NULL,
  locale text NOT NULL DEFAULT 'en-US',
  level text NOT NULL DEFAULT 'picky',
  checked_at text NOT NULL DEFAULT current_timestamp,
  words text NOT NULL DEFAULT '{}',
  grammar_findings text NOT NULL DEFAULT '[]',
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp
);

CREATE TABLE ignored_grammar_occurrences (
  id text PRIMARY KEY NOT NULL,
  novel_id text NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  scene_id text NOT NULL REFERENCES scenes (id) ON DELETE CASCADE,
  surface text NOT NULL,
  rule_id text NOT NULL,
  matched_text text NOT NULL,
  prefix text NOT NULL,
  suffix text NOT NULL,
  created_at text NOT NULL DEFAULT current_timestamp,
  updated_at text NOT NULL DEFAULT current_timestamp,
  UNIQUE (scene_id, surface, rule_id, matched_text, prefix, suffix)
);

-- Every reference is found from the row it points to, so that a deletion reads no whole table.

CREATE INDEX novels_by_series ON novels (series_id);

CREATE INDEX acts_by_novel ON acts (novel_id, state, position);

CREATE INDEX chapters_by_act ON chapters (act_id, state, position);

CREATE INDEX scenes_by_chapter ON scenes (chapter_id, state, position);

CREATE INDEX novels_to_labels_by_label ON novels_to_labels (label_id);

CREATE INDEX scenes_labels_by_label ON scenes_labels (label_id);

CREATE INDEX notes_by_novel ON notes (novel_id);

CREATE INDEX lore_groups_by_novel ON lore_groups (novel_id);

CREATE INDEX lore_groups_by_series ON lore_groups (series_id);

CREATE INDEX lore_entries_by_novel ON lore_entries (novel_id);

CREATE INDEX lore_entries_by_series ON lore_entries (series_id);

CREATE INDEX lore_fields_by_novel ON lore_fields (novel_id);

CREATE INDEX lore_fields_by_series ON lore_fields (series_id);

CREATE INDEX lore_field_select_options_by_field ON lore_field_select_options (lore_field_id);

CREATE INDEX lore_field_values_by_field ON lore_entries_to_lore_fields (lore_field_id);

CREATE INDEX lore_relations_by_related ON lore_entries_relations (related_id);

CREATE INDEX scene_lore_by_entry ON scenes_to_lore_entries (lore_entry_id);

CREATE INDEX lore_fields_to_options_by_option ON lore_fields_to_options (option_id);

CREATE INDEX lore_matches_by_source ON lore_matches (source_id, source_type);

CREATE INDEX lore_matches_by_entry ON lore_matches (lore_entry_id);

CREATE INDEX lore_matches_by_scene ON lore_matches (scene_id);

-- Holds the hash too: the newest revision is known without reading its document.
CREATE INDEX scene_revisions_by_scene ON scene_revisions (scene_id, created_at, content_hash);

CREATE INDEX scene_revisions_by_novel ON scene_revisions (novel_id);

CREATE INDEX novel_revisions_by_novel ON novel_revisions (novel_id, created_at);

CREATE INDEX novel_view_positions_by_scene ON novel_view_positions (scene_id);

CREATE INDEX undo_history_by_time ON undo_history (created_at);

CREATE INDEX undo_history_by_novel ON undo_history (novel_id, created_at);

CREATE INDEX undo_history_by_scope ON undo_history (entity_id, entity_type, action_type, created_at);

CREATE INDEX undo_history_by_group ON undo_history (group_id) WHERE group_id IS NOT NULL;

CREATE INDEX undo_history_by_undo ON undo_history (undone_at) WHERE undone_at IS NOT NULL;

CREATE INDEX prompt_library_inputs_by_prompt ON prompt_library_inputs (prompt_library_id);

CREATE INDEX prompt_library_messages_by_prompt ON prompt_library_messages (prompt_library_id);

CREATE INDEX prompt_library_dependencies_by_prompt ON prompt_library_dependencies (prompt_library_id);

CREATE INDEX prompt_library_dependencies_by_dependency
  ON prompt_library_dependencies (dependency_prompt_library_id);

CREATE INDEX prompts_by_library_prompt ON prompts (library_prompt_id);

CREATE INDEX prompt_inputs_by_prompt ON prompt_inputs (prompt_id);

CREATE INDEX prompt_messages_by_prompt ON prompt_messages (prompt_id);

CREATE INDEX prompt_models_by_prompt ON prompt_models (prompt_id);

CREATE INDEX prompt_models_by_connection ON prompt_models (connection_id);

CREATE INDEX chat_conversations_by_novel ON chat_conversations (novel_id);

CREATE INDEX chat_conversations_by_character ON chat_conversations (character_lore_entry_id);

CREATE INDEX chat_conversations_by_connection ON chat_conversations (provider_connection_id);

CREATE INDEX chat_branches_by_conversation ON chat_branches (conversation_id);

CREATE INDEX chat_messages_by_conversation ON chat_messages (conversation_id, created_at);

CREATE INDEX chat_messages_by_branch ON chat_messages (branch_id, created_at);

CREATE INDEX chat_message_attachments_by_message ON chat_message_attachments (message_id);

CREATE INDEX chat_tool_invocations_by_message ON chat_tool_invocations (message_id);

CREATE INDEX chat_tool_invocations_by_branch ON chat_tool_invocations (branch_id);

CREATE INDEX novel_search_documents_by_novel ON novel_search_documents (novel_id);

CREATE INDEX entity_search_documents_by_entity ON entity_search_documents (entity_id);

CREATE INDEX entity_search_documents_by_novel ON entity_search_documents (novel_id);

CREATE INDEX entity_search_documents_by_conversation ON entity_search_documents (conversation_id);

CREATE INDEX entity_search_documents_by_message ON entity_search_documents (message_id);

CREATE INDEX entity_search_documents_by_branch ON entity_search_documents (branch_id);

CREATE INDEX entity_search_documents_by_field ON entity_search_documents (lore_field_id);

CREATE INDEX scene_text_checks_by_novel ON scene_text_checks (novel_id);

CREATE INDEX ignored_grammar_occurrences_by_novel ON ignored_grammar_occurrences (novel_id);

-- The full-text index holds no text of its own and follows every change of the documents, cascades included.

CREATE VIRTUAL TABLE entity_search_documents_fts USING fts5 (
  text,
  content = 'entity_search_documents',
  content_rowid = 'id'
);

CREATE TRIGGER entity_search_document_added AFTER INSERT ON entity_search_documents BEGIN
  INSERT INTO entity_search_documents_fts (rowid, text) VALUES (new.id, new.text);
END;

CREATE TRIGGER entity_search_document_removed AFTER DELETE ON entity_search_documents BEGIN
  INSERT INTO entity_search_documents_fts (entity_search_documents_fts, rowid, text)
  VALUES ('delete', old.id, old.text);
END;

CREATE TRIGGER entity_search_document_changed AFTER UPDATE OF text ON entity_search_documents BEGIN
  INSERT INTO entity_search_documents_fts (entity_search_documents_fts, rowid, text)
  VALUES ('delete', old.id, old.text);
  INSERT INTO entity_search_documents_fts (rowid, text) VALUES (new.id, new.text);
END;
