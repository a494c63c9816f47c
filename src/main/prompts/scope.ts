/*
 * Collects what a template can refer to by name: the request's own data, the values of inputs, and
 * the views of the story. The story and its views are built first, since selected content is read
 * through them. Everything is then merged into one object, where a later source replaces an
 * earlier one of the same name.
 */
import { buildInputAliases } from '#shared/prompts/input-aliases';
import { inputKeyOf } from '#shared/prompts/input-keys';
import { type ReadyValue, TemplateObject, type TemplateValue } from '#shared/prompts/language/index';
import type { PromptInput } from '#shared/records/prompts';
import type { Database } from '../storage/database';
import type { Audience } from '../story/lore-for-ai';
import type { PromptContext } from './context';
import { resolveInputValues } from './input-values';
import { readSelection } from './views/selection';
import { Story } from './views/story';
import { memoizeMembers } from './views/story-object';
import { StoryViews } from './views/story-views';

/** All names that the template of a request can use. */
export function buildScope(
  db: Database,
  context: PromptContext,
  inputs: readonly PromptInput[],
  inputValues: Readonly<Record<string, unknown>>,
  audience: Audience,
): TemplateObject {
  const { message, textBefore, isStartOfText } = context;
  // Parts that the context leaves out become null, so their names still exist in the scope.
  const { summaryUpdate = null, textEnhancement = null, dialogueLine = null } = context;
  const story = new Story(db, context.novelId, audience);
  const views = new StoryViews(db, story, story.sceneOf(context.scene));
  const values = readInputs(inputs, inputValues, views);
  const offered: Record<string, TemplateValue> = {
    message,
    textBefore,
    isStartOfText,
    summaryUpdate,
    existingSummary: summaryUpdate?.existingSummary ?? '',
    appliedProse: summaryUpdate?.appliedProse ?? '',
    sceneProseContext: summaryUpdate?.sceneProseContext ?? '',
    textEnhancement,
    dialogueLine,
    // Inputs may replace the names above. The names below always keep their meaning.
    ...Object.fromEntries(buildInputAliases(inputs, values).aliasValues),
    input: new TemplateObject({ call: (name) => inputValue(name, inputs, values) }),
  };
  // Members are functions, so the finished values are wrapped to match those of the views, which
  // are computed through memoized functions. The views are spread last and win over an input alias
  // of the same name.
  const members = Object.entries(offered).map(([name, value]) => [name, () => value]);
  return new TemplateObject({
    members: { ...Object.fromEntries(members), ...memoizeMembers(views.members(context)) },
  });
}

/** Converts the values of inputs, which come from a page, to data for the template. */
function readInputs(
  inputs: readonly PromptInput[],
  givenValues: Readonly<Record<string, unknown>>,
  views: StoryViews,
): ReadonlyMap<string, TemplateValue> {
  const values = resolveInputValues(inputs, givenValues) as Map<string, TemplateValue>;
  for (const { id, type } of inputs) {
    // A content selection is read from the value as given, which replaces the resolved one.
    if (type === 'content_selection') values.set(id, readSelection(givenValues[id], views));
  }
  return values;
}

function inputValue(
  name: ReadyValue,
  inputs: readonly PromptInput[],
  values: ReadonlyMap<string, TemplateValue>,
): TemplateValue {
  // Keys are tried on all inputs before names: if one input is named "tone" and a later one has
  // the key "tone", the later one is found.
  const input =
    inputs.find((input) => inputKeyOf(input) === name) ?? inputs.find((input) => input.name === name);
  // An unknown name gives undefined instead of an error.
  return input && values.get(input.id);
}
