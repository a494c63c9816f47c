import type { ComponentType } from 'react';
import type { SelectionToolProps } from '../editor/SelectionBubbleMenu';
import { part } from '../kit/frame/lazy-parts';

/** The tools for selected text in all toolbars. Each stands beside the format buttons, unless it renders nothing. */
export const selectionTools: ComponentType<SelectionToolProps>[] = [
  part(() => import('./rewrite/RewriteActionsMenu'), 'RewriteActionsMenu'),
];
