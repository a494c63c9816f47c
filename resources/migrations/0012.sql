-- What each step has changed in the outline of a novel. Here and there, the whole outline is stored too, so that not all changes have
-- to be repeated.

DROP TABLE undo_transitions;

CREATE TABLE outline_changes (
  id integer PRIMARY KEY,
  novel_id text NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  step_id text REFERENCES undo_history (id) ON DELETE SET NULL,
  change text NOT NULL,
  outline text
);

CREATE INDEX outline_changes_by_novel ON outline_changes (novel_id);
CREATE INDEX outline_changes_by_step ON outline_changes (step_id);

-- A change of structure mode once removed empty acts and chapters. Now it only hides them, so that its undo can show them again.

INSERT OR IGNORE INTO acts (id, state, title, numerate, position, novel_id, created_at, updated_at)
SELECT whole ->> 'id', 'archived', whole ->> 'title', whole ->> 'numerate', whole ->> 'position', whole ->> 'novel_id',
  whole ->> 'created_at', whole ->> 'updated_at'
FROM (
  SELECT iif(json_valid(coalesce(before_json, after_json)), coalesce(before_json, after_json), '{}') whole FROM undo_rows
  WHERE table_name = 'acts' AND (before_json IS NULL OR after_json IS NULL)
)
WHERE whole ->> 'novel_id' IN (SELECT id FROM novels);

INSERT OR IGNORE INTO chapters (id, state, title, numerate, position, act_id, created_at, updated_at)
SELECT whole ->> 'id', 'archived', whole ->> 'title', whole ->> 'numerate', whole ->> 'position', whole ->> 'act_id',
  whole ->> 'created_at', whole ->> 'updated_at'
FROM (
  SELECT iif(json_valid(coalesce(before_json, after_json)), coalesce(before_json, after_json), '{}') whole FROM undo_rows
  WHERE table_name = 'chapters' AND (before_json IS NULL OR after_json IS NULL)
)
WHERE whole ->> 'act_id' IN (SELECT id FROM acts);
