/** The time of a frame. Nothing is drawn more often. */
const SHORTEST_PAUSE_MS = 16;

/** The pause after a drawing, as a multiple of the time that it took. */
const PAUSE_AFTER_DRAWING = 4;

/**
 * Draws text that a model may send faster than the page can show it. The longer a drawing has taken, the later the next one
 * comes, so that most of the page's time is left to the writer.
 */
export class PacedDrawing {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private duration = 0;

  constructor(private readonly draw: () => void) {}

  soon() {
    const pause = Math.max(SHORTEST_PAUSE_MS, this.duration * PAUSE_AFTER_DRAWING);
    this.timer ??= setTimeout(this.run, pause);
  }

  cancel() {
    clearTimeout(this.timer);
    this.timer = undefined;
  }

  private readonly run = () => {
    this.timer = undefined;
    const start = performance.now();
    this.draw();
    this.duration = performance.now() - start;
  };
}
