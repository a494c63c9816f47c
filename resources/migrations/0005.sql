-- The revisions to which the writer has given a name are found among thousands without reading those.

CREATE INDEX novel_revisions_named ON novel_revisions (novel_id) WHERE trim(label) <> '';
