import type { TokenEstimate } from '../records/chat';
import type { GenerationCallbacks } from '../records/generation';
import { area, askFor, type One, type StreamKind, stream, tell } from './define';

/** A generation's request, validated by the service that answers it. */
export type GenerationRequest = Record<string, unknown>;

const PIECES: StreamKind[] = ['data', 'thinking', 'reasoning', 'complete', 'error'];

const generation = (verb: string, family: string) =>
  stream<GenerationRequest, GenerationCallbacks, { callId?: string }>(
    `ai:${verb}:start`,
    `ai:${family}`,
    PIECES,
    'call',
  );

export const ai = area('ai', {
  previewPrompt: askFor<GenerationRequest, One<unknown>>(),
  estimateProseTokens: askFor<GenerationRequest, One<TokenEstimate | null>>(),
  generateSceneSummary: askFor<GenerationRequest, One<{ summary: string }>>(),
  generateProse: generation('generateProse', 'proseStream'),
  generateTextEnhancement: generation('generateTextEnhancement', 'textEnhancementStream'),
  generateDialogueLine: generation('generateDialogueLine', 'dialogueLineStream'),
  abortProse: tell<{ callId: string }>('generateProse:abort'),
  abortTextEnhancement: tell<{ callId: string }>('generateTextEnhancement:abort'),
  abortDialogueLine: tell<{ callId: string }>('generateDialogueLine:abort'),
});
