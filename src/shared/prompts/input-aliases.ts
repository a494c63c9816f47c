import { inputKeyOf, toCamelCase } from './input-keys';
import { builtInFunctions } from './language/built-in-functions';

/** Names that every template has, which inputs cannot take. */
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

/** Whether a template can use the name. `is` is an operator. */
const isValidName = (name: string) => /^[A-Za-z_][A-Za-z0-9_]*$/.test(name) && name !== 'is';

/**
 * The names of inputs in a template, such as `{writingStyle}`. The first input with a name gets it. If values are
 * given, inputs without one get no name.
 */
export function buildInputAliases<Input extends NamedInput, Value>(
  inputs: readonly Input[],
  values?: ReadonlyMap<string, Value>,
) {
  const usedNames = new Set(reservedTemplateNames);
  const aliases: { alias: string; input: Input }[] = [];
  const aliasValues = new Map<string, Value>();
  for (const input of inputs) {
    if (values && !values.has(input.id)) continue;
    for (const alias of [inputKeyOf(input), toCamelCase(input.name)]) {
      if (!isValidName(alias) || usedNames.has(alias)) continue;
      usedNames.add(alias);
      aliases.push({ alias, input });
      if (values) aliasValues.set(alias, values.get(input.id)!);
    }
  }
  return { aliases, aliasValues };
}
