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

INSERT INTO undo_rows (step_id, table_name, row_key, before_json, after_json)
SELECT id, entity_type || 's', json_array(entity_id), before_json, after_json
FROM undo_history
WHERE action_type IN ('act.rename', 'chapter.rename', 'note.rename', 'scene.summary', 'scene.subtitle');

INSERT INTO undo_rows (step_id, table_name, row_key, before_json, after_json)
SELECT id, entity_type || 's', json_array(entity_id),
  coalesce(before_json, '{"state":"deleted"}'), coalesce(after_json, '{"state":"deleted"}')
FROM undo_history
WHERE entity_type IN ('act', 'chapter', 'scene', 'note')
  AND action_type IN (entity_type || '.create', entity_type || '.delete');

INSERT INTO undo_rows (step_id, table_name, row_key, before_json, after_json)
SELECT steps.id, replace(action_type, '.reorder', 's'), json_array(old.value),
  json_object('position', old.key + 1), json_object('position', new.key + 1)
FROM undo_history steps, json_each(before_json, '$.order') old
  JOIN json_each(after_json, '$.order') new ON new.value = old.value
WHERE action_type IN ('act.reorder', 'chapter.reorder', 'scene.reorder') AND new.key <> old.key;

INSERT INTO undo_rows (step_id, table_name, row_key)
SELECT id, 'step', id FROM undo_history WHERE action_type = 'note.content';

INSERT INTO undo_rows (step_id, table_name, row_key)
SELECT DISTINCT step_id, 'structure', ''
FROM undo_rows
WHERE table_name IN ('acts', 'chapters', 'scenes') AND (after_json -> 'state' OR after_json -> 'position');
