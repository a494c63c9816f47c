/*
 * Plays fixed tool calls in place of a model's own choice. `runE2EToolCommand` picks the script of
 * a command and hands it a `call` function, which runs one tool through the provider and reports
 * its start and end to `onTool`. A script awaits its calls one after another, since a later one
 * may need ids from an earlier result. Its last step returns the sentence for the answer; a
 * missing scene or note rejects the promise instead.
 */
import type { GenerationCallbacks, ToolProvider } from '../llm/generation';
import type { E2ECommandKind } from './directives';

/*
 * The scripted model cannot decide by itself to call a tool. A test writes a command such as `[e2e-tool:create-outline]`
 * into its chat message, and the model makes the calls that are listed here.
 */

/** Calls a tool and returns its result. */
type Call = (id: string, tool: string, parameters: object) => Promise<unknown>;

/** The tool calls of each command. The returned sentence begins the answer. */
const commands: Record<E2ECommandKind, (call: Call) => Promise<string>> = {
  // The first argument of `call` is a fixed id that goes into the events, not to the tool. The
  // result is not needed here, but awaiting it keeps the sentence from being returned when the
  // tool fails.
  createOutline: async (call) => {
    await call('e2e-apply-outline', 'apply_outline_blueprint', {
      mode: 'append',
      acts: [
        {
          title: 'E2E Act I',
          chapters: [
            {
              title: 'E2E Chapter 1',
              scenes: [
                { subtitle: 'E2E Scene 1', summary: 'An outline scene created by chat tools.' },
                { subtitle: 'E2E Scene 2', summary: 'Another outline scene created by chat tools.' },
              ],
            },
          ],
        },
      ],
    });
    return 'Created E2E outline via chat tools.';
  },

  ideaToNovel: async (call) => {
    await call('e2e-idea-to-novel', 'apply_outline_blueprint', {
      mode: 'replace_existing',
      structureMode: 'acts_chapters_scenes',
      confirm: true,
      acts: [
        {
          title: 'Genesis',
          chapters: [
            {
              title: 'Spark',
              scenes: [
                {
                  subtitle: 'The Premise',
                  summary: 'The protagonist discovers a world-changing secret.',
                  contentText: 'A single rumor at dawn becomes a promise to rewrite history.',
                },
              ],
            },
            {
              title: 'Pressure',
              scenes: [
                {
                  subtitle: 'First Reversal',
                  summary: 'The initial plan collapses and raises the stakes.',
                  contentText: 'By midnight, every ally doubts the mission, but retreat is impossible.',
                },
              ],
            },
          ],
        },
      ],
    });
    return 'Expanded one-line idea into full E2E novel structure.';
  },

  splitScenesToChapters: async (call) => {
    // Takes the first two scenes in reading order. With five scenes in the novel, the other three
    // are not named in the call below.
    const [first, second] = scenesOf(await call('e2e-get-structure', 'get_story_structure', {}));
    if (!first || !second)
      throw new Error('E2E split command failed: expected at least two scenes in the active novel.');
    await call('e2e-split-scenes', 'split_scenes_into_chapters', {
      chapters: [
        { title: 'E2E Split A', sceneIds: [first] },
        { title: 'E2E Split B', sceneIds: [second] },
      ],
    });
    return 'Split scenes into E2E chapter buckets.';
  },

  createSceneBeats: async (call) => {
    // The id differs from that of the same tool in `splitScenesToChapters`, so the events of the
    // two commands can be told apart.
    const [sceneId] = scenesOf(await call('e2e-get-structure-for-beats', 'get_story_structure', {}));
    if (!sceneId)
      throw new Error('E2E create-beats command failed: expected at least one scene in the active novel.');
    await call('e2e-create-scene-beats', 'create_scene_beats', {
      sceneId,
      beats: [
        { instruction: 'E2E Beat One: Track the missing jewel through the market rumors.' },
        { instruction: 'E2E Beat Two: Corner the real thief before dawn.' },
      ],
    });
    return 'Created E2E scene beats via chat tools.';
  },

  renameSeededNote: async (call) => {
    const query = { query: 'Seeded Note', scope: 'title', limit: 5 };
    // The search may return other titles as well, so the exact name is picked from its matches.
    // After a successful run the note has a new name, and a repeated command fails unless another
    // note is called 'Seeded Note'.
    const result = (await call('e2e-search-notes', 'search_notes', query)) as Matches;
    const note = result?.matches?.find(({ name }) => name === 'Seeded Note');
    if (!note) throw new Error('E2E command failed: Seeded Note was not found.');
    await call('e2e-update-note', 'update_note', { id: note.id, name: 'Seeded Note Chat Renamed' });
    return 'Updated Seeded Note via E2E tool flow.';
  },
};

/**
 * Tool results arrive as `unknown` and are cast to this shape without a check at run time. The
 * optional field makes the reader handle a result without matches.
 */
interface Matches {
  matches?: { id: string; name: string }[];
}
interface Structure {
  acts?: { chapters: { scenes: { id: string }[] }[] }[];
}

/**
 * A result without `acts` gives an empty list, which the callers turn into their own error. A
 * result of null or undefined throws here, at the destructuring.
 */
function scenesOf(structure: unknown): string[] {
  const { acts = [] } = structure as Structure;
  return acts.flatMap(({ chapters }) => chapters.flatMap(({ scenes }) => scenes.map(({ id }) => id)));
}

export function runE2EToolCommand(
  command: E2ECommandKind,
  tools: ToolProvider | undefined,
  { onTool }: Pick<GenerationCallbacks, 'onTool'>,
): Promise<string> {
  // The function is not `async`, so this error is thrown at the call itself and not through the
  // returned promise.
  if (!tools) throw new Error('E2E command requires chat tools, but no tool provider is available.');
  return commands[command](async (id, name, params) => {
    // Both events share this id and name, so a listener can match the end of a call to its start.
    // When the tool rejects, no 'completed' event follows and the error ends the script.
    const event = { type: 'tool', id, name } as const;
    onTool?.({ ...event, state: 'running', done: false, call: { params, result: null } });
    const result = await tools.execute({}, { tool: name, parameters: params });
    onTool?.({ ...event, state: 'completed', done: true, call: { params, result } });
    return result;
  });
}
