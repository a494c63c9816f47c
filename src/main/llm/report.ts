import type { TokenUsage, ToolChunk } from '#shared/records/generation';
import type { ModelTraits } from '#shared/records/models';
import { CUT_OFF, UnfinishedAnswer } from './errors/fault';
import type { GenerationCallbacks } from './generation';
import { createReasoningSplitter, type ReasoningSplitter, type Split } from './reasoning/splitter';

/** In characters, thoughts and calls of tools included. No novel is as long, and a model that says more will not stop by itself. */
export const LONGEST_ANSWER = 1_000_000;

/** What a service's client tells of a run, as the run's caller hears it. */
export class RunReport {
  private readonly callbacks: GenerationCallbacks;
  private readonly traits: ModelTraits;
  private readonly onDetectedTraits: (traits: ModelTraits) => void;
  private readonly signal: AbortSignal;
  private splitter: ReasoningSplitter | undefined;
  /** Something was written or done: the run cannot be begun again as if nothing had been. */
  hasBegun = false;
  private length = 0;
  private isThinking = false;
  private isOver = false;
  private used: TokenUsage = {};
  private refuse!: (error: unknown) => void;
  /** Fails when the caller cannot take what it hears. Clients that are called back by a library would not notice. */
  readonly refused = new Promise<never>((_, reject) => {
    this.refuse = reject;
  });

  constructor(
    callbacks: GenerationCallbacks,
    traits: ModelTraits,
    onDetectedTraits: (traits: ModelTraits) => void,
    signal: AbortSignal,
  ) {
    this.callbacks = callbacks;
    this.traits = traits;
    this.onDetectedTraits = onDetectedTraits;
    this.signal = signal;
    this.refused.catch(() => {});
  }

  /** Text in which reasoning may still be hidden. */
  text(text: string) {
    this.splitter ??= createReasoningSplitter({ traits: this.traits });
    if (text) this.deliver(this.splitter.process(text));
  }

  reasoning(text: string) {
    if (!text) return;
    this.thinking(true);
    this.hasBegun = true;
    this.write(text, this.callbacks.onReasoning);
  }

  /** A piece of what a tool is called with. Nobody hears it before the call is whole. */
  parameters(text: string) {
    this.write(text);
  }

  thinking(isThinking: boolean) {
    if (isThinking === this.isThinking) return;
    this.isThinking = isThinking;
    this.tell(() => this.callbacks.onThinking?.(isThinking));
  }

  tool(event: ToolChunk) {
    this.hasBegun = true;
    this.tell(() => this.callbacks.onTool?.(event));
  }

  /** Adds to what is known already. Fields that are no numbers count as unknown. */
  usage(news: TokenUsage) {
    const known = Object.entries(news).filter(([, value]) => value !== undefined && value !== null);
    if (known.length === 0) return;
    const usage = { ...this.used, ...Object.fromEntries(known) };
    this.used = usage;
    this.tell(() => this.callbacks.onUsage?.(usage));
  }

  /** The model has ended its turn; another may follow, which begins outside all marks. */
  endTurn() {
    if (this.splitter) this.deliver(this.splitter.flush());
    this.splitter = undefined;
  }

  complete() {
    this.endTurn();
    this.thinking(false);
    this.callbacks.onComplete();
  }

  /** What was held back is still told. Nothing is heard after it, however long a client still goes on. */
  fail(error: Error) {
    try {
      this.endTurn();
      if (this.isThinking) this.callbacks.onThinking?.(false);
    } catch {
      // A callback that failed at the rest is still told how it ended.
    }
    this.isOver = true;
    this.callbacks.onError(error);
  }

  private deliver({ output, reasoning, detectedTraits }: Split) {
    if (detectedTraits) this.onDetectedTraits(detectedTraits);
    this.reasoning(reasoning);
    if (!output) return;
    this.thinking(false);
    this.hasBegun = true;
    this.write(output, this.callbacks.onData);
  }

  private write(text: string, hear?: (piece: { text: string }) => void) {
    const fitting = text.slice(0, LONGEST_ANSWER - this.length);
    this.length += fitting.length;
    this.tell(() => {
      hear?.({ text: fitting });
      if (fitting.length < text.length) throw new UnfinishedAnswer(CUT_OFF);
    });
  }

  private tell(call: () => void) {
    if (this.isOver || this.signal.aborted) return;
    try {
      call();
    } catch (error) {
      this.refuse(error);
      throw error;
    }
  }
}
