/*
 * Checks the library in `resources` as text, without rendering it. Each template must have
 * balanced tags, use known names and declare exactly the components it includes. Prompts that are
 * not components are then checked again together with everything they include, because a
 * component's names and inputs must fit the prompt around it. The last test guards the names and
 * ids that the program relies on.
 */
import { resolve } from 'node:path';
import { expect, test } from 'vitest';
import { extractIncludeReferences } from '#shared/prompts/includes';
import { findPromptLibrary, loadPromptLibraryFiles } from './files';

/**
 * Loaded while the tests are collected, since test.each needs the prompts for its table. A broken
 * library therefore fails the whole file.
 */
const library = loadPromptLibraryFiles(findPromptLibrary([resolve('resources')]));
const { promptLibraryPrompts, promptLibraryInputs, promptLibraryMessages, promptLibraryDependencies } =
  library;

/** Names that a template may use besides the inputs of its prompt. */
const functions =
  'include local wordCount lowercase removeWhitespace and or not ifs isEqual isGreaterThan isLessThan isGreaterOrEqual isLessOrEqual';
const ofChats = `novel pov ${functions}`.split(' ');
const ofScenes = [
  ...ofChats,
  ...'message textBefore isStartOfText storySoFar storyToCome act chapter scene lore input'.split(' '),
  ...'formatLoreAsXml asXml without firstWords lastWords dialogueLine textEnhancement'.split(' '),
  ...'summaryUpdate existingSummary appliedProse sceneProseContext'.split(' '),
];

const textOf = (libraryId: string) =>
  promptLibraryMessages
    .filter(({ promptLibraryId }) => promptLibraryId === `prompt_lib_${libraryId}`)
    .map(({ content }) => content)
    .join('\n');

/** The template with all included components, also indirect ones. */
function wholeText(libraryId: string): string {
  // Follows the includes recursively, so they must not form a circle. A component reached by two
  // ways appears twice, which does no harm to checks of names.
  const text = textOf(libraryId);
  return [text, ...extractIncludeReferences(text).map(wholeText)].join('\n');
}

/**
 * A tag is the text between two braces with no brace inside, returned without the braces.
 */
const tagsOf = (text: string) => Array.from(text.matchAll(/\{([^{}]*)\}/g), ([, tag]) => tag!);
const expressionOf = (tag: string) => tag.replace(/^#(if|elseif)/, '');

test.each(promptLibraryPrompts)('$libraryId is a template that can be read', ({ id, libraryId, type }) => {
  const own = textOf(libraryId);
  expect(own.trim()).not.toBe('');
  // Once all complete tags are removed, a brace that remains is unclosed, unopened or nested.
  expect(own.replace(/\{[^{}]*\}/g, '')).not.toMatch(/[{}]/);

  let open = 0;
  for (const tag of tagsOf(own)) {
    if (tag.startsWith('#if')) open += 1;
    else if (tag === '#endif') open -= 1;
    if (tag.startsWith('#')) expect(tag).toMatch(/^#(if .+|elseif .+|else|endif)$/s);
    // The count already includes this tag. An `#if` makes it at least 1, `#else` and `#elseif`
    // need a block that is open, and `#endif` may bring it down to 0 but not below.
    if (tag.startsWith('#')) expect(open).toBeGreaterThanOrEqual(tag === '#endif' ? 0 : 1);
    // Quoted strings are emptied first, so that punctuation or brackets inside them affect neither
    // the allowed characters nor the bracket count.
    const bare = expressionOf(tag).replace(/"[^"\n]*"/g, '""');
    if (tag !== '#else' && tag !== '#endif') expect(bare).toMatch(/^[\w\s.,()"]+$/);
    expect(bare.split('(').length).toBe(bare.split(')').length);
  }
  expect(open).toBe(0);

  const dependencies = promptLibraryDependencies
    .filter(({ promptLibraryId }) => promptLibraryId === id)
    .map(({ dependencyPromptLibraryId }) => dependencyPromptLibraryId);
  // The order counts too: prompt.yaml has to list the dependencies as extractIncludeReferences
  // returns them.
  expect(extractIncludeReferences(own).map((name) => `prompt_lib_${name}`)).toEqual(dependencies);
  if (type === 'component') return;

  const whole = tagsOf(wholeText(libraryId)).filter((tag) => tag !== '#else' && tag !== '#endif');
  // Chats have the shorter list, so a chat that includes a component using `scene` fails here.
  const known = type === 'chat' || type === 'character_chat' ? ofChats : ofScenes;
  const inputs = promptLibraryInputs.filter(({ promptLibraryId }) => promptLibraryId === id);
  for (const tag of whole) {
    // The lookbehind skips whatever follows a dot: in `novel.title` only `novel` is checked.
    const names = expressionOf(tag)
      .replace(/"[^"]*"/g, '')
      .match(/(?<![\w.])[A-Za-z_]\w*/g);
    for (const name of names ?? []) if (name !== 'is') expect(known).toContain(name);
    // The tags of included components are among these, so the prompt itself must declare the
    // inputs that its components read.
    for (const [, key] of tag.matchAll(/input\("([^"]+)"\)/g))
      expect(inputs.map((i) => i.key)).toContain(key);
  }
});

test('the library has the prompts that the program looks up by name or id', () => {
  const added = promptLibraryPrompts.filter(({ autoAdd }) => autoAdd);
  // Only prompts with `autoAdd` count here. The names are sorted, which makes the first one
  // independent of the manifest's order.
  const ofType = (type: string) =>
    added
      .filter((prompt) => prompt.type === type)
      .map(({ name }) => name)
      .sort();
  // A new beat finds this prompt by its name.
  expect(ofType('scene_beat_completion')).toEqual(['General Prose Generation']);
  // The commands "longer" and "shorter" use the first rewriting prompt.
  expect(ofType('text_enhancement')[0]).toBe('Rewrite');
  const ids = promptLibraryPrompts.map(({ id }) => id);
  for (const name of ['chat_system_default', 'chat_character_default', 'dialogue_line_default']) {
    expect(ids).toContain(`prompt_lib_${name}`);
  }
  // Chats evaluate only templates that include something.
  for (const { libraryId, type } of promptLibraryPrompts) {
    // Matches `character_chat` as well as `chat`.
    if (type?.endsWith('chat')) expect(extractIncludeReferences(textOf(libraryId))).not.toEqual([]);
  }
});
