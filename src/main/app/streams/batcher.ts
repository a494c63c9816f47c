interface Chunk {
  /** The message to which the text belongs. A chat reply can consist of several messages. */
  messageId?: string;
  text: string;
  wasAnswer?: boolean;
}

interface StreamCallbacks<Piece extends Chunk, Usage, Tool, Result> {
  onData: (chunk: Piece) => void;
  onReasoning: (chunk: Piece) => void;
  onUsage?: (usage: Usage) => void;
  onThinking: (state: { isThinking: boolean }) => void;
  onTool?: (tool: Tool) => void;
  onComplete: (result: Result) => void;
  onError: (error: unknown) => void;
}

const TEXT_INTERVAL_MS = 16;
const USAGE_INTERVAL_MS = 100;

/** A value that is delivered after a delay. Until then, a newer one can take its place. */
class DelayedValue<Value> {
  value: Value | undefined;
  private timer: NodeJS.Timeout | undefined;

  constructor(private readonly deliver: (value: Value) => void) {}

  set(value: Value, delay: number) {
    this.value = value;
    if (delay <= 0) this.flush();
    else this.timer ??= setTimeout(() => this.flush(), delay);
  }

  flush() {
    clearTimeout(this.timer);
    const { value } = this;
    this.timer = this.value = undefined;
    if (value !== undefined) this.deliver(value);
  }
}

/** Joins the tiny pieces that a model writes, so that a page gets them about once per frame. */
export function createStreamBatcher<Piece extends Chunk, Usage, Tool, Result>(
  callbacks: StreamCallbacks<Piece, Usage, Tool, Result>,
) {
  const { onUsage = () => {}, onTool = () => {} } = callbacks;
  const text = new DelayedValue<{ chunk: Piece; deliver: (chunk: Piece) => void }>(({ chunk, deliver }) =>
    deliver(chunk),
  );
  let usageSentAt = Number.NEGATIVE_INFINITY;
  const usage = new DelayedValue<Usage>((report) => {
    usageSentAt = Date.now();
    onUsage(report);
  });
  let hasEnded = false;

  const whileRunning =
    <Event>(handle: (event: Event) => void) =>
    (event: Event) => {
      if (!hasEnded) handle(event);
    };

  /** Joins text of the same message and kind. Each kind has its own `deliver`. */
  const joining = (deliver: (chunk: Piece) => void) =>
    whileRunning((chunk: Piece) => {
      if (!chunk.text) return;
      const before = text.value;
      const isSame =
        before?.deliver === deliver &&
        before.chunk.messageId === chunk.messageId &&
        before.chunk.wasAnswer === chunk.wasAnswer;
      if (!isSame) text.flush();
      const joined = (isSame ? before.chunk.text : '') + chunk.text;
      text.set({ chunk: { ...chunk, text: joined }, deliver }, TEXT_INTERVAL_MS);
    });

  const afterText = <Event>(handle: (event: Event) => void) =>
    whileRunning((event: Event) => {
      text.flush();
      handle(event);
    });

  const ending = <Event>(deliver: (event: Event) => void) =>
    afterText((event: Event) => {
      usage.flush();
      hasEnded = true;
      deliver(event);
    });

  return {
    onData: joining(callbacks.onData),
    onReasoning: joining(callbacks.onReasoning),
    onUsage: whileRunning((report: Usage) => usage.set(report, usageSentAt + USAGE_INTERVAL_MS - Date.now())),
    onThinking: afterText(callbacks.onThinking),
    onTool: afterText(onTool),
    onComplete: ending(callbacks.onComplete),
    onError: ending(callbacks.onError),
  };
}
