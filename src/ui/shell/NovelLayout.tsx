import type { ReactNode } from 'react';
import { NovelEditorLayout } from '../kit/frame/NovelEditorLayout';
import { NovelSidebarProvider } from '../kit/frame/NovelSidebarProvider';
import { UndoRedoProvider } from '../kit/undo/UndoRedoProvider';
import { novelDialogs, novelInnerProviders, novelProviders } from './areas';
import { NovelEditorAppBar } from './bars/NovelEditorAppBar';
import { Nested } from './Nested';
import { PageFrame } from './PageFrame';
import { NovelSidebar } from './sidebar/NovelSidebar';

const contextOffset = 'var(--tamber-context-layout-offset, var(--tamber-context-bar-height, 0px))';
const wrappers = [
  ...novelProviders,
  NovelEditorLayout,
  NovelSidebarProvider,
  UndoRedoProvider,
  ...novelInnerProviders,
];

/** The frame of every page of an open novel. */
export function NovelLayout({ children }: { children?: ReactNode }) {
  return (
    <Nested wrappers={wrappers}>
      <PageFrame
        bar={NovelEditorAppBar}
        sidebar={NovelSidebar}
        sx={{ maxWidth: 1280, mx: 'auto', px: 2, pt: contextOffset, scrollPaddingTop: contextOffset }}
      >
        {children}
      </PageFrame>
      {novelDialogs.map((Dialog, index) => (
        <Dialog key={index} />
      ))}
    </Nested>
  );
}
