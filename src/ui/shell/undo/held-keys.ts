import { pressAgain } from '../press-again';

const modifiers = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock'];

/**
 * Keys that the writer presses while a step of the story's history is on its way are meant for what it brings. They wait
 * for it and then do what they would have done.
 */
export class HeldKeys {
  private readonly keys: KeyboardEvent[] = [];
  private steps = 0;

  /** Tells whether the key waits. Has to hear of a key before anybody else on the page. */
  hold(event: KeyboardEvent): boolean {
    const isHeld = this.steps > 0 && !event.isComposing && !modifiers.includes(event.key);
    if (!isHeld) return false;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.keys.push(event);
    return true;
  }

  get areWaiting() {
    return this.keys.length > 0;
  }

  async during(step: Promise<unknown>): Promise<void> {
    this.steps += 1;
    await step.catch(() => undefined);
    this.steps -= 1;
    // One of them may be the next step.
    while (!this.steps && this.keys.length) pressAgain(this.keys.shift()!);
  }
}
