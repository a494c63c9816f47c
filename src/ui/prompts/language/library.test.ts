/*
 * Checks the editor's knowledge of the template language against the rest of the program. One test
 * runs the problem finder over the prompts of the library, each with the inputs that belong to it;
 * the other builds a real scope from a small novel and looks up each name the editor knows. Both
 * collect what is wrong in a list and expect it to be empty, so a failure shows all the findings
 * at once.
 */
import { EditorState } from '@codemirror/state';
import { expect, test } from 'vitest';
import { TemplateObject } from '#shared/prompts/language/index';
import type { PromptInput } from '#shared/records/prompts';
import { createTestDatabase } from '../../../../test/support/database';
import { insertSmallNovel } from '../../../../test/support/small-novel';
import { ContextDataLoader } from '../../../main/prompts/context';
import { findPromptLibrary, loadPromptLibraryFiles } from '../../../main/prompts/library/files';
import { buildScope } from '../../../main/prompts/scope';
import { createTexts } from '../../i18n';
import { findProblems } from './lint';
import { buildPromptEditorContext, isVariables, type Variables } from './schema';
import { promptContextDocs } from './story-docs';
import { tamberPromptLanguage } from './template-language';

test('the prompts of the library have no problems', () => {
  const { translate } = createTexts('en');
  const library = loadPromptLibraryFiles(findPromptLibrary(['resources']));
  const problems = library.promptLibraryMessages.flatMap(({ promptLibraryId, content }) => {
    const inputs = library.promptLibraryInputs.filter((input) => input.promptLibraryId === promptLibraryId);
    const schema = buildPromptEditorContext(inputs as unknown as PromptInput[], translate);
    const state = EditorState.create({ doc: content, extensions: tamberPromptLanguage });
    return findProblems(state, schema, translate).map(({ message }) => `${promptLibraryId}: ${message}`);
  });
  // Without this, a library that failed to load would give no messages, no problems and a passing
  // test.
  expect(library.promptLibraryMessages.length).toBeGreaterThan(30);
  expect(problems).toEqual([]);
});

test('every name that the editor knows exists when a prompt runs', async () => {
  const { db } = createTestDatabase();
  insertSmallNovel(db, { first: 'It rains.', here: 'She waits.', last: 'It burns.' });
  const request = { sceneId: 'here', beatNodeId: '', promptId: '', inputValues: {} };
  const scope = buildScope(db, new ContextDataLoader(db).fetchContext(request), [], {}, {});

  const missing: string[] = [];
  // Walks the known names and the running scope side by side, building a path such as
  // `scene.previous.` for the report.
  const compare = async (owner: TemplateObject, known: Variables, path: string) => {
    for (const [name, variable] of Object.entries(known)) {
      if (!owner.has(name)) missing.push(path + name);
      const member = await owner.read(name);
      // Goes deeper when the editor knows members and the scope has an object there. A member that
      // is empty in this novel ends the branch, so names below it are not compared; the novel
      // needs enough content to reach them.
      if (isVariables(variable) && member instanceof TemplateObject) {
        await compare(member, variable, `${path}${name}.`);
      }
    }
  };
  await compare(scope, { ...promptContextDocs.documented, ...promptContextDocs.requestSpecific }, '');
  expect(missing).toEqual([]);
});
