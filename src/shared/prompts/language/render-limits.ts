/** The limit for evaluated nodes. It is far above what a prompt needs, and takes only a moment. */
const MAX_STEPS = 100_000;
/** The limit for text, which is enough for several long novels. */
const MAX_CHARACTERS = 20_000_000;
/** The time after which a render pauses for other work. */
const SLICE_MS = 10;

/** Limits for one request, because a prompt may come from a stranger: every render ends and fits into memory. */
export class RenderLimits {
  private steps = 0;
  private characters = 0;
  private sliceStart = Date.now();

  countStep() {
    if (++this.steps > MAX_STEPS) throw new Error('The template takes too many steps.');
  }

  countText(text: unknown) {
    if (typeof text === 'string') this.characters += text.length;
    if (this.characters > MAX_CHARACTERS) throw new Error('The template makes too much text.');
  }

  /** True when it is time for a pause, after which a new slice begins. */
  endsSlice(): boolean {
    if (Date.now() - this.sliceStart < SLICE_MS) return false;
    this.sliceStart = Date.now();
    return true;
  }
}
