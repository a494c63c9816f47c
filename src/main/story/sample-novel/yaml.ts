import { createRequire } from 'node:module';

/** Parses YAML. The package is loaded with the first sample novel, because it would delay every start. */
export const parseYaml = (text: string): unknown =>
  (createRequire(import.meta.url)('yaml') as typeof import('yaml')).parse(text);
