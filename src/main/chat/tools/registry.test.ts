/*
 * Tests the registry and the plugin on top of it with small made-up tools, so no story data is
 * needed. It covers how schemas are shortened for models, how names and parameters are checked,
 * what is stripped from results, and how a stopped answer blocks a call. Calls go through the
 * plugin where its own handling matters, and straight to the registry otherwise.
 */
import { expect, test } from 'vitest';
import { z } from 'zod';
import type { ToolSchema } from '../../llm/generation';
import { ChatToolRegistry, ChatToolsPlugin } from './index';
import { KnownTexts } from './known-texts';
import type { ChatTool } from './tool';

/**
 * Has neither savePages nor abortSignal, both of which the registry treats as optional.
 */
const reply = { novelId: 'novel', undoGroupId: 'chat_message:1', knownTexts: new KnownTexts() };

/**
 * Execute returns its input, so a test sees exactly what the schema check let through. The two
 * descriptions differ from the name, which shows that models get neither of them.
 */
const named = (name: string, parameters = {}): ChatTool => ({
  name,
  description: 'For the reader alone.',
  inputSchema: z.object({ id: z.string() }),
  toolSchema: { type: 'function', function: { name, description: 'A sentence.', parameters } },
  execute: async (input) => input,
});

/**
 * Returns the schema after the registry has shortened it, not the one the tool was made with.
 */
function offered(tool: ChatTool): ToolSchema['function'] {
  const registry = new ChatToolRegistry();
  registry.register(tool);
  return registry.listToolSchemas()[0]!.function;
}

// The second row has ten words, of which the first eight are kept. The third has no words at all,
// so the name itself is used.
test.each([
  ['analyze_scene_summary_alignment', 'Analyze scene summary alignment'],
  ['a_b_c_d_e_f_g_h_i_j', 'A b c d e f g h'],
  ['___', '___'],
])('%s is described to the model as "%s"', (name, description) => {
  expect(offered(named(name)).description).toBe(description);
});

test('the descriptions of parameters are left out, but not a parameter called description', () => {
  // Used both as a parameter called description and as an inner one, so the same word appears as a
  // name and as a keyword.
  const text = { type: 'string', description: 'A sentence.' };
  // An empty required list is expected to disappear, while the filled one of the outer object
  // stays.
  const inner = { type: 'object', properties: { name: text }, required: [] };
  const properties = { description: text, inner };
  const tool = named('create', { type: 'object', properties, required: ['description'] });

  expect(offered(tool).parameters).toEqual({
    type: 'object',
    properties: {
      description: { type: 'string' },
      inner: { type: 'object', properties: { name: { type: 'string' } } },
    },
    required: ['description'],
  });
  // Shortening must build new objects, since the tool's own schema is still in use.
  expect(text.description, 'the tool keeps its own').toBe('A sentence.');
});

test('two tools cannot have the same name', () => {
  const registry = new ChatToolRegistry();
  const first = named('get_notes');
  registry.register(first);
  expect(() => registry.register(named('get_notes'))).toThrow('Tool "get_notes" is already registered.');
  // The refused registration must not replace the first tool.
  expect(registry.get('get_notes')).toBe(first);
});

test('an invalid call returns the reason', async () => {
  const registry = new ChatToolRegistry();
  registry.register(named('get_note'));
  const plugin = new ChatToolsPlugin(registry, reply);

  await expect(plugin.execute({}, { parameters: {} })).rejects.toThrow('Tool name is required.');
  await expect(plugin.execute({}, { tool: 'burn' })).rejects.toThrow('Tool "burn" is not registered.');
  // Without parameters the call is checked as {}, so the reason names the missing id.
  await expect(plugin.execute({}, { tool: 'get_note' })).rejects.toThrow(/expected string.*\n.*at id/);
  // The unknown key x is dropped by the schema and never reaches the tool.
  await expect(plugin.execute({}, { tool: 'get_note', parameters: { id: 'a', x: 1 } })).resolves.toEqual({
    id: 'a',
  });
});

test('hidden sections are removed from the results of all tools', async () => {
  const section = (hideFromAi: boolean, ...content: unknown[]) => ({
    type: 'collapsible',
    attrs: { hideFromAi },
    content,
  });
  const [open, secret] = [
    { type: 'text', text: 'The ferry' },
    { type: 'text', text: 'The killer' },
  ];
  // Hides one section inside an open one and another at the top level, so removal has to work at
  // both depths.
  const text = { type: 'doc', content: [section(false, open, section(true, secret)), section(true, secret)] };
  const visible = { type: 'doc', content: [section(false, open)] };
  const registry = new ChatToolRegistry();
  // Holds the same text in three forms: nested in a list, as a JSON string, and as a hidden
  // section that is itself a value. The last one disappears together with its key, while the
  // ordinary null of favourite must stay.
  const answer = {
    notes: [{ content: text, favourite: null }],
    stored: JSON.stringify(text),
    first: text.content[1],
  };
  registry.register({ ...named('get_note'), execute: async () => answer });

  expect(await registry.execute('get_note', { id: 'a' }, reply)).toEqual({
    notes: [{ content: visible, favourite: null }],
    stored: JSON.stringify(visible),
  });
});

test('no tool runs after the answer was stopped', async () => {
  const registry = new ChatToolRegistry();
  registry.register(named('get_note'));
  const stop = new AbortController();
  const plugin = new ChatToolsPlugin(registry, { ...reply, abortSignal: stop.signal });
  // Stopped before the call. The tool exists and its parameters are valid, so only the signal can
  // cause the refusal.
  stop.abort();
  await expect(plugin.execute({}, { tool: 'get_note', parameters: { id: 'a' } })).rejects.toThrow(/abort/i);
});

test.each([
  [{ matches: [1, 2, 3] }, 'Found 3 matches'],
  [{ matches: null }, 'Found 0 matches'],
  [{ success: true }, 'Completed get_note'],
])('the result %j is described as "%s"', (result, description) => {
  // An empty registry is enough, because the text depends only on the name and the result.
  const plugin = new ChatToolsPlugin(new ChatToolRegistry(), reply);
  expect(plugin.getCompletedDescription('get_note', {}, result)).toBe(description);
});
