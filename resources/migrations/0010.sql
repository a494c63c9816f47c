-- What was undone together is redone as a whole or not at all. Parts whose group has an invalid one are now invalid too.

UPDATE undo_history SET invalidated_at = undone_at
WHERE undone_at IS NOT NULL AND invalidated_at IS NULL AND group_id IN (
  SELECT group_id FROM undo_history WHERE undone_at IS NOT NULL AND invalidated_at IS NOT NULL
);

-- A text may contain the words of a change that still seemed undone, since a later one was redone alone. The redo of that
-- change would remove the later words.

UPDATE undo_history SET invalidated_at = undone_at
WHERE undone_at IS NOT NULL AND invalidated_at IS NULL AND action_type IN ('scene.content.revision', 'note.content')
  AND EXISTS (
    SELECT 1 FROM undo_history later
    WHERE later.entity_id = undo_history.entity_id AND later.entity_type = undo_history.entity_type
      AND later.action_type = undo_history.action_type AND later.created_at > undo_history.created_at
      AND later.undone_at IS NULL
  );

-- Undo takes back what was done last. The redo of a step counts as doing it, and sets `updated_at`.

CREATE INDEX undo_history_done ON undo_history (updated_at) WHERE undone_at IS NULL;

CREATE INDEX undo_history_done_in_novel ON undo_history (novel_id, updated_at) WHERE undone_at IS NULL;
