import { TAG } from './names';

/** Matches an include with its component's name, or any other string, whose content must be skipped. */
const INCLUDE_OR_STRING =
  /\binclude(?<!\.\s*include)\s*\(\s*(?:"([^"\r\n]*)"|'([^'\r\n]*)')\s*\)|"[^"]*"?|'[^']*'?/g;

/** The components that a template includes, without duplicates. */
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
