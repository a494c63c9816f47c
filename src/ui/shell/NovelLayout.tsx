import { Layout, type LayoutProps } from 'react-admin';
import { novelDialogs, novelInnerProviders, novelProviders } from './areas';
import { NovelEditorAppBar } from './bars/NovelEditorAppBar';
import { Nested } from './Nested';
import { NovelEditorLayout } from './NovelEditorLayout';
import { NovelSidebarProvider } from './NovelSidebarProvider';
import { NovelSidebar } from './sidebar/NovelSidebar';
import { hasSidebar } from './sidebar/tabs';
import { UndoRedoProvider } from './undo/UndoRedoProvider';

const nothing = () => null;
const contextOffset = 'var(--tamber-context-layout-offset, var(--tamber-context-bar-height, 0px))';
const wrappers = [
  ...novelProviders,
  NovelEditorLayout,
  NovelSidebarProvider,
  UndoRedoProvider,
  ...novelInnerProviders,
];

/** The frame of every page of an open novel. */
export function NovelLayout(props: LayoutProps) {
  return (
    <Nested wrappers={wrappers}>
      <Layout
        {...props}
        appBar={NovelEditorAppBar}
        menu={nothing}
        sidebar={hasSidebar ? NovelSidebar : nothing}
        sx={{
          minWidth: 0,
          '& .RaLayout-appFrame': { mt: 0 },
          '& .RaLayout-contentWithSidebar': { minWidth: 0 },
          '& .RaLayout-content': {
            minWidth: 0,
            maxWidth: 1280,
            mx: 'auto',
            px: 2,
            pt: contextOffset,
            scrollPaddingTop: contextOffset,
          },
        }}
      />
      {novelDialogs.map((Dialog, index) => (
        <Dialog key={index} />
      ))}
    </Nested>
  );
}
