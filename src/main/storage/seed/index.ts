export { collectBeatPromptRefs, LIBRARY_PROMPT_ID_PREFIX, rewriteBeatPromptRefs } from './beat-prompts';
export { DEFAULT_LANGUAGE_ROWS, seedDefaultLanguages } from './languages';
export { type SampleSeedServices, seedSampleData } from './sample';
export { DEFAULT_PROSE_PROMPT_ID, SAMPLE_SEED_DATA } from './sample-data';
