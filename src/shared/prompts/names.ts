/** Matches a tag, with its content as a group. */
export const TAG = /\{(?!!)([^{}]*)\}/g;
const STRING = /"[^"]*"?|'[^']*'?/g;

/** The variables and functions in a template, without member names. */
export function namesIn(template: string): string[] {
  return [...template.matchAll(TAG)].flatMap(
    ([, tag]) => tag!.replace(STRING, '').match(/(?<![\w.#])[a-z_]\w*/gi) ?? [],
  );
}
