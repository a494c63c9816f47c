interface Chunk {
  /** An answer in a chat can have several. */
  messageId?: string;
  text: string;
}

export interface StreamBatcherOptions<Piece extends Chunk, Usage, Tool, Result> {
  onData: (chunk: Piece) => void;
  onReasoning: (chunk: Piece) => void;
  onUsage?: (usage: Usage) => void;
  onThinking: (state: { isThinking: boolean }) => void;
  onTool?: (tool: Tool) => void;
  onComplete: (result: Result) => void;
  onError: (error: unknown) => void;
  /** The stream has ended, or was given up. */
  onCleanup?: () => void;
  dataFlushIntervalMs?: number;
  usageFlushIntervalMs?: number;
}

/** Text of one kind that waits a moment for more of the same message. */
class WaitingText<Piece extends Chunk> {
  private readonly deliver: (chunk: Piece) => void;
  private readonly interval: number;
  private chunk: Piece | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(deliver: (chunk: Piece) => void, interval: number) {
    this.deliver = deliver;
    this.interval = interval;
  }

  add(chunk: Piece) {
    if (!chunk.text) return;
    if (this.chunk && this.chunk.messageId !== chunk.messageId) this.flush();
    this.chunk = { ...chunk, text: (this.chunk?.text ?? '') + chunk.text };
    this.timer ??= setTimeout(() => this.flush(), this.interval);
  }

  flush() {
    const chunk = this.chunk;
    this.drop();
    if (chunk) this.deliver(chunk);
  }

  drop() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.chunk = undefined;
  }
}

/** The newest of several reports, no more often than the interval allows; the first one at once. */
class LatestReport<Report> {
  private readonly deliver: (report: Report) => void;
  private readonly interval: number;
  private report: { value: Report } | undefined;
  private timer: NodeJS.Timeout | undefined;
  private deliveredAt = Number.NEGATIVE_INFINITY;

  constructor(deliver: (report: Report) => void, interval: number) {
    this.deliver = deliver;
    this.interval = interval;
  }

  take(value: Report) {
    this.report = { value };
    if (this.timer) return;
    const rest = this.deliveredAt + this.interval - Date.now();
    if (rest <= 0) this.flush();
    else this.timer = setTimeout(() => this.flush(), rest);
  }

  flush() {
    const report = this.report;
    this.drop();
    if (!report) return;
    this.deliveredAt = Date.now();
    this.deliver(report.value);
  }

  drop() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.report = undefined;
  }
}

/** A model writes in tiny pieces; a page gets them in pieces as large as its frames, and nothing after the end. */
export function createStreamBatcher<Piece extends Chunk, Usage, Tool, Result>(
  options: StreamBatcherOptions<Piece, Usage, Tool, Result>,
) {
  const {
    dataFlushIntervalMs = 16,
    usageFlushIntervalMs = 100,
    onUsage = () => {},
    onTool = () => {},
  } = options;
  const text = new WaitingText(options.onData, dataFlushIntervalMs);
  const reasoning = new WaitingText(options.onReasoning, dataFlushIntervalMs);
  const usage = new LatestReport(onUsage, usageFlushIntervalMs);
  const waiting = [text, reasoning, usage];
  let isOver = false;

  const whileRunning =
    <Event>(hear: (event: Event) => void) =>
    (event: Event) => {
      if (!isOver) hear(event);
    };

  function cleanup() {
    if (isOver) return;
    isOver = true;
    for (const part of waiting) part.drop();
    options.onCleanup?.();
  }

  const ending = <Event>(deliver: (event: Event) => void) =>
    whileRunning((event: Event) => {
      for (const part of waiting) part.flush();
      cleanup();
      deliver(event);
    });

  return {
    onData: whileRunning((chunk: Piece) => text.add(chunk)),
    onReasoning: whileRunning((chunk: Piece) => reasoning.add(chunk)),
    onUsage: whileRunning((report: Usage) => usage.take(report)),
    onThinking: whileRunning(options.onThinking),
    onTool: whileRunning(onTool),
    onComplete: ending(options.onComplete),
    onError: ending(options.onError),
    cleanup,
  };
}
