import type { Editor } from '@tiptap/core';
import { useEffect, useEffectEvent } from 'react';
import type { EditorDocument } from '#shared/documents/index';
import type { KindOfChange, UndoHistoryEntry } from '#shared/records/undo';

export type RewriteTarget =
  | { type: 'scene' | 'note'; id: string }
  | {
      type: 'loreEntry';
      id: string;
      fieldKind: 'description' | 'custom_text';
      fieldId?: string;
      fieldLabel?: string;
    };

export interface RewriteRequest {
  target: RewriteTarget;
  /** The selection is read when the rewriting begins, because the text may change until then. */
  scope: 'selection' | 'scene';
  mode: 'make_longer' | 'make_shorter' | 'custom' | 'prompt';
}

/** The events within one page, with their data. Other windows do not receive them. */
export interface PageEvents {
  /** Acts, chapters or scenes were changed elsewhere and must be read again. */
  'tamberlyn:novelStructureChanged': undefined;
  /**
   * An undo or redo has stored another state of these things. Editors that show them read them again and pass themselves
   * to `waitFor`. The sender waits until they have.
   */
  'tamberlyn:storyRestored': {
    entries: KindOfChange[];
    waitFor: (update: Promise<Editor | null>) => void;
  };
  /**
   * The program is about to undo a change. What the page knows of the same text, but has not stored, is sent now. If that is a
   * newer step, the listener calls `addStep`, and the new step is undone instead.
   */
  'tamberlyn:undoBegins': { entry: UndoHistoryEntry; addStep: () => void };
  /** An undo or redo has changed a text or something else on the page. A card above it closes, or it would hide that. */
  'tamberlyn:undoneOnPage': undefined;
  /** Words of the AI have become the writer's. They are in the editor already and become an undo step of their own. */
  'tamberlyn:sceneAiApplied': {
    sceneId: string;
    /** A new group. Other changes that belong to the step are saved with it as `__undoGroupId`. */
    undoGroupId: string;
    /** The text of the scene without these words, which an undo restores. */
    textBefore: EditorDocument;
    /**
     * The undo group of the parts that were accepted before. This step includes and replaces it. If it is the same group, the
     * words are added to its step.
     */
    continues?: string;
  };
  /** The writer has kept a text of the AI, with all its parts, and has closed its frame. */
  'tamberlyn:sceneAiKept': {
    sceneId: string;
    /** The undo steps with the text, in their order. There are several if the writer has changed it while it grew. */
    undoGroupIds: string[];
    keptProse: string;
    source: 'beat_apply' | 'rewrite_apply' | 'dialogue_line_insert';
  };
  /** One act of the writer has changed the texts of these editors. The changes are one undo step with a new group. */
  'tamberlyn:textsChangedTogether': {
    undoGroupId: string;
    textsBefore: ReadonlyMap<Editor, EditorDocument>;
  };
  'tamberlyn:clearSceneSelections': { sourceSceneId: string | null };
  'tamberlyn:textEnhancementRequested': RewriteRequest;
  'tamberlyn:open-llm-providers-dialog': undefined;
  'tamberlyn:open-check-settings-dialog': undefined;
  'chat:pending-merge': undefined;
}

type Name = keyof PageEvents;
type Listener<N extends Name> = (detail: PageEvents[N]) => void;

/** `announce('tamberlyn:clearSceneSelections', { sourceSceneId })` */
export function announce<N extends Name>(
  name: N,
  ...[detail]: PageEvents[N] extends undefined ? [] : [PageEvents[N]]
) {
  window.dispatchEvent(new CustomEvent(name, { detail }));
}

export function listen<N extends Name>(name: N, listener: Listener<N>): () => void {
  const onEvent = (event: Event) => listener((event as CustomEvent<PageEvents[N]>).detail);
  window.addEventListener(name, onEvent);
  return () => window.removeEventListener(name, onEvent);
}

type WindowListeners = { [Name in keyof WindowEventMap]?: (event: WindowEventMap[Name]) => unknown };

/**
 * Listens to the browser's events on the whole page, for shortcuts and for everything that closes when the writer goes
 * elsewhere. A listener that returns true has taken the event, which then goes no further.
 */
export function useWindowListeners(listeners: WindowListeners, { isOn = true, capture = false } = {}) {
  const onEvent = useEffectEvent((event: Event) => {
    const listener = listeners[event.type as keyof WindowEventMap] as (event: Event) => unknown;
    if (listener(event) !== true) return;
    event.preventDefault();
    event.stopPropagation();
  });
  // biome-ignore lint/correctness/useExhaustiveDependencies: the names of the events stay the same
  useEffect(() => {
    if (!isOn) return;
    const end = new AbortController();
    for (const name of Object.keys(listeners))
      window.addEventListener(name, onEvent, { capture, signal: end.signal });
    return () => end.abort();
  }, [isOn, capture]);
}

/** Listens while the component is mounted; the listener may be a new function on every render. */
export function usePageEvent<N extends Name>(name: N, listener: Listener<N>) {
  const onEvent = useEffectEvent(listener);
  useEffect(() => listen(name, onEvent), [name]);
}
