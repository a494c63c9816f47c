import { TAG } from './names';

/** An include of a component, or a string, in which nothing is included. */
const INCLUDE_OR_STRING =
  /\binclude(?<!\.\s*include)\s*\(\s*(?:"([^"\r\n]*)"|'([^'\r\n]*)')\s*\)|"[^"]*"?|'[^']*'?/g;

/** The components that a template includes, each once, in the order in which it names them. */
export function extractIncludeReferences(template: string | null | undefined): string[] {
  const names = new Set<string>();
  for (const [, tag] of (template ?? '').matchAll(TAG)) {
    for (const [, quoted, single] of tag!.matchAll(INCLUDE_OR_STRING)) {
      const name = quoted ?? single;
      if (name !== undefined) names.add(name);
    }
  }
  return [...names];
}
