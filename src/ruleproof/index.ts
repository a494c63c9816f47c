/** The grammar engine: it checks texts and knows nothing of the program around it. */
export {
  getLanguageAssetDefinitions,
  type LanguageAssetDefinition,
  type LanguageAssetProbe,
  probeLanguageAssets,
  writeLanguageAssetManifest,
} from './language-data';
export {
  type NgramDiagnostics,
  type NgramProbe,
  probeNgramRuntime,
  writeNgramDataset,
} from './ngrams/dataset';
export { irregularVerbs } from './spelling/irregular-verbs';
export { type AnnotatedInput, createAnnotatedInputFromMarkdown } from './text/markdown';
export { type CheckOptions, createTool, type EngineMatch, type Tool, type ToolSettings } from './tool';
