/*
 * Reports imports between source folders that go against a fixed order, and ends with exit code 1
 * if there are any. Every TypeScript file except tests is searched for import specifiers. Each
 * specifier becomes a path below `src`, then the folder that holds it, and the lists decide
 * whether the pair is allowed.
 */
import { readdirSync, readFileSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';
import { programFolder } from './build-state.js';

/** The folders of the source in their order: each may import those that stand before it in the same list. */
const orders = [
  [
    ...['shared', 'host', 'main/storage', 'main/records', 'main/llm', 'main/story', 'main/textcheck'],
    ...['main/prompts', 'main/chat', 'main/scripted', 'main/app'],
  ],
  ['ruleproof', 'main/textcheck'],
  ['shared', 'bridge'],
  [
    ...['shared', 'ui/i18n', 'ui/kit', 'ui/models', 'ui/jobs', 'ui/novel', 'ui/editor', 'ui/textcheck'],
    ...['ui/prompts', 'ui/writing', 'ui/lore', 'ui/notes', 'ui/chat', 'ui/floaters', 'ui/manuscript'],
    ...['ui/revisions', 'ui/search', 'ui/novels', 'ui/shell'],
  ],
];

const source = join(programFolder, 'src');
/**
 * The added slashes make whole folder names match, so `ui/notes` does not claim a path such as
 * `ui/notes-old/list`.
 */
const folderOf = (path) => orders.flat().find((folder) => `${path}/`.startsWith(`${folder}/`));
/**
 * A folder missing from a list has index -1 there and gets no permission from it. So
 * `main/textcheck` may import `ruleproof` through the second list, but `ruleproof` may not import
 * `shared`.
 */
const mayImport = (folder, other) =>
  orders.some((order) => order.includes(other) && order.indexOf(other) <= order.indexOf(folder));

/** Converts an import such as `#shared/records/notes` or `../storage/hashes` to a path below `src`. */
function resolveImport(specifier, file) {
  if (specifier.startsWith('#')) return specifier.slice(1);
  // A package yields an empty path, which lies in no folder and is therefore skipped below.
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
      .filter(({ other }) => folder && other && !mayImport(folder, other))
      .map(({ specifier }) => `src/${name} must not know '${specifier}'.`);
  });
for (const fault of faults) console.error(fault);
process.exit(faults.length ? 1 : 0);
