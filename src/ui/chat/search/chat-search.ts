import { Signal } from '#shared/signal';
import { findTextOccurrences } from '#shared/text-occurrences';
import type { SearchMark } from '../message/markdown-tree';
import type { ReadingPlace } from '../thread/reading-place';

interface ChatMatch extends Omit<SearchMark, 'isActive'> {
  messageId: string;
  /** Which part of the message's text it stands in. */
  block: Element;
  blockIndex: number;
}

export interface ChatSearchState {
  isOpen: boolean;
  query: string;
  caseSensitive: boolean;
  wholeWord: boolean;
  matches: readonly ChatMatch[];
  activeId: string | null;
  /** Grows whenever the search's own field is to have the focus. */
  focusKey: number;
}

type Marks = readonly (readonly SearchMark[])[];

const closed = { isOpen: false, query: '', matches: [], activeId: null };
const spoken = ':is([data-chat-message-role=user], [data-chat-message-role=assistant])';
/** In milliseconds: a text that grows is searched no more often. */
const PAUSE = 80;

/**
 * Find in the chat that is shown. It reads the text from the page and tells each message which marks to draw; only
 * messages near the reader have any, so that a letter can be found in a long talk.
 */
export class ChatSearch {
  state: ChatSearchState = { ...closed, caseSensitive: false, wholeWord: false, focusKey: 0 };
  /** Of the list that is searched. */
  private place: ReadingPlace | null = null;
  private list: HTMLElement | null = null;
  private readonly changed = new Signal();
  private marks = new Map<string, Marks>();
  private timer: ReturnType<typeof setTimeout> | undefined;
  private readonly changes = new MutationObserver(() => this.refreshSoon());
  private focusedBefore: Element | null = null;

  readonly subscribe = this.changed.subscribe;

  readonly marksOf = (messageId: string) => this.marks.get(messageId);

  /** Searches this list from now on. Returns what ends that. */
  attach(list: HTMLElement, place: ReadingPlace): () => void {
    this.list = list;
    this.place = place;
    list.addEventListener('scroll', this.onScroll, { passive: true });
    if (this.state.isOpen) this.watch();
    return () => {
      list.removeEventListener('scroll', this.onScroll);
      if (this.list !== list) return;
      this.rest();
      this.list = null;
      this.show({ matches: [], activeId: null });
    };
  }

  readonly openSearch = () => {
    if (!this.state.isOpen) {
      this.focusedBefore = document.activeElement;
      this.watch();
    }
    this.show({ isOpen: true, focusKey: this.state.focusKey + 1 });
  };

  readonly closeSearch = () => {
    this.rest();
    this.show(closed);
    if (this.focusedBefore instanceof HTMLElement) this.focusedBefore.focus();
  };

  readonly setQuery = (query: string) => {
    this.show({ query, activeId: null });
    this.refreshSoon();
  };

  readonly setOptions = (options: Partial<Pick<ChatSearchState, 'caseSensitive' | 'wholeWord'>>) => {
    this.show({ ...options, activeId: null });
    this.refreshSoon();
  };

  readonly goToNextMatch = () => this.step(1);
  readonly goToPreviousMatch = () => this.step(-1);

  private step(direction: 1 | -1): void {
    const { matches, activeId } = this.state;
    if (matches.length === 0) return;
    const at = Math.max(
      matches.findIndex(({ id }) => id === activeId),
      0,
    );
    this.goTo(matches[(at + direction + matches.length) % matches.length]!);
  }

  private goTo(match: ChatMatch): void {
    this.place?.center(rangeOf(match));
    this.show({ activeId: match.id });
  }

  private watch(): void {
    if (this.list) this.changes.observe(this.list, { childList: true, characterData: true, subtree: true });
    this.refreshSoon();
  }

  private rest(): void {
    clearTimeout(this.timer);
    this.timer = undefined;
    this.changes.disconnect();
  }

  private refreshSoon(): void {
    this.timer ??= setTimeout(() => {
      this.timer = undefined;
      this.refresh();
    }, PAUSE);
  }

  /** A match that is still there stays the active one, and the reader where they are. */
  private refresh(): void {
    const matches = this.list && this.state.isOpen ? this.find(this.list) : [];
    const isStillThere = matches.some(({ id }) => id === this.state.activeId);
    this.show({ matches });
    if (matches[0] && !isStillThere) this.goTo(matches[0]);
  }

  private find(list: HTMLElement): ChatMatch[] {
    const { query, caseSensitive, wholeWord } = this.state;
    if (!query.trim()) return [];
    return [...list.querySelectorAll(`${spoken} [data-chat-message-content]`)].flatMap((content) => {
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

  private readonly onScroll = () => {
    if (this.state.matches.length > 0) this.show({});
  };

  private show(change: Partial<ChatSearchState>): void {
    this.state = { ...this.state, ...change };
    this.marks = this.draw();
    this.changed.emit();
  }

  /** Messages whose marks have not changed keep them, and need not be drawn again. */
  private draw(): Map<string, Marks> {
    const { matches, activeId } = this.state;
    const near = this.place?.nearMessages() ?? new Set();
    const drawn = new Map<string, SearchMark[][]>();
    for (const { messageId, blockIndex, id, from, to } of matches) {
      if (!near.has(messageId)) continue;
      const blocks = drawn.get(messageId) ?? [];
      blocks[blockIndex] = [...(blocks[blockIndex] ?? []), { id, from, to, isActive: id === activeId }];
      drawn.set(messageId, blocks);
    }
    return new Map(
      [...drawn].map(([id, marks]) => {
        const known = this.marks.get(id);
        return [id, known && JSON.stringify(known) === JSON.stringify(marks) ? known : marks];
      }),
    );
  }
}

/** Where a match stands on the page, whether it is marked there or not. */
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
