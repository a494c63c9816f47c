import { type WritingPlace, writeIn, writingPlace } from '../early-keys';
import { pressAgain } from '../press-again';

/** They do nothing by themselves. The last is none: the browser is pasting. */
const modifiers = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock', 'Unidentified', ''];

interface HeldKey {
  event: KeyboardEvent;
  /** Where it was pressed, once the writer has gone elsewhere. */
  place?: WritingPlace;
}

/**
 * Keys that the writer presses while a step of the story's history is on its way are meant for what it brings. They wait
 * for it and then do what they would have done.
 */
export class HeldKeys {
  private readonly keys: HeldKey[] = [];
  private steps = 0;
  private readonly waiters: (() => void)[] = [];

  /** Tells whether the key waits. Has to hear of a key before anybody else on the page. */
  hold(event: KeyboardEvent): boolean {
    const isHeld = this.steps > 0 && !event.isComposing && !modifiers.includes(event.key);
    if (!isHeld) return false;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.keys.push({ event });
    return true;
  }

  /** The writer clicks somewhere: what they have typed until now is for the text that they are in. */
  stay() {
    if (!this.keys.length) return;
    const place = writingPlace();
    for (const key of this.keys) key.place ??= place;
  }

  get areWaiting() {
    return this.keys.length > 0;
  }

  async during(step: Promise<unknown>): Promise<void> {
    this.steps += 1;
    await step.catch(() => undefined);
    this.steps -= 1;
    while (!this.steps && this.keys.length) {
      const { place } = this.keys[0]!;
      const release = () => this.release(place);
      const lasting = place?.field.isConnected ? writeIn(place, release) : release();
      if (lasting) return this.during(lasting);
    }
    if (!this.steps) for (const goOn of this.waiters.splice(0)) goOn();
  }

  /** Resolves when every key has done what it was pressed for. */
  readonly typed = async (): Promise<void> => {
    if (this.steps) await new Promise<void>((resolve) => this.waiters.push(resolve));
  };

  /** One of them may be the next step. Answers what the others have to wait for. */
  private release(place: WritingPlace | undefined): Promise<unknown> | undefined {
    while (!this.steps && this.keys.length && this.keys[0]!.place === place) {
      const lasting = pressAgain(this.keys.shift()!.event);
      if (lasting) return lasting;
    }
  }
}
