-- The model that a new connection has switched on by itself makes way for the first one that the writer switches on.

ALTER TABLE llm_provider_model_availability ADD COLUMN proposed integer NOT NULL DEFAULT 0;
