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

/** Text that waits a moment for more of the same message and kind. What comes next finds it told. */
class WaitingText<Piece extends Chunk> {
  private waiting: { chunk: Piece; deliver: (chunk: Piece) => void } | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly interval: number) {}

  add(chunk: Piece, deliver: (chunk: Piece) => void) {
    if (!chunk.text) return;
    const { waiting } = this;
    const isSame = waiting?.deliver === deliver && waiting.chunk.messageId === chunk.messageId;
    if (!isSame) this.flush();
    this.waiting = { chunk: { ...chunk, text: (isSame ? waiting.chunk.text : '') + chunk.text }, deliver };
    this.timer ??= setTimeout(() => this.flush(), this.interval);
  }

  flush() {
    const { waiting } = this;
    this.drop();
    waiting?.deliver(waiting.chunk);
  }

  drop() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waiting = undefined;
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
  const text = new WaitingText<Piece>(dataFlushIntervalMs);
  const usage = new LatestReport(onUsage, usageFlushIntervalMs);
  const waiting = [text, usage];
  let isOver = false;

  const whileRunning =
    <Event>(hear: (event: Event) => void) =>
    (event: Event) => {
      if (!isOver) hear(event);
    };

  const afterText = <Event>(hear: (event: Event) => void) =>
    whileRunning((event: Event) => {
      text.flush();
      hear(event);
    });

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
    onData: whileRunning((chunk: Piece) => text.add(chunk, options.onData)),
    onReasoning: whileRunning((chunk: Piece) => text.add(chunk, options.onReasoning)),
    onUsage: whileRunning((report: Usage) => usage.take(report)),
    onThinking: afterText(options.onThinking),
    onTool: afterText(onTool),
    onComplete: ending(options.onComplete),
    onError: ending(options.onError),
    cleanup,
  };
}
