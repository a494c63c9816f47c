import type {
  DialogueLineRequest,
  PromptRenderResult,
  ProseGenerationRequest,
  SceneSummaryRequest,
  SceneSummaryResult,
  TextEnhancementRequest,
} from '../records/ai-requests';
import type { TokenEstimate } from '../records/chat';
import type { TextPieces } from '../records/generation';
import { area, askFor, type One, stream, tell } from './define';

const generation = <Request>(verb: string, family: string) =>
  stream<Request, TextPieces, { callId?: string }>(
    `ai:${verb}:start`,
    `ai:${family}`,
    ['data', 'thinking', 'reasoning', 'complete', 'error'],
    'call',
  );

export const ai = area('ai', {
  previewPrompt: askFor<ProseGenerationRequest, One<PromptRenderResult>>(),
  /** Null when no model is configured or the prompt is empty. */
  estimateProseTokens: askFor<ProseGenerationRequest, One<TokenEstimate | null>>(),
  generateSceneSummary: askFor<SceneSummaryRequest, One<SceneSummaryResult>>(),
  generateProse: generation<ProseGenerationRequest>('generateProse', 'proseStream'),
  generateTextEnhancement: generation<TextEnhancementRequest>(
    'generateTextEnhancement',
    'textEnhancementStream',
  ),
  generateDialogueLine: generation<DialogueLineRequest>('generateDialogueLine', 'dialogueLineStream'),
  abortProse: tell<{ callId: string }>('generateProse:abort'),
  abortTextEnhancement: tell<{ callId: string }>('generateTextEnhancement:abort'),
  abortDialogueLine: tell<{ callId: string }>('generateDialogueLine:abort'),
});
