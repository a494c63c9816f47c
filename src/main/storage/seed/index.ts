export { rewriteBeatPromptRefs } from './beat-prompts';
export { seedDefaultLanguages } from './languages';
export { seedSampleData } from './sample';
export { DEFAULT_PROSE_PROMPT_ID, SAMPLE_SEED_DATA } from './sample-data';
