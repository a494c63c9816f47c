/*
 * Writes small prompt libraries into a temporary folder and checks what is read back: the rows,
 * the error message for each kind of broken library, the search for the folder and the form of the
 * ids. Each broken case differs from the working sample in one file, so its message can only come
 * from that change.
 */
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { findPromptLibrary, loadPromptLibraryFiles, toSnakeId } from './files';

let folder: string;
// A new folder for each test matters because `load` never deletes: a file left out with null would
// otherwise still be there from an earlier test.
beforeEach(() => {
  folder = mkdtempSync(join(tmpdir(), 'library-'));
});
afterEach(() => rmSync(folder, { recursive: true }));

/** Two prompts; the first includes the second. Tests replace single files, or leave them out with null. */
const files = {
  'manifest.yaml': 'schemaVersion: 1\ndefaultLocale: en\nlocales: [en, uk]\nprompts: [scene-beat, style]',
  'prompts/scene-beat/prompt.yaml': `
    schemaVersion: 1
    libraryId: scene-beat
    type: scene_beat_completion
    category: writing
    dependencies: [style]
    inputs:
      - { key: targetLength, type: custom_content, settings: { allowDropdown: true, options: [{ key: short, color: red }] } }
      - { key: lore, type: content_selection, settings: { lore_entry: { enabled: true } } }
      - { key: loud, type: checkbox }`,
  'prompts/scene-beat/locales/en.yaml': `
    name: Scene Beat
    inputs:
      targetLength: { label: Length, options: { short: Short } }
      lore: { label: Lore }
      loud: { label: Loud, description: In capitals }
    messages: [{ role: user, file: sceneBeatV2.TAMBERPROMPT.MD }]`,
  'prompts/scene-beat/locales/en/sceneBeatV2.TAMBERPROMPT.MD': '  One\r\nTwo\rThree \r\n\r\n',
  'prompts/style/prompt.yaml': 'schemaVersion: 1\nlibraryId: style\ntype: component\ncategory: tone',
  'prompts/style/locales/en.yaml': 'name: Style\nmessages: []',
};

/**
 * The changes are spread last, so they replace sample files of the same path. Calling it without
 * changes loads the working sample.
 */
function load(changes: Partial<Record<keyof typeof files, string | null>> = {}) {
  for (const [path, text] of Object.entries({ ...files, ...changes })) {
    if (text === null) continue;
    // The paths are nested and several files share a folder; `recursive` creates the parents and
    // accepts folders that already exist.
    mkdirSync(dirname(join(folder, path)), { recursive: true });
    writeFileSync(join(folder, path), text);
  }
  return loadPromptLibraryFiles(folder);
}

test('the files become rows, with ids made of their names', () => {
  const library = load();
  expect(library.promptLibraryPrompts).toMatchObject([
    {
      id: 'prompt_lib_scene-beat',
      libraryId: 'scene-beat',
      name: 'Scene Beat',
      description: null,
      version: 1,
    },
    { id: 'prompt_lib_style', type: 'component', autoAdd: false },
  ]);
  // Positions follow the order in prompt.yaml. The option's `key` becomes `id` and gains its label
  // from the locale file, while settings without an options list pass through, and missing
  // settings become null.
  expect(library.promptLibraryInputs).toMatchObject([
    {
      id: 'plinput_scene_beat_target_length',
      position: 0,
      name: 'Length',
      settings: { allowDropdown: true, options: [{ id: 'short', label: 'Short' }] },
    },
    { position: 1, settings: { lore_entry: { enabled: true } } },
    { position: 2, description: 'In capitals', settings: null },
  ]);
  // toMatchObject ignores additional properties, so the loss of `color` needs a check of its own.
  expect(library.promptLibraryInputs[0]?.settings).not.toHaveProperty('options.0.color');
  // The sample mixes CRLF and a lone CR. Both become LF and the blank end is cut, but the two
  // leading spaces remain.
  expect(library.promptLibraryMessages).toEqual([
    {
      id: 'plmsg_scene_beat_scene_beat_v2',
      promptLibraryId: 'prompt_lib_scene-beat',
      position: 0,
      role: 'user',
      content: '  One\nTwo\nThree',
    },
  ]);
  expect(library.promptLibraryDependencies).toMatchObject([
    { id: 'pldep_scene_beat_style', dependencyPromptLibraryId: 'prompt_lib_style' },
  ]);
});

/**
 * The broken files are made by replacing a piece of these texts. If the sample changes and the
 * piece is no longer found, `replace` returns the text unchanged and the case loads without an
 * error.
 */
const meta = files['prompts/scene-beat/prompt.yaml'];
const texts = files['prompts/scene-beat/locales/en.yaml'];
const entry = 'Prompt library entry "scene-beat"';
// The first item is both the test's title and the full expected message. Three entries of `style`
// report it twice, because the first one is not a repeat.
test.each<[string, Parameters<typeof load>[0]]>([
  [
    'Prompt library manifest default locale "de" is not listed in locales.',
    { 'manifest.yaml': 'schemaVersion: 1\ndefaultLocale: de\nlocales: [en]\nprompts: []' },
  ],
  [
    'Prompt library manifest contains duplicate library ids: style, style',
    { 'manifest.yaml': 'schemaVersion: 1\ndefaultLocale: en\nlocales: [en]\nprompts: [style, style, style]' },
  ],
  [`${entry} is missing prompt.yaml.`, { 'prompts/scene-beat/prompt.yaml': null }],
  [`${entry} is missing locales/en.yaml.`, { 'prompts/scene-beat/locales/en.yaml': null }],
  [
    `${entry} has mismatched libraryId "other".`,
    { 'prompts/scene-beat/prompt.yaml': meta.replace('libraryId: scene-beat', 'libraryId: other') },
  ],
  [
    `${entry} contains duplicate input key "lore".`,
    { 'prompts/scene-beat/prompt.yaml': meta.replace('key: loud', 'key: lore') },
  ],
  [
    `${entry} is missing locale metadata for input "loud".`,
    { 'prompts/scene-beat/locales/en.yaml': texts.replace('loud:', 'quiet:') },
  ],
  [
    `${entry} is missing locale option label for "targetLength.short".`,
    { 'prompts/scene-beat/locales/en.yaml': texts.replace('short: Short', 'long: Long') },
  ],
  [
    `${entry} is missing message file "sceneBeatV2.TAMBERPROMPT.MD".`,
    { 'prompts/scene-beat/locales/en/sceneBeatV2.TAMBERPROMPT.MD': null },
  ],
  [
    'Prompt library entry "prompt_lib_scene-beat" depends on missing prompt "tone".',
    { 'prompts/scene-beat/prompt.yaml': meta.replace('[style]', '[tone]') },
  ],
])('%s', (message, changes) => {
  // Given an Error, toThrow compares the whole message; a plain string would also accept a part of
  // it.
  expect(() => load(changes)).toThrow(new Error(message));
});

test('the first folder with a manifest has the library', () => {
  const library = join(folder, 'prompt-library');
  mkdirSync(library);
  // The folder exists by now but has no manifest, which is not enough to be found.
  expect(() => findPromptLibrary([folder])).toThrow('Bundled prompt library not found in prompt-library.');
  // An empty manifest will do, since the search looks only at whether the file exists and does not
  // parse it.
  writeFileSync(join(library, 'manifest.yaml'), '');
  expect(findPromptLibrary([join(folder, 'elsewhere'), folder])).toBe(library);
});

// The cases cover a change from small to capital letters, a hyphen, and runs of other characters
// at the ends and in the middle.
test.each([
  ['sceneBeatV2', 'scene_beat_v2'],
  ['scene-beat', 'scene_beat'],
  ['__Chat  (default)!', 'chat_default'],
])('%s in an id is %s', (text, id) => expect(toSnakeId(text)).toBe(id));
