// The pages of the program load it too.
import '../../src/ui/kit/keys/input';
import CssBaseline from '@mui/material/CssBaseline';
import { createTheme, ThemeProvider } from '@mui/material/styles';
import type { Editor } from '@tiptap/core';
import { I18nContextProvider } from 'react-admin';
import { flushSync } from 'react-dom';
import { createRoot } from 'react-dom/client';
import type { EditorDocument } from '#shared/documents/index';
import { mergeChanges, replaceDocument } from '../../src/ui/editor/editor-value';
import { FancyEditor, type FancyEditorProps } from '../../src/ui/editor/FancyEditor';
import { FormatSettingsContext } from '../../src/ui/editor/format-settings';
import * as models from '../../src/ui/editor/pending-text-plugin';
import { createTexts } from '../../src/ui/i18n/index';
import { darkTheme, lightTheme } from '../../src/ui/kit/look/themes';
import { goToChange } from '../../src/ui/kit/undo/go-to-change';
import '../../src/ui/shell/fonts.css';
import { openBareEditor } from './bare-editor';
import { longScene, manyEntries, sampleEntries, sampleScene } from './sample-scene';

/**
 * The look is chosen in the address: `?theme=dark` gives the dark theme, and any other value or
 * none the light one.
 */
const isDark = new URLSearchParams(location.search).get('theme') === 'dark';
const theme = createTheme((isDark ? darkTheme : lightTheme) as Parameters<typeof createTheme>[0]);
const texts = createTexts('en');
const format = {
  settings: {
    fontFamily: 'robotoSerif',
    textSize: 'md',
    lineHeight: 'normal',
    paragraphSpacing: 'normal',
    textIndent: 'level0',
    pageWidth: 'comfortable',
    textAlign: 'left',
  },
  updateSettings: () => {},
  resetSettings: () => {},
};

type Settings = Partial<FancyEditorProps>;

interface Card {
  editor: Editor | null;
  /** Every document that the editor has reported. */
  changes: EditorDocument[];
  settings: Settings;
}

/**
 * The array is emptied and filled in place, never replaced, because `workbench.cards` hands out
 * this same array. It is no React state, so a change to it is in sight only after `draw`.
 */
const cards: Card[] = [];
const root = createRoot(document.getElementById('root')!);

/**
 * `flushSync` makes React update the page before `draw` returns, so a caller can look for the new
 * elements at once. `card.settings` are spread last: an `onChange` or `onEditorReady` among them
 * takes the place of the one here, and then `changes` or `editor` of the card is not filled.
 */
function draw() {
  flushSync(() =>
    root.render(
      <I18nContextProvider value={texts}>
        <ThemeProvider theme={theme}>
          <CssBaseline />
          <FormatSettingsContext value={format}>
            <main style={{ maxWidth: 860, margin: '2rem auto' }}>
              {cards.map((card, index) => (
                <section
                  key={index}
                  style={{
                    contentVisibility: 'auto',
                    containIntrinsicSize: 'auto 1200px',
                    padding: '1rem 0',
                  }}
                >
                  <FancyEditor
                    onChange={(changed) => card.changes.push(changed)}
                    onEditorReady={(editor) => {
                      card.editor = editor;
                    }}
                    {...card.settings}
                  />
                </section>
              ))}
            </main>
          </FormatSettingsContext>
        </ThemeProvider>
      </I18nContextProvider>,
    ),
  );
}

/** Functions for tests, benchmarks and the browser's console. */
const workbench = {
  cards,
  sampleScene,
  sampleEntries,
  longScene,
  manyEntries,
  mergeChanges,
  replaceDocument,
  goToChange,
  models,
  openBareEditor,
  /** Shows these editors in place of the earlier ones. */
  open(...settings: Settings[]) {
    // The empty list is drawn first because the sections have their index as key. Without that
    // step React would keep the editor at index 0 and only give it other properties, instead of
    // mounting a new one.
    cards.length = 0;
    draw();
    cards.push(...settings.map((each) => ({ editor: null, changes: [], settings: each })));
    draw();
  },
  speak: (language: string) => texts.changeLocale(language),
  /** Changes the properties of an editor. */
  update(settings: Settings, index = 0) {
    // `index` must be that of an open card, otherwise the next line throws. The settings are
    // merged at their top level: `update({ sceneId: 'b' })` keeps the earlier `value`, while a new
    // `value` replaces the old one whole.
    const card = cards[index]!;
    card.settings = { ...card.settings, ...settings };
    draw();
  },
};

export type Workbench = typeof workbench;
// As a global, `workbench` can be reached from scripts that run in the page without an import.
Object.assign(globalThis, { workbench });

workbench.open({ value: sampleScene(), loreEntries: sampleEntries(), sceneId: 'sample' });
