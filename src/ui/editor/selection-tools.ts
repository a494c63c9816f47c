import type { Editor } from '@tiptap/core';
import type { ComponentType } from 'react';
import { part } from '../kit/frame/lazy-parts';
import type { RewriteTarget } from '../kit/window-events';

/** The tools that other areas add to the toolbars of every editor. */

export interface SelectionToolProps {
  /** Null when the focus is in none of the texts that share the toolbar. */
  editor: Editor | null;
  /** The record that the text belongs to. */
  target: RewriteTarget | undefined;
}

/** The tools for selected text. Each has a card beside the format buttons, unless it renders nothing. */
export const selectionTools: ComponentType<SelectionToolProps>[] = [
  part(() => import('../writing/rewrite/RewriteActionsMenu'), 'RewriteActionsMenu'),
];
