import { isFocusLost } from '../../kit/keys/last-place';

/** The distance from the end, in pixels, up to which the view follows a growing reply. */
const FOLLOW_DISTANCE = 24;
/** The distance in pixels between a revealed message and the edge of the view. */
const MARGIN = 32;

/** A scroll position: the index of the first visible message, and its distance from the upper edge. */
interface SavedPosition {
  index: number;
  top: number;
}

/** The scroll positions by chat. Chats that are scrolled to their end have none. */
const savedPositions = new Map<string, SavedPosition>();

export const savedPosition = (conversationId: string | null) => savedPositions.get(conversationId ?? '');

/** Copies the scroll position, so that the copy of a chat opens at the same place. */
export function copyScrollPosition(fromConversationId: string, toConversationId: string): void {
  const saved = savedPosition(fromConversationId);
  if (saved) savedPositions.set(toConversationId, saved);
}

/** An element or a text range. */
type Measurable = Pick<Element, 'getBoundingClientRect'>;
type Find = () => Element | null | undefined;

/** The part of the view that must not move while the messages are replaced. */
interface Hold {
  /** The first element that exists keeps its place on the screen. */
  selectors: string[];
  /** Whether a view that is at the end stays there instead. */
  followsEnd?: boolean;
  /** Whether to scroll to the element if it was outside the view. */
  scrollsIntoView?: boolean;
  /** The selector of the element that gets the focus, if the focused one was removed. */
  focus?: string;
}

export const messageSelector = (id: string) => `[data-chat-message-id="${CSS.escape(id)}"]`;

/**
 * Keeps the view in place while messages grow, come, go, or are replaced by another branch. A view at the end stays at
 * the end.
 */
export class ScrollAnchor {
  /** The index of the first rendered message. Earlier and later ones may not be rendered yet. */
  from = 0;
  isEndRendered = true;
  private isAtEnd: boolean;
  private savedScrollTop = 0;
  /** The first of these elements that still exists keeps its place. */
  private anchors: { find: Find; top: number }[] = [];
  private held: (Hold & { since: number }) | null = null;

  constructor(
    private readonly conversationId: string,
    private readonly scroller: HTMLElement,
  ) {
    const saved = savedPosition(conversationId);
    this.isAtEnd = !saved;
    if (saved) this.anchors = [{ find: () => this.rows[saved.index - this.from], top: saved.top }];
  }

  /** Returns a function that stops it. */
  watch(): () => void {
    const resizes = new ResizeObserver(() => this.restore());
    resizes.observe(this.scroller);
    for (const content of this.scroller.children) resizes.observe(content);
    const onScroll = () => {
      // Scroll events are late. This one may be our own, and the chat may have grown since.
      if (this.scroller.scrollTop !== this.savedScrollTop) this.savePosition();
    };
    this.scroller.addEventListener('scroll', onScroll, { passive: true });
    return () => {
      resizes.disconnect();
      this.scroller.removeEventListener('scroll', onScroll);
    };
  }

  /** Restores the view. Must be called after each change of the messages. */
  restore(): void {
    const anchor = this.anchors.find(({ find }) => find());
    if (this.isAtEnd && (!this.held || this.held.followsEnd))
      this.scroller.scrollTop = this.scroller.scrollHeight;
    else if (anchor) this.scroller.scrollTop += this.topOf(anchor.find()!) - anchor.top;
    this.refocus();
    this.savePosition();
  }

  /** Scrolls to the end, where a new question and its answer appear. */
  goToEnd(): void {
    this.isAtEnd = true;
    this.restore();
  }

  /** Holds a part of the view in place until the messages are loaded again. */
  hold(held: Hold): void {
    this.held = { ...held, since: performance.now() };
    this.savePosition();
  }

  /** Ends `hold` if the messages were requested after it began. */
  release(requestedAt: number): void {
    const { held, scroller } = this;
    if (!held || requestedAt < held.since) return;
    this.restore();
    this.held = null;
    const selector = held.selectors.join();
    const element = held.scrollsIntoView && selector && scroller.querySelector(selector);
    if (element) this.reveal(element);
    this.savePosition();
  }

  /** Restores the focus before the writer presses the next key. */
  private refocus(): void {
    const { focus } = this.held ?? {};
    if (focus && isFocusLost())
      this.scroller.querySelector<HTMLElement>(focus)?.focus({ preventScroll: true });
  }

  /** Scrolls to a message outside the view, but no further than necessary. */
  private reveal(message: Element): void {
    if (this.isInSight(message)) return;
    const { clientHeight } = this.scroller;
    const { height } = message.getBoundingClientRect();
    const lowestTop = Math.max(MARGIN, clientHeight - Math.min(height, clientHeight) - MARGIN);
    const top = this.topOf(message);
    this.scroller.scrollTop += top - Math.min(Math.max(top, MARGIN), lowestTop);
    this.savePosition();
  }

  /** Scrolls to a message and animates it. */
  show(selector: string): void {
    const message = this.scroller.querySelector(selector);
    message?.scrollIntoView({ block: 'center', behavior: 'smooth' });
    message?.animate([{}, { transform: 'scale(1.02)' }, {}], { duration: 900, easing: 'ease-in-out' });
  }

  center(target: Measurable): void {
    const { height } = target.getBoundingClientRect();
    this.scroller.scrollTop += this.topOf(target) + (height - this.scroller.clientHeight) / 2;
    this.savePosition();
  }

  /**
   * The ids of the messages in the view and up to one screen away. Only whole messages are measured, because measuring
   * text outside the view would force the browser to lay it out.
   */
  nearMessages(): Set<string | null> {
    const { clientHeight } = this.scroller;
    const nearRows = this.rows.filter((row) => {
      const top = this.topOf(row);
      return top + row.getBoundingClientRect().height > -clientHeight && top < 2 * clientHeight;
    });
    return new Set(nearRows.map((row) => row.getAttribute('data-chat-message-id')));
  }

  private get rows(): Element[] {
    return [...this.scroller.querySelectorAll('[data-chat-message-id]')];
  }

  private savePosition(): void {
    const { scroller, rows } = this;
    this.savedScrollTop = scroller.scrollTop;
    const distance = scroller.scrollHeight - scroller.scrollTop - scroller.clientHeight;
    this.isAtEnd = this.isEndRendered && distance < FOLLOW_DISTANCE;
    const index = rows.findIndex((row) => this.isInSight(row));
    const id = rows[index]?.getAttribute('data-chat-message-id');
    const selectors = [...(this.held?.selectors ?? []), ...(id ? [messageSelector(id)] : [])];
    this.anchors = selectors.flatMap((selector) => {
      const find = () => scroller.querySelector(selector);
      const element = find();
      return element ? [{ find, top: this.topOf(element) }] : [];
    });
    if (this.isAtEnd) savedPositions.delete(this.conversationId);
    else if (id)
      savedPositions.set(this.conversationId, { index: index + this.from, top: this.topOf(rows[index]!) });
  }

  private isInSight(element: Element): boolean {
    const top = this.topOf(element);
    return top + element.getBoundingClientRect().height > 0 && top < this.scroller.clientHeight;
  }

  private topOf(target: Measurable): number {
    return target.getBoundingClientRect().top - this.scroller.getBoundingClientRect().top;
  }
}
