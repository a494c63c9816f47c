import type { Editor } from '@tiptap/core';
import type { ComponentType } from 'react';
import { part } from '../kit/parts';
import type { RewriteTarget } from '../kit/window-events';

/** What other areas add to every editor, one line each. Extensions stand in `buildEditorExtensions`. */

export interface SelectionToolProps {
  /** Null where the writer is in none of the texts that share a toolbar. */
  editor: Editor | null;
  /** What the text belongs to. */
  target: RewriteTarget | undefined;
}

/** Beside the format buttons over selected text, a card each. A tool that shows nothing has none. */
export const selectionTools: ComponentType<SelectionToolProps>[] = [
  part(() => import('../writing/rewrite/RewriteActionsMenu'), 'RewriteActionsMenu'),
];
