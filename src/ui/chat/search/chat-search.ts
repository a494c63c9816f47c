import { Signal } from '#shared/signal';
import { findTextOccurrences } from '#shared/text-occurrences';
import type { MarksByBlock, SearchMark } from '../message/markdown-plugins';
import type { ScrollAnchor } from '../thread/scroll-anchor';

interface ChatMatch extends Omit<SearchMark, 'isActive'> {
  messageId: string;
  /** The block of the message that contains the match. */
  block: Element;
  blockIndex: number;
}

interface ChatSearchState {
  isOpen: boolean;
  query: string;
  caseSensitive: boolean;
  wholeWord: boolean;
  matches: readonly ChatMatch[];
  activeId: string | null;
  /** Increased whenever the search field should get the focus. */
  focusKey: number;
}

const closed = { isOpen: false, query: '', matches: [], activeId: null };
const visibleMessage = ':is([data-chat-message-role=user], [data-chat-message-role=assistant])';
const REFRESH_INTERVAL_MS = 80;

/**
 * Searches the messages of a chat as they stand on the page, and again whenever the page has changed them. The messages
 * draw the matches themselves, from `marksOf`.
 */
export class ChatSearch {
  state: ChatSearchState = { ...closed, caseSensitive: false, wholeWord: false, focusKey: 0 };
  private readonly changed = new Signal();
  readonly subscribe = this.changed.subscribe;
  private list: HTMLElement | null = null;
  private scrollAnchor: ScrollAnchor | null = null;
  /** The messages in or near the view. Only they get marks, because a single letter may have thousands of matches. */
  private nearMessages = new Set<string | null>();
  private timer: ReturnType<typeof setTimeout> | undefined;

  /** Sets the list of messages to search. Returns a function that detaches it. */
  attach(list: HTMLElement, scrollAnchor: ScrollAnchor): () => void {
    this.list = list;
    this.scrollAnchor = scrollAnchor;
    const changes = new MutationObserver(this.refreshSoon);
    changes.observe(list, { childList: true, characterData: true, subtree: true });
    // Other messages come near the view, and get their marks.
    const onScroll = () => this.state.matches.length > 0 && this.update({});
    list.addEventListener('scroll', onScroll, { passive: true });
    this.refreshSoon();
    return () => {
      changes.disconnect();
      list.removeEventListener('scroll', onScroll);
      this.list = null;
      this.update({ matches: [], activeId: null });
    };
  }

  /** The marks in a message. */
  marksOf(messageId: string): MarksByBlock {
    const { matches, activeId } = this.state;
    const marks: MarksByBlock = {};
    if (!this.nearMessages.has(messageId)) return marks;
    for (const { id, from, to, ...match } of matches) {
      if (match.messageId !== messageId) continue;
      const ofBlock = marks[match.blockIndex] ?? [];
      marks[match.blockIndex] = ofBlock;
      ofBlock.push({ id, from, to, isActive: id === activeId });
    }
    return marks;
  }

  readonly openSearch = () => this.update({ isOpen: true, focusKey: this.state.focusKey + 1 });
  readonly closeSearch = () => this.update(closed);

  readonly setQuery = (query: string) => {
    this.update({ query, activeId: null });
    this.refreshSoon();
  };

  readonly setOptions = (options: Partial<Pick<ChatSearchState, 'caseSensitive' | 'wholeWord'>>) => {
    this.update({ ...options, activeId: null });
    this.refreshSoon();
  };

  readonly goToNextMatch = () => this.step(1);
  readonly goToPreviousMatch = () => this.step(-1);

  private step(direction: 1 | -1): void {
    // The search for the last typed letters may still be waiting. The writer means its matches, not the former ones.
    if (this.timer) this.refresh();
    const { matches, activeId } = this.state;
    const next = matches.findIndex(({ id }) => id === activeId) + direction;
    const match = matches.at(next % matches.length);
    if (match) this.goTo(match);
  }

  private goTo(match: ChatMatch): void {
    this.scrollAnchor?.center(rangeOf(match));
    this.update({ activeId: match.id });
  }

  private readonly refreshSoon = () => {
    if (this.state.isOpen) this.timer ??= setTimeout(() => this.refresh(), REFRESH_INTERVAL_MS);
  };

  /** Searches again. If the active match still exists, it stays active and the view does not move. */
  private refresh(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const matches = this.list ? findMatches(this.list, this.state) : [];
    this.update({ matches });
    if (matches[0] && !matches.some(({ id }) => id === this.state.activeId)) this.goTo(matches[0]);
  }

  private update(change: Partial<ChatSearchState>): void {
    this.state = { ...this.state, ...change };
    this.nearMessages = this.scrollAnchor?.nearMessages() ?? new Set();
    this.changed.emit();
  }
}

function findMatches(list: HTMLElement, { query, caseSensitive, wholeWord }: ChatSearchState): ChatMatch[] {
  if (!query.trim()) return [];
  return [...list.querySelectorAll(`${visibleMessage} [data-chat-message-content]`)].flatMap((content) => {
    const messageId = content.getAttribute('data-chat-message-content')!;
    return [...content.querySelectorAll('[data-chat-block]')].flatMap((block, blockIndex) =>
      findTextOccurrences(block.textContent ?? '', { query, caseSensitive, wholeWord }).map(
        ({ from, to }) => ({
          id: `${messageId}:${blockIndex}:${from}`,
          messageId,
          block,
          blockIndex,
          from,
          to,
        }),
      ),
    );
  });
}

/** The text range of a match on the page. */
function rangeOf({ block, from, to }: ChatMatch): Range {
  const range = document.createRange();
  const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
  let start = 0;
  while (texts.nextNode()) {
    const text = texts.currentNode as Text;
    const end = start + text.length;
    if (start <= from && from < end) range.setStart(text, from - start);
    if (start < to && to <= end) range.setEnd(text, to - start);
    start = end;
  }
  return range;
}
