/*
 * Declares how a page asks models for texts and summaries and how it stops them. Prose,
 * enhancements and dialogue lines arrive in pieces through callbacks, while previews, token
 * estimates and scene summaries come as one answer.
 */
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
import { area, message, type One, requestWith, stream } from './define';

/**
 * The full start channel is given here, so `area` leaves it alone. With 'call' as id, two runs of
 * one kind don't mix: prose run `c1` gets its text on `ai:proseStream:data:c1`.
 */
const generation = <Request>(verb: string, family: string) =>
  stream<Request, TextPieces, { callId?: string }>(
    `ai:${verb}:start`,
    `ai:${family}`,
    ['data', 'thinking', 'reasoning', 'complete', 'error'],
    'call',
  );

/**
 * A summary is aborted by its `jobId`, a streamed run by the `callId` that its start may receive
 * as an option.
 */
export const ai = area('ai', {
  previewPrompt: requestWith<ProseGenerationRequest, One<PromptRenderResult>>(),
  /** Null when no model is configured or the prompt is empty. */
  estimateProseTokens: requestWith<ProseGenerationRequest, One<TokenEstimate | null>>(),
  generateSceneSummary: requestWith<SceneSummaryRequest, One<SceneSummaryResult>>(),
  generateProse: generation<ProseGenerationRequest>('generateProse', 'proseStream'),
  generateTextEnhancement: generation<TextEnhancementRequest>(
    'generateTextEnhancement',
    'textEnhancementStream',
  ),
  generateDialogueLine: generation<DialogueLineRequest>('generateDialogueLine', 'dialogueLineStream'),
  abortSceneSummary: message<{ jobId: string }>('generateSceneSummary:abort'),
  abortProse: message<{ callId: string }>('generateProse:abort'),
  abortTextEnhancement: message<{ callId: string }>('generateTextEnhancement:abort'),
  abortDialogueLine: message<{ callId: string }>('generateDialogueLine:abort'),
});
