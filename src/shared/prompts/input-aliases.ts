import { inputKeyOf, toCamelCase } from './input-keys';
import { builtInFunctions } from './language/built-in-functions';

/** What every prompt finds under these names, whatever its inputs are called. */
const scopeNames = [
  'message',
  'textBefore',
  'isStartOfText',
  'storySoFar',
  'storyToCome',
  'novel',
  'act',
  'chapter',
  'scene',
  'pov',
  'lore',
  'input',
  'formatLoreAsXml',
  'asXml',
  'without',
  'firstWords',
  'lastWords',
];

export const reservedTemplateNames: readonly string[] = [
  ...scopeNames,
  ...builtInFunctions.keys(),
  'include',
  'local',
];

interface NamedInput {
  id: string;
  key?: string | null;
  name?: string | null;
}

/** The language has no other names; `is` is one of its operators. */
const isReadable = (name: string) => /^[A-Za-z_][A-Za-z0-9_]*$/.test(name) && name !== 'is';

/**
 * The names by which a template reaches the inputs of its prompt: `{writingStyle}`. The first input to claim a name
 * has it. With values, only inputs that have one get a name.
 */
export function buildInputAliases<Input extends NamedInput, Value>(
  inputs: readonly Input[],
  values?: ReadonlyMap<string, Value>,
) {
  const taken = new Set(reservedTemplateNames);
  const aliases: { alias: string; input: Input }[] = [];
  const aliasValues = new Map<string, Value>();
  for (const input of inputs) {
    if (values && !values.has(input.id)) continue;
    for (const alias of [inputKeyOf(input), toCamelCase(input.name)]) {
      if (!isReadable(alias) || taken.has(alias)) continue;
      taken.add(alias);
      aliases.push({ alias, input });
      if (values) aliasValues.set(alias, values.get(input.id)!);
    }
  }
  return { aliases, aliasValues };
}
