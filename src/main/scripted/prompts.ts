/*
 * Seeds prompts for tests of templates and of the prompt editor. The components are referred to by
 * name inside the other prompts, so renaming one means changing each include that mentions it.
 */
import { generateUniqueString } from '../storage/schema';
import type { TestFactories } from './factories';

/**
 * The keys are the exact names used by the include calls below.
 */
const components = {
  'Component/TestPersona': 'You are a master storyteller.',
  'Component/TestStyle': 'Write in a {novel.tense} style.',
  'Component/TestConditional':
    '{#if isStartOfText}This is the first paragraph.{#else}This is not the first paragraph.{#endif}',
  'Component/TestLore': '{lore.context}',
};

export function seedPrompts({ promptFactory }: TestFactories): void {
  promptFactory({ name: 'Test Prompt' });
  for (const [name, content] of Object.entries(components)) {
    // The factory adds no default message to a component, so this content is its only message.
    promptFactory({ name, type: 'component', messages: [{ content }] });
  }

  const persona = { content: '{include("Component/TestPersona")} {include("Component/TestStyle")}' };
  const request = ['{include("Component/TestConditional")}', 'Instructions: {message}'];
  // Persona has no role and gets the factory's system role. With the default message at 0, it
  // lands at position 1 and the user's request at 2.
  const asking = (lines: string[]) => [persona, { role: 'user' as const, content: lines.join('\n') }];
  promptFactory({
    name: 'E2E Templating Test Prompt With Lore',
    messages: asking(['{include("Component/TestLore")}', ...request]),
  });
  promptFactory({ name: 'E2E Templating Test Prompt No Lore', messages: asking(request) });

  // Options are stored inside the settings of the input, not as rows, so their ids have to be made
  // here.
  const options = [
    { label: 'Option Alpha', color: 'blue' },
    { label: 'Option Beta', color: 'green' },
  ].map((option) => ({ id: generateUniqueString(), ...option }));
  promptFactory({
    name: 'Prompt for Renaming Options',
    inputs: [{ name: 'Input with Options', settings: { allowCustom: false, allowDropdown: true, options } }],
  });
  // The default system message takes position 0, so Message A is at 1 and Message B at 2.
  promptFactory({
    name: 'Prompt for Reordering Messages',
    messages: ['Message A', 'Message B'].map((content) => ({ role: 'user', content })),
  });
  promptFactory({
    name: 'Test Component Prompt',
    type: 'component',
    messages: [{ content: 'This is a reusable component message.' }],
  });
}
