/*
 * Defines the functions that templates can call by name and wraps each one in a callable
 * `TemplateObject`. The evaluator looks here only after the context, so a context value of the
 * same name hides the function. Arguments arrive already awaited.
 */
import { countWhitespaceWords } from '../../documents/words';
import { joinTexts, type ReadyValue, TemplateObject, type TemplateValue } from './values';

type BuiltIn = (...args: ReadyValue[]) => TemplateValue;

const compareNumbers =
  (compare: (first: number, second: number) => boolean): BuiltIn =>
  (first, second) =>
    typeof first === 'number' && typeof second === 'number' && compare(first, second);

const functions = {
  wordCount: (text) => (typeof text === 'string' ? countWhitespaceWords(text) : 0),
  lowercase: (text) => (typeof text === 'string' ? text.toLowerCase() : ''),
  removeWhitespace: (...texts) => {
    const joined = joinTexts(texts, '');
    // The text of an argument may itself be a promise, and then the joined text is one too.
    return joined instanceof Promise ? joined.then((text) => text.trim()) : joined.trim();
  },
  and: (...conditions) => conditions.every(Boolean),
  or: (...conditions) => conditions.some(Boolean),
  not: (condition) => !condition,
  isEqual: (first, second) => first === second,
  isGreaterThan: compareNumbers((first, second) => first > second),
  isLessThan: compareNumbers((first, second) => first < second),
  isGreaterOrEqual: compareNumbers((first, second) => first >= second),
  isLessOrEqual: compareNumbers((first, second) => first <= second),
  /** The value after the first true condition: `ifs(condition, value, …, otherwise)`. */
  ifs: (...args) => {
    // `ifs(0, "a", "b")` skips the pair at 0, and the odd count makes "b" the fallback. With an
    // even count nothing is left over and the result is null.
    for (let at = 0; at + 1 < args.length; at += 2) if (args[at]) return args[at + 1];
    return args.length % 2 ? args.at(-1) : null;
  },
} satisfies Record<string, BuiltIn>;

export const builtInFunctions: ReadonlyMap<string, TemplateObject> = new Map(
  Object.entries(functions).map(([name, call]) => [name, new TemplateObject({ call })]),
);
