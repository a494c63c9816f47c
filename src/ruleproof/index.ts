/**
 * The grammar engine: it checks texts and knows nothing of the program around it. The files about language data are
 * imported by themselves, so that the start of the program does not load the rules.
 */
export { createAnnotatedInputFromMarkdown } from './text/markdown';
export { type CheckOptions, createTool, type EngineMatch, type Tool } from './tool';
