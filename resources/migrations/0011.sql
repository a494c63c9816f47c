-- The changes that each step, undo and redo has made in a novel. An undo or a redo that leads back to an earlier state takes
-- exactly that back.

CREATE TABLE undo_transitions (
  id integer PRIMARY KEY,
  novel_id text NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  state_before text NOT NULL,
  state_after text NOT NULL,
  step_ids text NOT NULL,
  written_json text NOT NULL,
  rows_before text NOT NULL,
  rows_after text NOT NULL,
  gone integer NOT NULL,
  is_backwards integer NOT NULL DEFAULT 0,
  last_step_row integer NOT NULL
);

CREATE INDEX undo_transitions_by_novel ON undo_transitions (novel_id, gone);

-- Steps that were undone together now have the same date of change. In older histories, these are the parts of a group.

UPDATE undo_history SET updated_at = (
  SELECT max(undone_at) FROM undo_history other WHERE other.group_id = undo_history.group_id
)
WHERE undone_at IS NOT NULL AND group_id IS NOT NULL;
