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

type Find = () => Element | null | undefined;

/**
 * Keeps what the reader sees where it is while the talk changes around it: texts grow, branches take each other's
 * place, messages come and go. Who is at the end stays there.
 */
export class ReadingPlace {
  /** The first message on the page. Those before it, and those after the last, are still to come. */
  from = 0;
  isEndThere = true;
  private isAtEnd: boolean;
  /** The first of these that is still there counts. */
  private anchors: { find: Find; top: number }[] = [];
  /** What the reader looks at, if it is not simply the uppermost message. */
  private held: Find[] = [];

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
    const note = () => this.note();
    this.scroller.addEventListener('scroll', note, { passive: true });
    return () => {
      resizes.disconnect();
      this.scroller.removeEventListener('scroll', note);
    };
  }

  /** To be called when the talk on the page has changed. */
  keep(): void {
    const anchor = this.anchors.find(({ find }) => find());
    if (this.isAtEnd && this.held.length === 0) this.scroller.scrollTop = this.scroller.scrollHeight;
    else if (anchor) this.scroller.scrollTop += this.topOf(anchor.find()!) - anchor.top;
    this.note();
  }

  /** Until `release` the first of these that there is stays where it is on the screen. */
  hold(...selectors: string[]): void {
    this.held = selectors.map((selector) => () => this.scroller.querySelector(selector));
    this.note();
  }

  release(): void {
    this.keep();
    this.held = [];
    this.note();
  }

  /** Leads to a message that is out of sight, and no further than needed. */
  reveal(message: Element): void {
    if (this.isInSight(message)) return;
    const { clientHeight } = this.scroller;
    const { height } = message.getBoundingClientRect();
    const lowest = Math.max(MARGIN, clientHeight - Math.min(height, clientHeight) - MARGIN);
    const top = this.topOf(message);
    this.scroller.scrollTop += top - Math.min(Math.max(top, MARGIN), lowest);
    this.note();
  }

  center(element: Element): void {
    const { height } = element.getBoundingClientRect();
    this.scroller.scrollTop += this.topOf(element) + (height - this.scroller.clientHeight) / 2;
    this.note();
  }

  private get rows(): Element[] {
    return [...this.scroller.querySelectorAll('[data-chat-message-id]')];
  }

  private note(): void {
    const { scroller, rows } = this;
    const distance = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight;
    this.isAtEnd = this.isEndThere && distance < NEAR;
    const index = rows.findIndex((row) => this.isInSight(row));
    const id = rows[index]?.getAttribute('data-chat-message-id');
    const findUppermost = () => id && scroller.querySelector(`[data-chat-message-id="${CSS.escape(id)}"]`);
    const finds: Find[] = [...this.held, () => findUppermost() || null];
    this.anchors = finds.flatMap((find) => {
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

  private topOf(element: Element): number {
    return element.getBoundingClientRect().top - this.scroller.getBoundingClientRect().top;
  }
}
