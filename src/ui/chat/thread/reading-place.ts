/** In pixels: so near to the end a reader follows what is being written. */
const NEAR = 24;
/** What is brought into sight keeps so far from the edge. */
const MARGIN = 32;

/** Where a reader is in a chat: this message stands so far below the upper edge. */
interface Place {
  index: number;
  top: number;
}

/** Of the chats that are not read at their end, for as long as the window lives. */
const places = new Map<string, Place>();

export const placeIn = (conversationId: string | null) => places.get(conversationId ?? '');

/** A copy opens where its reader is in the chat that was copied. */
export function copyPlace(fromConversationId: string, toConversationId: string): void {
  const place = placeIn(fromConversationId);
  if (place) places.set(toConversationId, place);
}

/** An element, or a piece of its text. */
type Placed = Pick<Element, 'getBoundingClientRect'>;
type Find = () => Element | null | undefined;

/** What the reader looks at while another branch takes the place of the one that is shown, as selectors. */
export interface Hold {
  /** The first of these that there is stays where it is on the screen. */
  at: string[];
  /** Even if it was out of sight. */
  isRevealed?: boolean;
  /** Has the focus afterwards, if it was lost on the way. */
  focus?: string;
}

export const messageSelector = (id: string) => `[data-chat-message-id="${CSS.escape(id)}"]`;

/**
 * Keeps what the reader sees where it is while the talk changes around it: texts grow, branches take each other's
 * place, messages come and go. Who is at the end stays there.
 */
export class ReadingPlace {
  /** The first message on the page. Those before it, and those after the last, are still to come. */
  from = 0;
  isEndThere = true;
  private isAtEnd: boolean;
  private top = 0;
  /** The first of these that is still there counts. */
  private anchors: { find: Find; top: number }[] = [];
  private held: (Hold & { since: number }) | null = null;

  constructor(
    private readonly conversationId: string,
    private readonly scroller: HTMLElement,
  ) {
    const place = placeIn(conversationId);
    this.isAtEnd = !place;
    if (place) this.anchors = [{ find: () => this.rows[place.index - this.from], top: place.top }];
  }

  /** Returns what ends it. */
  watch(): () => void {
    const resizes = new ResizeObserver(() => this.keep());
    resizes.observe(this.scroller);
    for (const content of this.scroller.children) resizes.observe(content);
    const onScroll = () => {
      // It comes late: after a movement of our own the talk may have grown again.
      if (this.scroller.scrollTop !== this.top) this.note();
    };
    this.scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      resizes.disconnect();
      this.scroller.removeEventListener('scroll', onScroll);
    };
  }

  /** To be called when the talk on the page has changed. */
  keep(): void {
    const anchor = this.anchors.find(({ find }) => find());
    if (this.isAtEnd && !this.held) this.scroller.scrollTop = this.scroller.scrollHeight;
    else if (anchor) this.scroller.scrollTop += this.topOf(anchor.find()!) - anchor.top;
    this.refocus();
    this.note();
  }

  /** Who says something wants to see it, and the answer. */
  goToEnd(): void {
    this.isAtEnd = true;
    this.keep();
  }

  /** Until the talk has been read again. */
  hold(held: Hold): void {
    this.held = { ...held, since: performance.now() };
    this.note();
  }

  /** The talk on the page was asked for at this time, by the page's own clock. */
  release(askedAt: number): void {
    const { held, scroller } = this;
    if (!held || askedAt < held.since) return;
    this.keep();
    this.held = null;
    const seen = held.isRevealed && held.at.length > 0 && scroller.querySelector(held.at.join());
    if (seen) this.reveal(seen);
    this.note();
  }

  /** At once: the writer may press the next key already. */
  private refocus(): void {
    const { focus } = this.held ?? {};
    if (focus && document.activeElement === document.body)
      this.scroller.querySelector<HTMLElement>(focus)?.focus({ preventScroll: true });
  }

  /** Leads to a message that is out of sight, and no further than needed. */
  private reveal(message: Element): void {
    if (this.isInSight(message)) return;
    const { clientHeight } = this.scroller;
    const { height } = message.getBoundingClientRect();
    const lowest = Math.max(MARGIN, clientHeight - Math.min(height, clientHeight) - MARGIN);
    const top = this.topOf(message);
    this.scroller.scrollTop += top - Math.min(Math.max(top, MARGIN), lowest);
    this.note();
  }

  /** Leads to a message and shows which one it is. */
  show(selector: string): void {
    const message = this.scroller.querySelector(selector);
    message?.scrollIntoView({ block: 'center', behavior: 'smooth' });
    message?.animate([{}, { transform: 'scale(1.02)' }, {}], { duration: 900, easing: 'ease-in-out' });
  }

  center(target: Placed): void {
    const { height } = target.getBoundingClientRect();
    this.scroller.scrollTop += this.topOf(target) + (height - this.scroller.clientHeight) / 2;
    this.note();
  }

  /**
   * The ids of those in sight or within a screen of it. Only whole messages are measured: a piece of one that is out of
   * sight would have to be laid out first.
   */
  nearMessages(): Set<string | null> {
    const { clientHeight } = this.scroller;
    const near = this.rows.filter((row) => {
      const top = this.topOf(row);
      return top + row.getBoundingClientRect().height > -clientHeight && top < 2 * clientHeight;
    });
    return new Set(near.map((row) => row.getAttribute('data-chat-message-id')));
  }

  private get rows(): Element[] {
    return [...this.scroller.querySelectorAll('[data-chat-message-id]')];
  }

  private note(): void {
    const { scroller, rows } = this;
    this.top = scroller.scrollTop;
    const distance = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight;
    this.isAtEnd = this.isEndThere && distance < NEAR;
    const index = rows.findIndex((row) => this.isInSight(row));
    const id = rows[index]?.getAttribute('data-chat-message-id');
    const seen = [...(this.held?.at ?? []), ...(id ? [messageSelector(id)] : [])];
    this.anchors = seen.flatMap((selector) => {
      const find = () => scroller.querySelector(selector);
      const element = find();
      return element ? [{ find, top: this.topOf(element) }] : [];
    });
    if (this.isAtEnd) places.delete(this.conversationId);
    else if (id) places.set(this.conversationId, { index: index + this.from, top: this.topOf(rows[index]!) });
  }

  private isInSight(element: Element): boolean {
    const top = this.topOf(element);
    return top + element.getBoundingClientRect().height > 0 && top < this.scroller.clientHeight;
  }

  private topOf(target: Placed): number {
    return target.getBoundingClientRect().top - this.scroller.getBoundingClientRect().top;
  }
}
