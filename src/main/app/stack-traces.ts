import { readFileSync } from 'node:fs';
import { SourceMap } from 'node:module';
import { join } from 'node:path';
import { programFolder } from '#host';

const BUILT_POSITION = /[^\s(]*\/assets\/([\w-]+\.js):(\d+):(\d+)/g;

/** Translates the positions in a page's stack trace to the source files, with the source maps of the build. */
export function mapStackToSources(stack: string): string {
  const maps = new Map<string, SourceMap | null>();
  return stack.replace(BUILT_POSITION, (built, file: string, line: string, column: string) => {
    if (!maps.has(file)) maps.set(file, readMap(file));
    const sourcePosition = maps.get(file)?.findEntry(Number(line) - 1, Number(column) - 1);
    if (!sourcePosition || !('originalSource' in sourcePosition) || !sourcePosition.originalSource)
      return built;
    return `${sourcePosition.originalSource.replace(/^(\.\.\/)+/, '')}:${sourcePosition.originalLine + 1}:${sourcePosition.originalColumn + 1}`;
  });
}

/** Reads the source map of a built file. Development builds contain it inline. Null when there is none. */
function readMap(file: string): SourceMap | null {
  try {
    const folder = join(programFolder(), 'dist', 'page', 'assets');
    const address = readFileSync(join(folder, file), 'utf8').split('//# sourceMappingURL=').at(-1)!.trim();
    const [, inlined] = address.split(';base64,');
    const map = inlined ? Buffer.from(inlined, 'base64') : readFileSync(join(folder, address));
    return new SourceMap(JSON.parse(String(map)));
  } catch {
    return null;
  }
}
