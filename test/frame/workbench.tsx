/*
 * Registers two small screens and a placeholder for four sidebar panels in the program's own
 * lists, then loads the real main module, so the real shell runs around them. Text typed into the
 * title goes through `useAutosave` to `program.saveTitle`, while flags on the shared `program`
 * object tell the screens what to show and record what has been opened.
 */
import { EditorContent, useEditor } from '@tiptap/react';
import StarterKit from '@tiptap/starter-kit';
import { useEffect } from 'react';
import { Link } from 'react-router';
import { beforeChange } from '../../src/ui/kit/records/pending-changes';
import { useAutosave } from '../../src/ui/kit/saving/autosave';
import { useOptionalUndoActions } from '../../src/ui/kit/undo/UndoRedoProvider';
import { usePageEvent } from '../../src/ui/kit/window-events';
import { screens, sidebarPanels } from '../../src/ui/shell/areas';
import { program } from './small-program';

/** A screen with a chapter title that is saved while it is typed, and links to other pages. */
function TitleScreen() {
  const title = useAutosave({
    statusKey: 'chapter-title-one',
    stored: program.title,
    save: program.saveTitle,
    delay: 200,
  });
  usePageEvent('tamberlyn:storyRestored', title.discard);
  // Effects run after the mount, so the flag tells that the title screen has really been shown,
  // and it stays set when the screen is left.
  useEffect(() => {
    program.isTitleOpen = true;
  }, []);
  return (
    <div style={{ paddingTop: 100 }}>
      <div data-undo-scope="chapter" data-chapter-id="one">
        <input
          id="title"
          value={title.value}
          onChange={(event) => title.change(event.target.value)}
          {...title.focusHandlers}
        />
      </div>
      <Scene />
      <input id="plain" />
      <Link id="link" to="/novels">
        Novels
      </Link>
      <a id="plain-link" href="#/novels">
        Novels
      </a>
    </div>
  );
}

function Scene() {
  const undo = useOptionalUndoActions();
  const editor = useEditor({
    extensions: [StarterKit],
    // Without undo actions around it, the optional call does nothing and the editor still works.
    onCreate: ({ editor }) => undo?.follow(editor, () => false),
  });
  usePageEvent('tamberlyn:sceneAiApplied', () => beforeChange.emit());
  return (
    <div data-scene-id="opening">
      <EditorContent editor={editor} id="scene" />
    </div>
  );
}

const Panel = () => <p>Panel</p>;

function BrokenScreen() {
  // Thrown while rendering, so an error boundary can catch it. Once `hasMap` is set, a new render
  // succeeds.
  if (!program.hasMap) throw new Error('The map of this screen is lost.');
  return <p>The map</p>;
}

screens.push(
  { path: '/novels/:novelId/settings/title', screen: TitleScreen },
  { path: '/broken', screen: BrokenScreen },
);
Object.assign(sidebarPanels, { lore: Panel, notes: Panel, chat: Panel, search: Panel });

// The bars read the lists of screens when they load, so these must be complete before.
await import('../../src/ui/main');
