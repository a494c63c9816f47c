import { mergeModelTraits } from '#shared/models/traits';
import type { TokenUsage, ToolChunk } from '#shared/records/generation';
import type { ModelTraits } from '#shared/records/models';
import { ANSWER_TRUNCATED, IncompleteAnswerError, NOTHING_WRITTEN } from './errors/service-error';
import type { GenerationCallbacks } from './generation';
import { hasMarkers } from './reasoning/markers';
import { createReasoningSplitter, type ReasoningSplitter, type Split } from './reasoning/splitter';

/**
 * The limit in characters, with reasoning and tool calls. It is longer than any novel: a model that writes more will
 * not stop by itself.
 */
export const MAX_ANSWER_LENGTH = 1_000_000;

/** Passes the events of a service's client on to the caller of a run. */
export class RunReport {
  private splitter: ReasoningSplitter | undefined;
  /** The answer's text in the present turn of the model. */
  private turnText = '';
  /** Whether there is more than reasoning: text, or the call of a tool. */
  private hasAnswer = false;
  /** True once text was written or a tool has run. From then on the run cannot be repeated. */
  hasBegun = false;
  /** True when the request has switched reasoning off. */
  isReasoningOff = false;
  private length = 0;
  private mayQuote = false;
  /** Whether the service reports the reasoning of the present turn apart from its text. */
  private isReasoningApart = false;
  private isThinking = false;
  private hasEnded = false;
  private usageSoFar: TokenUsage = {};
  private rejectRun!: (error: unknown) => void;
  /** Rejects when a callback throws. Clients whose library makes the calls would not notice. */
  readonly callbackFailed = new Promise<never>((_, reject) => {
    this.rejectRun = reject;
  });

  constructor(
    private readonly callbacks: GenerationCallbacks,
    private traits: ModelTraits,
    private readonly onDetectedTraits: (traits: ModelTraits) => void,
    private readonly signal: AbortSignal,
  ) {
    // A callback may throw when nobody waits for this promise any more. That must not count as unhandled.
    this.callbackFailed.catch(() => {});
  }

  /** Notes a text that the model reads. */
  read(text: string) {
    this.mayQuote ||= hasMarkers(text);
  }

  /** Adds text of the answer, which may contain reasoning. */
  text(text: string) {
    if (!text) return;
    const { traits, mayQuote, isReasoningOff: isOff, isReasoningApart: isApart } = this;
    this.splitter ??= createReasoningSplitter({ traits, isOff, isApart, mayQuote });
    this.deliver(this.splitter.process(text));
  }

  reasoning(text: string) {
    if (!text) return;
    if (!this.splitter && !this.isReasoningApart) {
      this.isReasoningApart = true;
      this.onDetectedTraits({ extra: { reasonsApart: true } });
    }
    this.thinking(true);
    this.hasBegun = true;
    this.write(text, this.callbacks.onReasoning);
  }

  /** Adds a piece of a tool call's parameters to the answer's length. The call is reported when it is complete. */
  countParameters(text: string) {
    this.write(text);
  }

  thinking(isThinking: boolean) {
    if (isThinking === this.isThinking) return;
    this.isThinking = isThinking;
    this.runCallback(() => this.callbacks.onThinking?.(isThinking));
  }

  tool(event: ToolChunk) {
    this.hasBegun = true;
    this.hasAnswer = true;
    // A tool may end after the run was cancelled. What it has changed stands, so its result is still reported.
    const isResult = event.type === 'tool' && event.state === 'completed';
    this.runCallback(() => this.callbacks.onTool?.(event), { isAlsoLate: isResult });
  }

  /** Merges new usage numbers with the earlier ones. Missing fields do not replace known ones. */
  usage({ promptTokens, predictedTokens, ...others }: TokenUsage) {
    const totalTokens = promptTokens && predictedTokens && promptTokens + predictedTokens;
    const reported = Object.entries({ promptTokens, predictedTokens, totalTokens, ...others }).filter(
      ([, value]) => value !== undefined && value !== null,
    );
    if (reported.length === 0) return;
    const usage = { ...this.usageSoFar, ...Object.fromEntries(reported) };
    this.usageSoFar = usage;
    this.runCallback(() => this.callbacks.onUsage?.(usage));
  }

  /** Ends a turn of the model. The next turn starts with a new splitter. */
  endTurn(options?: { isCutOff: boolean }) {
    if (this.splitter) this.deliver(this.splitter.flush(options));
    this.splitter = undefined;
    this.isReasoningApart = false;
    this.hasAnswer ||= this.turnText.trim() !== '';
    this.turnText = '';
  }

  complete() {
    this.endTurn();
    if (!this.hasAnswer) throw new IncompleteAnswerError(NOTHING_WRITTEN);
    this.thinking(false);
    this.callbacks.onComplete();
  }

  /**
   * Ends the run with an error. Text that was held back is delivered first, and later events of the client are ignored.
   */
  fail(error: Error) {
    try {
      this.endTurn({ isCutOff: true });
      // This is also reported after a cancellation, when `runCallback` makes no other calls.
      if (this.isThinking) this.callbacks.onThinking?.(false);
    } catch {
      // A callback that throws here must still get the error.
    }
    this.hasEnded = true;
    this.callbacks.onError(error);
  }

  /** Ends the run with an error, also where a client's library would catch it. */
  end(error: unknown): never {
    this.rejectRun(error);
    throw error;
  }

  private deliver({ output, reasoning, takesOutput, detectedTraits }: Split) {
    if (detectedTraits) {
      this.traits = mergeModelTraits(this.traits, detectedTraits);
      this.onDetectedTraits(detectedTraits);
    }
    if (takesOutput && this.turnText) {
      this.thinking(true);
      this.runCallback(() => this.callbacks.onReasoning?.({ text: this.turnText, wasAnswer: true }));
      this.turnText = '';
    }
    this.reasoning(reasoning);
    if (!output) return;
    this.thinking(false);
    this.hasBegun = true;
    this.turnText += output;
    this.write(output, this.callbacks.onData);
  }

  private write(text: string, callback?: (piece: { text: string }) => void) {
    const allowedText = text.slice(0, MAX_ANSWER_LENGTH - this.length);
    this.length += allowedText.length;
    this.runCallback(() => {
      callback?.({ text: allowedText });
      if (allowedText.length < text.length) throw new IncompleteAnswerError(ANSWER_TRUNCATED);
    });
  }

  private runCallback(call: () => void, { isAlsoLate = false } = {}) {
    if (!isAlsoLate && (this.hasEnded || this.signal.aborted)) return;
    try {
      call();
    } catch (error) {
      this.end(error);
    }
  }
}
