/** Far more than a prompt needs, and little enough to be done in a moment. */
const MOST_STEPS = 100_000;
/** Several long novels, and more than any model reads. */
const MOST_CHARACTERS = 20_000_000;
/** How long a render goes on before others get their turn, in milliseconds. */
const SLICE = 10;

/** A prompt may come from a stranger. Whatever it says, its render ends and fits into memory. */
export class RenderLimits {
  private steps = 0;
  private characters = 0;
  private sliceStart = Date.now();

  countStep() {
    if (++this.steps > MOST_STEPS) throw new Error('The template takes too many steps.');
  }

  countText(text: unknown) {
    if (typeof text === 'string') this.characters += text.length;
    if (this.characters > MOST_CHARACTERS) throw new Error('The template makes too much text.');
  }

  /** Whether it is time to let others work. Then the next slice begins. */
  endsSlice(): boolean {
    if (Date.now() - this.sliceStart < SLICE) return false;
    this.sliceStart = Date.now();
    return true;
  }
}
