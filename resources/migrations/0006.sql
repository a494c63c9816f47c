-- What each start looks for among all texts is found without reading them: those written since the last look, and dates as
-- the database itself writes them.

CREATE INDEX scenes_by_update ON scenes (updated_at);

CREATE INDEX scenes_to_date_anew ON scenes (id) WHERE instr(created_at, 'T') = 0 OR instr(updated_at, 'T') = 0;

CREATE INDEX notes_to_date_anew ON notes (id) WHERE instr(created_at, 'T') = 0 OR instr(updated_at, 'T') = 0;
