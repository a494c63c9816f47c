/*
 * Checks that source files import only from the rooms that their own room may know, and ends with
 * exit code 1 if one does not. The table of rooms is completed first, since the entries for
 * `main/app` and `ui` are derived from those before them. Then each import in a file that is not a
 * test is turned into a place below `src` and looked up in the list of the importing room.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { programFolder } from './ground.js';

/** The rooms of the house, and which others each of them may know. Tests may look everywhere. */
const rooms = {
  shared: [],
  ruleproof: [],
  host: ['shared'],
  bridge: ['shared'],
  'ui/i18n': ['shared', 'ui/kit'],
  'ui/kit': ['shared', 'ui/i18n'],
  ...screens({
    editor: ['lore', 'textcheck', 'writing'],
    novel: ['editor', 'lore', 'manuscript'],
    models: [],
    jobs: ['models'],
    prompts: ['novel', 'models', 'lore'],
    textcheck: ['editor', 'novel', 'manuscript'],
    writing: ['editor', 'novel', 'models', 'jobs', 'prompts', 'manuscript'],
    manuscript: ['editor', 'novel', 'textcheck', 'writing', 'floaters'],
    lore: ['editor', 'novel', 'prompts', 'writing'],
    notes: ['editor', 'novel', 'writing'],
    chat: ['editor', 'novel', 'models', 'jobs', 'prompts', 'textcheck'],
    novels: ['novel', 'models', 'prompts', 'textcheck', 'manuscript', 'chat'],
    revisions: ['novel'],
    search: ['novel', 'chat'],
    floaters: ['lore', 'manuscript', 'chat'],
  }),
  'main/storage': ['shared'],
  'main/records': ['shared', 'main/storage'],
  'main/llm': ['shared', 'host', 'main/storage', 'main/records', 'main/scripted'],
  'main/story': ['shared', 'main/storage', 'main/records'],
  'main/textcheck': ['shared', 'host', 'ruleproof', 'main/storage', 'main/records', 'main/story'],
  'main/prompts': ['shared', 'main/storage', 'main/records', 'main/llm', 'main/story'],
  'main/chat': ['shared', 'main/storage', 'main/records', 'main/llm', 'main/story', 'main/prompts'],
  'main/scripted': ['shared', 'main/storage', 'main/llm', 'main/story', 'main/prompts'],
};
/** Composes them all. */
rooms['main/app'] = Object.keys(rooms).filter((room) => !room.startsWith('ui') && room !== 'bridge');

/** Puts the screens into their frame. No screen knows it. */
rooms.ui = Object.keys(rooms).filter((room) => room === 'shared' || room.startsWith('ui/'));

/** Every screen knows the toolkit, and of the others those whose parts it shows. */
function screens(known) {
  // Permissions are not passed on: `notes` may know `editor`, and `editor` may know `lore`, yet
  // `notes` may not import from `lore`.
  const page = ([name, others]) => [
    `ui/${name}`,
    ['shared', 'ui/i18n', 'ui/kit', ...others.map((other) => `ui/${other}`)],
  ];
  return Object.fromEntries(Object.entries(known).map(page));
}

const source = join(programFolder, 'src');
/**
 * The first match wins, so `ui` must stay behind the `ui/` rooms in the table. It then receives
 * just the files that no screen claims, such as one directly in `src/ui`.
 */
const roomOf = (path) => Object.keys(rooms).find((room) => `${path}/`.startsWith(`${room}/`));

/** `#shared/records/notes` and `../storage/hashes` as places below `src`. */
function placeOf(specifier, file) {
  if (specifier.startsWith('#')) return specifier.slice(1);
  // Packages get an empty place, which belongs to no room, so they are not checked.
  if (!specifier.startsWith('.')) return '';
  return relative(source, join(dirname(file), specifier))
    .split(sep)
    .join('/');
}

const faults = readdirSync(source, { recursive: true })
  .filter((name) => /\.tsx?$/.test(name) && !name.includes('.test.'))
  .flatMap((name) => {
    const file = join(source, name);
    const room = roomOf(name.split(sep).join('/'));
    const imports = readFileSync(file, 'utf8').matchAll(/(?:from|import\(|import)\s*'([^']+)'/g);
    // No room lists itself, so imports within a room need the exception below. For example, a file
    // in `ui/search` may import `../chat/panel`, but `../lore/panel` is reported, because
    // `ui/lore` is not in its list.
    return [...imports]
      .map(([, specifier]) => ({ specifier, other: roomOf(placeOf(specifier, file)) }))
      .filter(({ other }) => room && other && other !== room && !rooms[room].includes(other))
      .map(({ specifier }) => `src/${name} must not know '${specifier}'.`);
  });
// All faults are printed before the exit, so one run shows the complete list.
for (const fault of faults) console.error(fault);
process.exit(faults.length ? 1 : 0);
