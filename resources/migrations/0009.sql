-- The mentions of a deleted entry go with the search that follows a change of names. A cascade would delete thousands of
-- them at once.

CREATE TABLE new_lore_matches (
  id text PRIMARY KEY NOT NULL,
  scene_id text REFERENCES scenes (id) ON DELETE CASCADE,
  lore_entry_id text NOT NULL,
  source_type text NOT NULL DEFAULT 'manuscript',
  source_id text NOT NULL,
  start_index integer NOT NULL,
  end_index integer NOT NULL,
  matched_text text NOT NULL,
  is_manual integer DEFAULT 0
);

INSERT INTO new_lore_matches
SELECT id, scene_id, lore_entry_id, source_type, source_id, start_index, end_index, matched_text, is_manual
FROM lore_matches;

DROP TABLE lore_matches;

ALTER TABLE new_lore_matches RENAME TO lore_matches;

CREATE INDEX lore_matches_by_source ON lore_matches (source_id, source_type);

CREATE INDEX lore_matches_by_entry ON lore_matches (lore_entry_id);

CREATE INDEX lore_matches_by_scene ON lore_matches (scene_id);
