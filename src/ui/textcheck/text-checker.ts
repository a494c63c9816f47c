import type { Editor, EditorEvents } from '@tiptap/core';
import { Mapping } from '@tiptap/pm/transform';
import type { EditorView } from '@tiptap/pm/view';
import { useEffect, useRef, useSyncExternalStore } from 'react';
import type {
  GrammarFinding,
  SceneTextCheckResult,
  TextCheckSurface,
  TextCheckTarget,
} from '#shared/records/textcheck';
import { Signal } from '#shared/signal';
import { withoutIgnored } from '#shared/textcheck/anchors';
import { idTransaction } from '../editor/block-ids';
import { readFormattedText, readLines } from '../editor/checked-text';
import {
  type DecoratedGrammarFinding,
  follow,
  grammarCheckKey,
  placeFindings,
} from '../editor/grammar-marks';
import { type MisspeltWords, spellcheckKey } from '../editor/spelling-marks';
import { markPassiveUiSync, readCaret } from '../editor/transactions';
import { bridge } from '../kit/bridge';

/** The place of a text in the story. It decides how the text is checked and where ignored findings are stored. */
export interface CheckContext {
  novelId: string | null;
  surface: TextCheckSurface;
  targetRef?: TextCheckTarget | null;
  /** True for plain text, in which every paragraph is a line. */
  isPlain?: boolean;
}

/** The pause in typing after which a text is checked. */
const CHECK_DELAY_MS = 220;

const noFindings = { words: {}, grammarFindings: [] };
type Found = Pick<SceneTextCheckResult, 'words' | 'grammarFindings'>;

/** The checkers of all texts on the page. */
export const textCheckers = new Set<TextChecker>();
const textsChanged = new Signal();

/** Whether a text of this novel is on the page. */
export const useHasCheckedText = (novelId: string) =>
  useSyncExternalStore(textsChanged.subscribe, () =>
    [...textCheckers].some(({ context }) => context.novelId === novelId),
  );

/** Checks a text whenever its writer pauses. Findings are moved along with the changes made during the check. */
export class TextChecker {
  private timer: ReturnType<typeof setTimeout> | undefined;
  private isChecking = false;
  /** True if another check was requested while one was running. */
  private isDue = false;
  /** The number of the latest check. Answers to earlier ones are ignored. */
  private checkNumber = 0;
  /** The changes made to the text since it was read for each running check. */
  private readonly changesDuringChecks = new Set<Mapping>();
  /** Findings that the writer has ignored. An answer that was already on its way may still contain them. */
  private readonly ignored: GrammarFinding[] = [];
  /** Words that the writer has just learnt, until the program has stored them. */
  private readonly learnedWords = new Set<string>();

  constructor(
    readonly editor: Editor,
    readonly context: CheckContext,
  ) {
    editor.on('transaction', this.onTransaction);
    textCheckers.add(this);
    textsChanged.emit();
  }

  dispose() {
    this.editor.off('transaction', this.onTransaction);
    clearTimeout(this.timer);
    this.checkNumber += 1;
    textCheckers.delete(this);
    textsChanged.emit();
  }

  /** Checks the text after the next pause in typing. */
  readonly checkSoon = () => {
    clearTimeout(this.timer);
    if (this.isChecking) this.isDue = true;
    else this.timer = setTimeout(() => this.check(), CHECK_DELAY_MS);
  };

  /**
   * Shows the program's findings for the stored text, if the editor has the same text. Otherwise the text is checked.
   */
  async showStored(result: SceneTextCheckResult) {
    const reading = this.read();
    const isPresent = (await hashOf(reading.text)) === result.contentHash;
    if (isPresent) this.checkNumber += 1;
    else this.checkSoon();
    reading.end(isPresent ? result : undefined);
  }

  /** Hides an ignored finding or learnt words at once. */
  forget({ words = [], finding }: { words?: readonly string[]; finding?: GrammarFinding }) {
    this.ignoreRunningCheck();
    if (finding) this.ignored.push(finding);
    for (const word of words) this.learnedWords.add(word);
    this.mark(this.known.words, this.known.findings);
  }

  /** Leaves learnt words to the checks again. The writer may remove them from the vocabulary. */
  endLearning(words: readonly string[]) {
    this.ignoreRunningCheck();
    for (const word of words) this.learnedWords.delete(word);
  }

  /** Repeats a running check, which does not know of a change yet. */
  private ignoreRunningCheck() {
    this.checkNumber += 1;
    if (this.isChecking) this.isDue = true;
  }

  /** All known findings, including hidden ones that return when an undo restores their words. */
  private get known() {
    const { state } = this.editor;
    const findings = grammarCheckKey.getState(state)?.source ?? [];
    return { words: spellcheckKey.getState(state)?.source ?? {}, findings };
  }

  private readonly onTransaction = ({ transaction, appendedTransactions }: EditorEvents['transaction']) => {
    for (const change of [transaction, ...appendedTransactions]) {
      if (!change.docChanged) continue;
      for (const changes of this.changesDuringChecks) changes.appendMapping(change.mapping);
      // New block ids are no change of the words.
      if (!change.getMeta(idTransaction)) this.checkSoon();
    }
  };

  private async check() {
    this.isChecking = true;
    this.isDue = false;
    this.checkNumber += 1;
    const { checkNumber } = this;
    const reading = this.read();
    const found = await this.ask(reading.text);
    reading.end(checkNumber === this.checkNumber ? found : undefined);
    this.isChecking = false;
    if (this.isDue) this.checkSoon();
  }

  private async ask(text: string): Promise<Found> {
    const { novelId, surface, targetRef } = this.context;
    if (!text.trim() || !this.editor.isEditable) return noFindings;
    try {
      return (await bridge.textCheck.checkDraft({ text, novelId, surface, targetRef })).data;
    } catch (error) {
      console.warn('Text check request failed; findings are unavailable.', error);
      return noFindings;
    }
  }

  /** Reads the text for a check. `end` shows the findings at their present places. */
  private read() {
    const { doc } = this.editor.state;
    const checked = this.context.isPlain ? readLines(doc) : readFormattedText(doc);
    const changes = new Mapping();
    const outdatedKeys = new Set(
      this.known.findings.filter(({ isCurrent }) => !isCurrent).map(({ key }) => key),
    );
    this.changesDuringChecks.add(changes);
    const end = (found: Found | undefined) => {
      this.changesDuringChecks.delete(changes);
      if (!found || this.editor.isDestroyed || !textCheckers.has(this)) return;
      const placed = placeFindings(doc, checked, found.grammarFindings);
      const findings = follow(placed, { mapping: changes, doc: this.editor.state.doc });
      if (!changes.maps.length) return this.mark(found.words, findings);
      // The check has not seen words that an undo has restored in the meantime. Their earlier findings stay.
      const { words, findings: known } = this.known;
      const text = checked.text.toLowerCase();
      const unseen = Object.entries(words).filter(([word]) => !text.includes(word));
      this.mark({ ...Object.fromEntries(unseen), ...found.words }, [
        ...findings,
        ...known.filter(({ key, isCurrent }) => isCurrent && outdatedKeys.has(key)),
      ]);
    };
    return { text: checked.text, end };
  }

  private mark(words: MisspeltWords, findings: readonly DecoratedGrammarFinding[]) {
    const { view } = this.editor;
    // New marks would interrupt an input method that is composing text.
    if (view.composing) return this.checkSoon();
    readCaret(view);
    const shownFindings = withoutIgnored(
      findings,
      this.ignored.map(({ text: matchedText, ...place }) => ({ ...place, matchedText })),
    );
    const misspelt = Object.entries(words).filter(([word]) => !this.learnedWords.has(word));
    showMarks(view, Object.fromEntries(misspelt), shownFindings);
  }
}

function showMarks(view: EditorView, words: MisspeltWords, findings: readonly DecoratedGrammarFinding[]) {
  const { tr } = view.state;
  tr.setMeta(spellcheckKey, { source: words }).setMeta(grammarCheckKey, { source: findings });
  view.dispatch(markPassiveUiSync(tr));
}

/** Removes all marks, for a text that cannot be edited at the moment. */
export const clearMarks = ({ view }: Editor) => showMarks(view, {}, []);

/** Checks the text of an editor while it is on the page. */
export function useTextChecker(
  editor: Editor | null,
  { novelId, surface, targetRef, isPlain }: CheckContext,
  /** Replaces the first check. */
  onReady: (checker: TextChecker) => void = (checker) => checker.checkSoon(),
) {
  const latest = useRef(onReady);
  latest.current = onReady;
  const { type, targetId, slot } = targetRef ?? {};
  useEffect(() => {
    if (!editor) return;
    const target = type && targetId ? { type, targetId, slot } : null;
    const checker = new TextChecker(editor, { novelId, surface, targetRef: target, isPlain });
    latest.current(checker);
    return () => checker.dispose();
  }, [editor, novelId, surface, type, targetId, slot, isPlain]);
}

async function hashOf(text: string): Promise<string> {
  const digest = await crypto.subtle.digest('SHA-256', new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, '0')).join('');
}
