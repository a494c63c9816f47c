/*
 * Wraps the pages of a novel in the providers they share and in a frame with the editor's bar and
 * sidebar. The dialogs stand beside the frame but inside the same providers, so they can use the
 * same contexts as the pages. When moving a provider, keep it inside those whose context it reads.
 */
import type { ReactNode } from 'react';
import { NovelEditorLayout } from '../kit/frame/NovelEditorLayout';
import { NovelSidebarProvider } from '../kit/frame/NovelSidebarProvider';
import { UndoRedoProvider } from '../kit/undo/UndoRedoProvider';
import { FormatSettingsProvider } from '../manuscript/FormatSettingsProvider';
import { NovelEditorProvider } from '../novel/NovelEditorProvider';
import { novelDialogs } from './areas';
import { NovelEditorAppBar } from './bars/NovelEditorAppBar';
import { PageFrame } from './PageFrame';
import { NovelSidebar } from './sidebar/NovelSidebar';

/**
 * Takes the layout offset if it is set, otherwise the height of the bar, otherwise 0. It serves as
 * both padding and scroll padding, so that an element scrolled into view stops below the bar and
 * not behind it.
 */
const contextOffset = 'var(--tamber-context-layout-offset, var(--tamber-context-bar-height, 0px))';

/** The frame of every page of an open novel. */
export const NovelLayout = ({ children }: { children?: ReactNode }) => (
  <NovelEditorProvider>
    <NovelEditorLayout>
      <NovelSidebarProvider>
        <UndoRedoProvider>
          <FormatSettingsProvider>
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
          </FormatSettingsProvider>
        </UndoRedoProvider>
      </NovelSidebarProvider>
    </NovelEditorLayout>
  </NovelEditorProvider>
);
