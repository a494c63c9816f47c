/*
 * Describes as nested plain data which names a template can use and whether each is a value, a
 * function, a name left out of completion, or an object with members of its own. The data is built
 * once, when the module loads. Only types come from `./schema`, which in turn imports the data
 * from here, so the two modules form no cycle at run time.
 */
import type { Variable, Variables } from './schema';

/**
 * `all('value', 'a', 'b')` gives `{ a: 'value', b: 'value' }`. An object passed as the kind is
 * shared by the names and not copied, so it must not be changed later.
 */
const all = (kind: Variable, ...names: string[]): Variables =>
  Object.fromEntries(names.map((name) => [name, kind]));

/** A value without members. The editor warns of any that a prompt names. */
const noMembers: Variables = {};
const heading = all('value', 'title', 'name', 'number');

/** The members of a neighbouring scene. Its own neighbours are included up to the given depth. */
function buildSceneDocs(depth: number): Variables {
  // The depth falls by one per level, which ends the recursion. `buildSceneDocs(2)` holds
  // neighbours of depth 1, those hold neighbours of depth 0, and these list none. So
  // `scene.previous.previous.previous` is described, but a fourth `previous` is not.
  const neighbors = depth > 0 ? buildSceneDocs(depth - 1) : undefined;
  return {
    number: 'function',
    subtitle: 'function',
    summary: 'value',
    ...all('function', 'fullText', 'title', 'fullTitle'),
    chapter: heading,
    act: heading,
    ...(neighbors && all(neighbors, 'previous', 'next', 'previousSamePOV', 'nextSamePOV')),
    ...all('unlisted', 'id', 'plainText'),
  };
}

/** The parts of the story that a prompt can read. */
export const promptContextDocs = {
  documented: {
    novel: {
      ...all('value', 'id', 'title', 'author', 'tense', 'language', 'outline', 'outlineStats', 'fullText'),
      ...all('unlisted', 'hasSeries'),
    },
    act: {
      ...all('function', 'number', 'title', 'name'),
      ...all('value', 'previous', 'next'),
      ...all('function', 'fullText', 'summary'),
      id: 'unlisted',
    },
    chapter: {
      ...all('function', 'name', 'title', 'number'),
      ...all('value', 'previous', 'next'),
      ...all('function', 'fullText', 'summary'),
      act: heading,
      id: 'unlisted',
    },
    pov: {
      type: 'value',
      character: 'function',
      ...all('value', 'isFirstPerson', 'isSecondPerson', 'isThirdPerson', 'isOmniscient', 'isLimited'),
      xml: 'unlisted',
    },
    scene: {
      ...all('function', 'number', 'subtitle'),
      summary: 'value',
      ...all(buildSceneDocs(2), 'previous', 'next', 'previousSamePOV', 'nextSamePOV'),
      chapter: heading,
      act: heading,
      ...all('function', 'references', 'title', 'fullTitle', 'labels', 'hasLabel', 'hasMention'),
      ...all('function', 'hasReference', 'hasSubtitle', 'fullText'),
      ...all('value', 'hasSummary', 'hasText'),
      ...all('unlisted', 'id', 'plainText'),
    },
    ...all(noMembers, 'message', 'textBefore', 'isStartOfText', 'storySoFar', 'storyToCome'),
    lore: { context: 'value', all: 'function' },
  },
  /** Names that exist only for summaries, rewrites or lines of dialogue. */
  requestSpecific: {
    summaryUpdate: all('value', 'mode', 'existingSummary', 'appliedProse', 'sceneProseContext'),
    ...all('value', 'existingSummary', 'appliedProse', 'sceneProseContext'),
    textEnhancement: {
      ...all('value', 'sourceText', 'sourceMarkdown', 'instruction', 'scope', 'segmentIndex', 'segmentCount'),
      ...all('value', 'targetType', 'targetLabel', 'fieldLabel', 'fieldKind'),
    },
    dialogueLine: {
      ...all('value', 'characterId', 'characterName', 'characterDescription'),
      ...all('value', 'textBeforeCursor', 'textAfterCursor'),
    },
  },
} satisfies Record<string, Variables>;
