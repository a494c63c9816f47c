-- One row, with the id 1: since when every text of a scene has stood in a version.

CREATE TABLE kept_texts (
  id integer PRIMARY KEY,
  kept_at text NOT NULL
);
