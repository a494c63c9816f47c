import { readFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { join } from 'node:path';
import { programFolder } from '#host';

const BUILT_PLACE = /\S*\/assets\/([\w-]+\.js):(\d+):(\d+)/g;

/** A stack from a page names lines of the built files. Their source maps, read only now, tell the lines of the sources. */
export function readableStack(stack: string): string {
  const maps = new Map<string, SourceMap | null>();
  return stack.replace(BUILT_PLACE, (built, file: string, line: string, column: string) => {
    if (!maps.has(file)) maps.set(file, readMap(file));
    const place = maps.get(file)?.findEntry(Number(line) - 1, Number(column) - 1);
    if (!place || !('originalSource' in place) || !place.originalSource) return built;
    return `${place.originalSource.replace(/^(\.\.\/)+/, '')}:${place.originalLine + 1}:${place.originalColumn + 1}`;
  });
}

function readMap(file: string): SourceMap | null {
  try {
    return new SourceMap(
      JSON.parse(readFileSync(join(programFolder(), 'dist', 'page', 'assets', `${file}.map`), 'utf8')),
    );
  } catch {
    return null;
  }
}
