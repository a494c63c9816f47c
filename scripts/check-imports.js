import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { programFolder } from './build-state.js';

/** The folders that each folder of the source may import from. Tests may import everything. */
const allowedImports = {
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
/** `main/app` connects all parts of the program. */
allowedImports['main/app'] = Object.keys(allowedImports).filter(
  (folder) => !folder.startsWith('ui') && folder !== 'bridge',
);

/** `ui` connects the screens, which may not import it. */
allowedImports.ui = Object.keys(allowedImports).filter(
  (folder) => folder === 'shared' || folder.startsWith('ui/'),
);

/** Every screen may import the toolkit, and the screens whose components it shows. */
function screens(importsByScreen) {
  const page = ([name, others]) => [
    `ui/${name}`,
    ['shared', 'ui/i18n', 'ui/kit', ...others.map((other) => `ui/${other}`)],
  ];
  return Object.fromEntries(Object.entries(importsByScreen).map(page));
}

const source = join(programFolder, 'src');
const folderOf = (path) => Object.keys(allowedImports).find((folder) => `${path}/`.startsWith(`${folder}/`));

/** Converts an import such as `#shared/records/notes` or `../storage/hashes` to a path below `src`. */
function resolveImport(specifier, file) {
  if (specifier.startsWith('#')) return specifier.slice(1);
  if (!specifier.startsWith('.')) return '';
  return relative(source, join(dirname(file), specifier))
    .split(sep)
    .join('/');
}

const faults = readdirSync(source, { recursive: true })
  .filter((name) => /\.tsx?$/.test(name) && !name.includes('.test.'))
  .flatMap((name) => {
    const file = join(source, name);
    const folder = folderOf(name.split(sep).join('/'));
    const imports = readFileSync(file, 'utf8').matchAll(/(?:from|import\(|import)\s*'([^']+)'/g);
    return [...imports]
      .map(([, specifier]) => ({ specifier, other: folderOf(resolveImport(specifier, file)) }))
      .filter(({ other }) => folder && other && other !== folder && !allowedImports[folder].includes(other))
      .map(({ specifier }) => `src/${name} must not know '${specifier}'.`);
  });
for (const fault of faults) console.error(fault);
process.exit(faults.length ? 1 : 0);
