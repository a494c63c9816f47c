-- Novels whose texts are still to be searched after a change. A start takes up what a crash has interrupted.

CREATE TABLE unfinished_searches (
  novel_id text NOT NULL REFERENCES novels (id) ON DELETE CASCADE,
  cause text NOT NULL,
  PRIMARY KEY (novel_id, cause)
);
