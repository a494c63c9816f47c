import { useEffect, useRef } from 'react';
import type { EditorDocument } from '#shared/documents/index';
import type { ChangedThing } from '#shared/records/undo';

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
  /** The selection is read when the rewriting begins: until then the text around it may change. */
  scope: 'selection' | 'scene';
  mode: 'make_longer' | 'make_shorter' | 'custom' | 'prompt';
}

/** What parts of one page tell each other, with what goes along. Other windows do not hear it. */
export interface PageEvents {
  /** Acts, chapters or scenes changed elsewhere: load them again. */
  'tamberlyn:novelStructureChanged': undefined;
  /**
   * An undo, redo or restore has stored another state of these things. An editor that shows one of them takes it,
   * focused or not. Who has sent this goes on when all that is handed to `waitFor` is done.
   */
  'tamberlyn:storyRestored': { entries: ChangedThing[]; waitFor: (taken: Promise<unknown>) => void };
  /** The writer has taken a text of the AI, which is in the editor by now. It becomes an undo step of its own. */
  'tamberlyn:sceneAiApplied': {
    sceneId: string;
    /** A new one. What else belongs to the step is saved with it as `__undoGroupId`. */
    undoGroupId: string;
    /** The scene's text without that of the AI: undo leads back to it. */
    textBefore: EditorDocument;
    /** The step of the parts that were taken before: this one has them too, and comes in its place. */
    continues?: string;
    /** More parts of the same rewriting follow. */
    isGoingOn?: boolean;
    appliedProse: string;
    source: 'beat_apply' | 'rewrite_apply' | 'dialogue_line_insert';
  };
  /** One click has changed several scenes in their editors. Together they are one undo step, under a new group. */
  'tamberlyn:scenesChangedTogether': {
    undoGroupId: string;
    /** By scene. */
    textsBefore: ReadonlyMap<string, EditorDocument>;
  };
  'tamberlyn:clearSceneSelections': { sourceSceneId: string | null };
  'tamberlyn:textEnhancementRequested': RewriteRequest;
  'tamberlyn:open-llm-providers-dialog': undefined;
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

/** Returns what ends the listening. */
export function listen<N extends Name>(name: N, listener: Listener<N>): () => void {
  const hear = (event: Event) => listener((event as CustomEvent<PageEvents[N]>).detail);
  window.addEventListener(name, hear);
  return () => window.removeEventListener(name, hear);
}

/** Listens while the component is mounted; the listener may be a new function on every render. */
export function usePageEvent<N extends Name>(name: N, listener: Listener<N>) {
  const latest = useRef(listener);
  latest.current = listener;
  useEffect(() => listen(name, (detail) => latest.current(detail)), [name]);
}
