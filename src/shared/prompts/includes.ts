const INCLUDE = /\{include\(\s*(["'])([^"'()]+)\1\s*\)\}/g;

/** The components that a template includes, each once, in the order in which it names them. */
export function extractIncludeReferences(template: string | null | undefined): string[] {
  return [...new Set(Array.from((template ?? '').matchAll(INCLUDE), ([, , name]) => name!))];
}
