import { Signal } from '#shared/signal';
import { findTextOccurrences } from '#shared/text-occurrences';
import type { SearchMark } from '../message/markdown-plugins';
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

type Marks = readonly (readonly SearchMark[])[];

const closed = { isOpen: false, query: '', matches: [], activeId: null };
const visibleMessage = ':is([data-chat-message-role=user], [data-chat-message-role=assistant])';
const REFRESH_INTERVAL_MS = 80;

/**
 * Searches the chat on the page. It reads the rendered text and tells each message which marks to draw. Only messages
 * near the view get marks, because a single letter may have thousands of matches.
 */
export class ChatSearch {
  state: ChatSearchState = { ...closed, caseSensitive: false, wholeWord: false, focusKey: 0 };
  /** The scroll position of `list`. */
  private scrollAnchor: ScrollAnchor | null = null;
  private list: HTMLElement | null = null;
  private readonly changed = new Signal();
  private marks = new Map<string, Marks>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly changes = new MutationObserver(() => this.refreshSoon());
  private focusedBefore: Element | null = null;

  readonly subscribe = this.changed.subscribe;

  readonly marksOf = (messageId: string) => this.marks.get(messageId);

  /** Sets the list of messages to search. Returns a function that detaches it. */
  attach(list: HTMLElement, scrollAnchor: ScrollAnchor): () => void {
    this.list = list;
    this.scrollAnchor = scrollAnchor;
    list.addEventListener('scroll', this.onScroll, { passive: true });
    if (this.state.isOpen) this.watch();
    return () => {
      list.removeEventListener('scroll', this.onScroll);
      this.stopWatching();
      this.list = null;
      this.update({ matches: [], activeId: null });
    };
  }

  readonly openSearch = () => {
    if (!this.state.isOpen) {
      this.focusedBefore = document.activeElement;
      this.watch();
    }
    this.update({ isOpen: true, focusKey: this.state.focusKey + 1 });
  };

  readonly closeSearch = () => {
    this.stopWatching();
    this.update(closed);
    if (this.focusedBefore instanceof HTMLElement) this.focusedBefore.focus();
  };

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
    if (matches.length === 0) return;
    const at = Math.max(
      matches.findIndex(({ id }) => id === activeId),
      0,
    );
    this.goTo(matches[(at + direction + matches.length) % matches.length]!);
  }

  private goTo(match: ChatMatch): void {
    this.scrollAnchor?.center(rangeOf(match));
    this.update({ activeId: match.id });
  }

  private watch(): void {
    if (this.list) this.changes.observe(this.list, { childList: true, characterData: true, subtree: true });
    this.refreshSoon();
  }

  private stopWatching(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.changes.disconnect();
  }

  private refreshSoon(): void {
    this.timer ??= setTimeout(() => this.refresh(), REFRESH_INTERVAL_MS);
  }

  /** Searches again. If the active match still exists, it stays active and the view does not move. */
  private refresh(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    const matches = this.list && this.state.isOpen ? this.find(this.list) : [];
    const isStillThere = matches.some(({ id }) => id === this.state.activeId);
    this.update({ matches });
    if (matches[0] && !isStillThere) this.goTo(matches[0]);
  }

  private find(list: HTMLElement): ChatMatch[] {
    const { query, caseSensitive, wholeWord } = this.state;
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

  /** Moves the marks to the messages that are near the view now. */
  private readonly onScroll = () => {
    if (this.state.matches.length > 0) this.update({});
  };

  private update(change: Partial<ChatSearchState>): void {
    this.state = { ...this.state, ...change };
    this.marks = this.buildMarks();
    this.changed.emit();
  }

  /** Builds the marks by message. Messages with unchanged marks keep the same object, so they do not render again. */
  private buildMarks(): Map<string, Marks> {
    const { matches, activeId } = this.state;
    const nearMessages = this.scrollAnchor?.nearMessages() ?? new Set();
    const drawn = new Map<string, SearchMark[][]>();
    for (const { messageId, blockIndex, id, from, to } of matches) {
      if (!nearMessages.has(messageId)) continue;
      const blocks = drawn.get(messageId) ?? [];
      blocks[blockIndex] = [...(blocks[blockIndex] ?? []), { id, from, to, isActive: id === activeId }];
      drawn.set(messageId, blocks);
    }
    return new Map(
      [...drawn].map(([id, marks]) => {
        const previous = this.marks.get(id);
        return [id, previous && JSON.stringify(previous) === JSON.stringify(marks) ? previous : marks];
      }),
    );
  }
}

/** The text range of a match on the page. */
function rangeOf({ block, from, to }: ChatMatch): Range {
  const range = document.createRange();
  range.selectNodeContents(block);
  const texts = document.createTreeWalker(block, NodeFilter.SHOW_TEXT);
  let start = 0;
  for (let node = texts.nextNode() as Text | null; node; node = texts.nextNode() as Text | null) {
    const end = start + node.length;
    if (start <= from && from < end) range.setStart(node, from - start);
    if (start < to && to <= end) {
      range.setEnd(node, to - start);
      break;
    }
    start = end;
  }
  return range;
}
