-- Novels were all begun with the checks of American English. Where nobody has changed that, the novel's language decides.
UPDATE novel_preferences SET spellcheck_settings = json_set(
  spellcheck_settings,
  '$.locales',
  json((
    SELECT iif(language LIKE 'en-%' OR language = 'uk-UA', json_array(language), '[]')
    FROM novels WHERE novels.id = novel_id
  ))
)
WHERE json_valid(spellcheck_settings)
  AND json_extract(spellcheck_settings, '$.locales') = '["en-US"]'
  AND (SELECT language FROM novels WHERE novels.id = novel_id) IN (
    'en-GB', 'en-AU', 'en-CA', 'en-NZ', 'es', 'fr', 'de-DE', 'it', 'pt-BR', 'pt-PT', 'nl', 'pl', 'uk-UA'
  );

UPDATE novel_preferences SET spellcheck_settings = json_set(
  spellcheck_settings,
  '$.quoteStyle',
  (SELECT iif(language = 'de-DE', 'german', 'angular') FROM novels WHERE novels.id = novel_id)
)
WHERE json_valid(spellcheck_settings)
  AND json_extract(spellcheck_settings, '$.quoteStyle') = 'typographic'
  AND (SELECT language FROM novels WHERE novels.id = novel_id) IN ('es', 'fr', 'de-DE', 'it', 'pt-PT', 'uk-UA');
