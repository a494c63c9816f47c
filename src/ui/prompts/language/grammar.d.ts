/**
 * Types imported `.grammar` files as modules that export a Lezer parser.
 */
declare module '*.grammar' {
  import type { LRParser } from '@lezer/lr';

  export const parser: LRParser;
}
