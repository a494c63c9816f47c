/** A tag of a template, without its braces. */
export const TAG = /\{(?!!)([^{}]*)\}/g;
const STRING = /"[^"]*"?|'[^']*'?/g;

/** The variables and functions that a template names; what it asks of them is not among them. */
export function namesIn(template: string): string[] {
  return [...template.matchAll(TAG)].flatMap(
    ([, tag]) => tag!.replace(STRING, '').match(/(?<![\w.#])[a-z_]\w*/gi) ?? [],
  );
}
