import { isText, type WritingPlace, writeIn, writingPlace } from '../early-keys';
import { isPressedAgain, pressAgain } from '../press-again';
import { isInPage } from './focus-scope';

/** They do nothing by themselves. The last is none: the browser is pasting. */
const modifiers = ['Shift', 'Control', 'Alt', 'AltGraph', 'Meta', 'CapsLock', 'Unidentified', ''];

interface HeldStep {
  /** Answers what has to end before the next one, if it takes time. */
  act: () => Promise<unknown> | undefined;
  /** The key, where it is one. */
  event?: KeyboardEvent;
  /** Where the key was pressed, once the writer has gone elsewhere. */
  place?: WritingPlace;
}

/**
 * Keys that the writer presses while a step of the story's history is on its way are meant for what it brings. They wait
 * for it and then do what they would have done.
 */
export class HeldKeys {
  private readonly held: HeldStep[] = [];
  private steps = 0;
  private readonly waiters: (() => void)[] = [];
  /** Where the key was pressed that is pressed again just now, if the writer can't be taken there as to a text. */
  origin: Element | null = null;

  /** Tells whether the key waits. Has to hear of a key before anybody else on the page. */
  hold(event: KeyboardEvent): boolean {
    if (!this.steps || event.isComposing || modifiers.includes(event.key) || isPressedAgain(event))
      return false;
    event.preventDefault();
    event.stopImmediatePropagation();
    this.held.push({ act: () => this.pressAgain(event), event });
    return true;
  }

  /** The writer clicks somewhere: what they have typed until now is for the text that they are in. */
  stay() {
    if (!this.held.length) return;
    const place = writingPlace();
    for (const step of this.held) step.place ??= place;
  }

  get areWaiting() {
    return this.steps > 0 && this.held.length > 0;
  }

  /** What the writer has done since. */
  get next(): HeldStep | undefined {
    return this.held[0];
  }

  /** Does this when those that wait by now have done what they were pressed for. */
  actAfter(act: HeldStep['act']) {
    this.held.push({ act });
  }

  /** The page goes at once, and what they have waited for is not coming any more. */
  typeNow() {
    const { steps } = this;
    this.steps = 0;
    for (const { act, place } of this.held.splice(0)) {
      if (place?.field.isConnected) writeIn(place, act);
      else act();
    }
    this.steps = steps;
  }

  async during(step: Promise<unknown>): Promise<void> {
    this.steps += 1;
    await step.catch(() => undefined);
    this.steps -= 1;
    while (!this.steps && this.held.length) {
      const { place } = this.held[0]!;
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
    while (!this.steps && this.held[0]?.place === place && this.held.length) {
      const lasting = this.held.shift()!.act();
      if (lasting) return lasting;
    }
  }

  private pressAgain(event: KeyboardEvent): Promise<unknown> | undefined {
    this.origin = originOf(event);
    const lasting = pressAgain(event);
    this.origin = null;
    return lasting;
  }
}

function originOf({ target }: KeyboardEvent): Element | null {
  if (!(target instanceof Element) || !isInPage(target)) return null;
  return isText(target) && target.isConnected ? null : target;
}
