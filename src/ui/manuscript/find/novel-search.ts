import { NovelSearchScope } from '#shared/records/search';
import { isSameValue } from '#shared/same-value';
import { Signal } from '#shared/signal';
import type { SearchMatch } from '../../editor/search-highlight';
import { heightOfBars } from '../../kit/bars/height-of-bars';
import { bridge } from '../../kit/bridge';
import { scrollToMiddle } from '../../novel/keep-in-place';
import { findLine, keepLine, type Line } from '../text-line';
import {
  findMatches,
  type NovelSearchMatch,
  type SearchedText,
  type TextKind,
  textKinds,
} from './searched-text';

interface SearchOptions {
  caseSensitive: boolean;
  wholeWord: boolean;
  searchSummaries: boolean;
}

interface NovelSearchState extends SearchOptions {
  isOpen: boolean;
  query: string;
  matches: readonly NovelSearchMatch[];
  activeMatch: NovelSearchMatch | null;
  /** The number of matches in the program's index. It is shown while no scene is on the page. */
  indexedTotal: number;
  /** Changes whenever the search field has to take the focus. */
  searchInputFocusKey: number;
}

const searchAfter = 80;
const none: readonly SearchMatch[] = [];
const closed = { isOpen: false, query: '', matches: [], activeMatch: null, indexedTotal: 0 };

/**
 * Searches the open novel as it is on the page, including unsaved text. When the search closes, the page returns to
 * where the writer was before, unless they have edited something at a match.
 */
export class NovelSearch {
  state: NovelSearchState = {
    ...closed,
    caseSensitive: false,
    wholeWord: false,
    searchSummaries: false,
    searchInputFocusKey: 0,
  };
  private readonly changed = new Signal();
  private readonly texts = new Set<SearchedText>();
  private highlights = new Map<string, readonly SearchMatch[]>();
  private isBrowsing = false;
  private returnTo: Line | undefined;
  private timer: ReturnType<typeof setTimeout> | undefined;
  /** Whether the next search selects the nearest match. */
  private selectsNearest = false;
  /** Whether the active match is the one after the writer's last, whose words they have replaced. */
  private isAhead = false;
  /** The number of searches so far. The answer to an earlier one is ignored. */
  private searches = 0;

  constructor(
    private readonly novelId: string,
    /** Called with true while the writer only steps through matches. */
    private readonly onBrowsing: (isBrowsing: boolean) => void,
  ) {}

  readonly subscribe = this.changed.subscribe;

  readonly openSearch = () => {
    const searchInputFocusKey = this.state.searchInputFocusKey + 1;
    if (!this.state.isOpen) {
      this.returnTo = findLine();
      this.setBrowsing(true);
    }
    this.set({ isOpen: true, searchInputFocusKey });
  };

  readonly closeSearch = () => {
    const { isBrowsing, returnTo } = this;
    clearTimeout(this.timer);
    this.searches += 1;
    this.highlights.clear();
    this.set(closed);
    if (!isBrowsing) return;
    if (returnTo) keepLine(returnTo);
    this.setBrowsing(false);
  };

  /** Keeps the current position when the search closes, because the writer has started to work there. */
  readonly stayAtMatch = () => {
    if (this.state.isOpen) this.setBrowsing(false);
  };

  readonly setQuery = (query: string) => {
    const isSameWord = query.startsWith(this.state.query);
    this.set({ query, activeMatch: isSameWord ? this.state.activeMatch : null });
    this.schedule({ selectsNearest: true });
  };

  readonly setOptions = (options: Partial<SearchOptions>) => {
    this.set(options);
    this.schedule({ selectsNearest: true });
  };

  /** Call it when a searched text has changed. */
  readonly scheduleRefresh = () => {
    if (this.state.isOpen) this.schedule();
  };

  readonly goToNextMatch = () => this.step(1);
  readonly goToPreviousMatch = () => this.step(-1);

  /** Puts the caret after the current match. */
  readonly writeAtMatch = () => {
    // A model may have written above the match since the last search.
    this.search();
    const { activeMatch } = this.state;
    if (!activeMatch) return;
    activeMatch.text.enter(activeMatch.to);
    this.stayAtMatch();
  };

  /** Adds a text to the search. Returns a function that removes it. */
  readonly register = (text: SearchedText) => {
    this.texts.add(text);
    this.scheduleRefresh();
    return () => {
      this.texts.delete(text);
      this.scheduleRefresh();
    };
  };

  readonly highlightsOf = (sceneId: string, kind: TextKind) =>
    this.highlights.get(`${sceneId}:${kind}`) ?? none;

  dispose() {
    clearTimeout(this.timer);
    this.setBrowsing(false);
  }

  /** Searches soon. With `selectsNearest`, it also selects the nearest match, even if an edit schedules it once more. */
  private schedule({ selectsNearest = false } = {}) {
    this.selectsNearest ||= selectsNearest;
    clearTimeout(this.timer);
    this.timer = setTimeout(this.search, searchAfter);
  }

  private readonly search = () => {
    clearTimeout(this.timer);
    this.timer = undefined;
    const { selectsNearest } = this;
    this.selectsNearest = false;
    this.searches += 1;
    const { isOpen, query, caseSensitive, wholeWord, searchSummaries } = this.state;
    if (!isOpen || !query.trim()) {
      this.show([], null);
      return;
    }
    const options = { query, caseSensitive, wholeWord };
    const matches = this.textsInOrder()
      .filter(({ kind }) => kind !== 'summary' || searchSummaries)
      .flatMap((text) => findMatches(text, options));
    if (selectsNearest) this.selectNearest(matches);
    else this.keepActive(matches);
    if (!this.texts.size) this.countInIndex();
  };

  private keepActive(matches: NovelSearchMatch[]) {
    const { matches: before, activeMatch } = this.state;
    const same = matches.find(({ id }) => id === activeMatch?.id);
    // The id of a match whose words were replaced goes to the next one in the text.
    const isKept = same && (same.from === activeMatch!.from || matches.length === before.length);
    this.isAhead ||= !isKept;
    this.show(matches, isKept ? same : (matches[before.indexOf(activeMatch!)] ?? matches[0] ?? null));
  }

  private textsInOrder(): SearchedText[] {
    const kindOf = ({ kind }: SearchedText) => textKinds.indexOf(kind);
    const scenes = [...document.querySelectorAll<HTMLElement>('.scene')];
    const sceneIndexes = new Map(scenes.map(({ dataset }, index) => [dataset.sceneId, index]));
    const placeOf = ({ sceneId }: SearchedText) => sceneIndexes.get(sceneId) ?? sceneIndexes.size;
    return [...this.texts].sort((one, other) => placeOf(one) - placeOf(other) || kindOf(one) - kindOf(other));
  }

  private async countInIndex() {
    const { query, caseSensitive, wholeWord, searchSummaries } = this.state;
    const { searches, novelId } = this;
    const scopes = searchSummaries ? NovelSearchScope.options : undefined;
    const request = { novelId, query: query.trim(), caseSensitive, wholeWord, scopes };
    try {
      const { data } = await bridge.novelSearch.search(request);
      if (searches === this.searches) this.set({ indexedTotal: data.totalMatches });
    } catch (error) {
      console.warn('Failed to query indexed novel search results', error);
    }
  }

  /**
   * Selects the active match or the next one, else the first that is not above the screen, else one in the scene being read,
   * else the first of all.
   */
  private selectNearest(matches: NovelSearchMatch[]) {
    this.isAhead = false;
    const start =
      this.firstFromActive(matches) ??
      this.firstAhead(matches) ??
      this.firstInReadScene(matches) ??
      matches[0] ??
      null;
    this.show(matches, start);
    this.reveal(start);
  }

  /**
   * The first letters of a word have scrolled the page to a match, and lines above it have come into sight. Further letters
   * look from that match on, or the search would climb through the novel while the writer types.
   */
  private firstFromActive(matches: NovelSearchMatch[]): NovelSearchMatch | undefined {
    const { activeMatch } = this.state;
    if (!activeMatch || !this.texts.has(activeMatch.text)) return undefined;
    const texts = this.textsInOrder();
    const ahead = new Set(texts.slice(texts.indexOf(activeMatch.text)));
    return matches.find(
      ({ text, from }) => ahead.has(text) && (text !== activeMatch.text || from >= activeMatch.from),
    );
  }

  private firstAhead(matches: NovelSearchMatch[]): NovelSearchMatch | undefined {
    const line = heightOfBars();
    const passedScenes = new Map<string, boolean>();
    return matches.find(({ text, from }) => {
      // Only the scene at the top of the screen can have matches both above and below that line.
      const isPassed = passedScenes.get(text.sceneId) ?? bottomOfScene(text.sceneId) <= line;
      passedScenes.set(text.sceneId, isPassed);
      return !isPassed && text.rectAt(from).bottom > line;
    });
  }

  private firstInReadScene(matches: NovelSearchMatch[]): NovelSearchMatch | undefined {
    const place = this.isBrowsing ? this.returnTo : findLine();
    return matches.find(({ text }) => text.sceneId === place?.sceneId);
  }

  private step(direction: 1 | -1) {
    // The search for the last typed letters may still be waiting. The writer means its matches, not the former ones.
    if (this.timer) this.search();
    const { matches, activeMatch } = this.state;
    if (!matches.length) return;
    const index = Math.max(matches.indexOf(activeMatch!), 0);
    const from = this.isAhead && direction === 1 ? index - 1 : index;
    this.isAhead = false;
    const next = matches[(from + direction + matches.length) % matches.length]!;
    this.show(matches, next);
    this.reveal(next);
  }

  private reveal(match: NovelSearchMatch | null) {
    if (match) scrollToMiddle(sceneOf(match.text.sceneId), () => match.text.rectAt(match.from));
  }

  /** Updates the highlights. Scenes without a change keep their list, so that their editors need no update. */
  private show(matches: readonly NovelSearchMatch[], activeMatch: NovelSearchMatch | null) {
    const matchesByText = new Map<string, SearchMatch[]>();
    for (const { id, text, from, to } of matches) {
      const key = `${text.sceneId}:${text.kind}`;
      const textMatches = matchesByText.get(key) ?? [];
      textMatches.push({ id, from, to, isActive: id === activeMatch?.id });
      matchesByText.set(key, textMatches);
    }
    const before = this.highlights;
    this.highlights = new Map();
    for (const [key, textMatches] of matchesByText) {
      const previous = before.get(key);
      this.highlights.set(key, previous && isSameValue(previous, textMatches) ? previous : textMatches);
    }
    this.set({ matches, activeMatch, indexedTotal: 0 });
  }

  private setBrowsing(isBrowsing: boolean) {
    if (isBrowsing === this.isBrowsing) return;
    this.isBrowsing = isBrowsing;
    this.onBrowsing(isBrowsing);
  }

  private set(change: Partial<NovelSearchState>) {
    this.state = { ...this.state, ...change };
    this.changed.emit();
  }
}

const sceneOf = (sceneId: string) => document.getElementById(`scene-${sceneId}`);
const bottomOfScene = (sceneId: string) => sceneOf(sceneId)?.getBoundingClientRect().bottom ?? 0;
