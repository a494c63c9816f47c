interface Chunk {
  /** The message to which the text belongs. A chat reply can consist of several messages. */
  messageId?: string;
  text: string;
}

interface StreamBatcherOptions<Piece extends Chunk, Usage, Tool, Result> {
  onData: (chunk: Piece) => void;
  onReasoning: (chunk: Piece) => void;
  onUsage?: (usage: Usage) => void;
  onThinking: (state: { isThinking: boolean }) => void;
  onTool?: (tool: Tool) => void;
  onComplete: (result: Result) => void;
  onError: (error: unknown) => void;
  /** Called when the stream has ended or was cancelled. */
  onCleanup?: () => void;
  dataFlushIntervalMs?: number;
  usageFlushIntervalMs?: number;
}

/** Collects text of the same message and kind for a moment. Any other event sends it first. */
class TextBuffer<Piece extends Chunk> {
  private waitingChunk: { chunk: Piece; deliver: (chunk: Piece) => void } | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly interval: number) {}

  add(chunk: Piece, deliver: (chunk: Piece) => void) {
    if (!chunk.text) return;
    const { waitingChunk } = this;
    const isSame = waitingChunk?.deliver === deliver && waitingChunk.chunk.messageId === chunk.messageId;
    if (!isSame) this.flush();
    this.waitingChunk = {
      chunk: { ...chunk, text: (isSame ? waitingChunk.chunk.text : '') + chunk.text },
      deliver,
    };
    this.timer ??= setTimeout(() => this.flush(), this.interval);
  }

  flush() {
    const { waitingChunk } = this;
    this.drop();
    waitingChunk?.deliver(waitingChunk.chunk);
  }

  drop() {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.waitingChunk = undefined;
  }
}

/** Sends the newest value, at most once per interval. The first value is sent at once. */
class ThrottledValue<Report> {
  private readonly deliver: (report: Report) => void;
  private readonly interval: number;
  private report: { value: Report } | undefined;
  private timer: NodeJS.Timeout | undefined;
  private deliveredAt = Number.NEGATIVE_INFINITY;

  constructor(deliver: (report: Report) => void, interval: number) {
    this.deliver = deliver;
    this.interval = interval;
  }

  set(value: Report) {
    this.report = { value };
    if (this.timer) return;
    const remaining = this.deliveredAt + this.interval - Date.now();
    if (remaining <= 0) this.flush();
    else this.timer = setTimeout(() => this.flush(), remaining);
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

/**
 * Joins the tiny pieces that a model writes, so that a page gets them about once per frame. Events after the end are dropped.
 */
export function createStreamBatcher<Piece extends Chunk, Usage, Tool, Result>(
  options: StreamBatcherOptions<Piece, Usage, Tool, Result>,
) {
  const {
    dataFlushIntervalMs = 16,
    usageFlushIntervalMs = 100,
    onUsage = () => {},
    onTool = () => {},
  } = options;
  const text = new TextBuffer<Piece>(dataFlushIntervalMs);
  const usage = new ThrottledValue(onUsage, usageFlushIntervalMs);
  const waiting = [text, usage];
  let hasEnded = false;

  const whileRunning =
    <Event>(handle: (event: Event) => void) =>
    (event: Event) => {
      if (!hasEnded) handle(event);
    };

  const afterText = <Event>(handle: (event: Event) => void) =>
    whileRunning((event: Event) => {
      text.flush();
      handle(event);
    });

  function cleanup() {
    if (hasEnded) return;
    hasEnded = true;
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
    onUsage: whileRunning((report: Usage) => usage.set(report)),
    onThinking: afterText(options.onThinking),
    onTool: afterText(onTool),
    onComplete: ending(options.onComplete),
    onError: ending(options.onError),
    cleanup,
  };
}
