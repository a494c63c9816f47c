-- What each step of the history has done to the rows of the story.

CREATE TABLE undo_rows (
  step_id text NOT NULL REFERENCES undo_history (id) ON DELETE CASCADE,
  table_name text NOT NULL,
  row_key text NOT NULL,
  before_json text,
  after_json text,
  stands integer NOT NULL DEFAULT 1,
  PRIMARY KEY (step_id, table_name, row_key)
);

-- Of the steps until now some tell by themselves what they have changed. The others can be read, but not undone any more.

CREATE TEMP VIEW told_steps AS
SELECT id, entity_type, entity_id, action_type, after_json new,
  iif(action_type LIKE '%.create', '{"state":"deleted"}', before_json) old
FROM main.undo_history
WHERE json_valid(after_json) AND (json_valid(before_json) OR action_type LIKE '%.create');

INSERT INTO undo_rows (step_id, table_name, row_key, before_json, after_json)
SELECT id, entity_type || 's', json_array(entity_id), old, new
FROM told_steps
WHERE action_type IN (
  'act.rename', 'act.create', 'act.delete', 'chapter.rename', 'chapter.create', 'chapter.delete', 'scene.summary',
  'scene.subtitle', 'scene.create', 'scene.delete', 'note.rename', 'note.create', 'note.delete'
);

INSERT OR IGNORE INTO undo_rows (step_id, table_name, row_key, before_json, after_json)
SELECT told_steps.id, replace(action_type, '.reorder', 's'), json_array(was.value),
  json_object('position', was.key + 1), json_object('position', now.key + 1)
FROM told_steps, json_each(old, '$.order') was JOIN json_each(new, '$.order') now ON now.value = was.value
WHERE action_type IN ('act.reorder', 'chapter.reorder', 'scene.reorder') AND now.key <> was.key;

DROP VIEW told_steps;

INSERT INTO undo_rows (step_id, table_name, row_key)
SELECT id, 'step', id FROM undo_history WHERE action_type = 'note.content';

INSERT INTO undo_rows (step_id, table_name, row_key)
SELECT DISTINCT step_id, 'structure', ''
FROM undo_rows
WHERE table_name IN ('acts', 'chapters', 'scenes')
  AND coalesce(after_json -> 'state', after_json -> 'position') IS NOT NULL;
