import { type ReactNodeViewProps, ReactNodeViewRenderer } from '@tiptap/react';
import type { ComponentType } from 'react';

/** A view that is drawn again when the block's attributes change, and not for every key typed inside the block. */
export const blockView = (view: ComponentType<ReactNodeViewProps>) =>
  ReactNodeViewRenderer(view, {
    update({ oldNode, newNode, updateProps }) {
      if (oldNode.attrs !== newNode.attrs) updateProps();
      return true;
    },
  });
