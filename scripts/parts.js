import { existsSync } from 'node:fs';
import { join } from 'node:path';
import { lezer } from '@lezer/generator/rollup';
import react from '@vitejs/plugin-react';
import { runnerImport } from 'vite';
import { programFolder } from './ground.js';

/** How each part of the program is built. */

const inProgram = (path) => join(programFolder, path);
const common = { configFile: false, logLevel: 'warn', publicDir: false };

/** The libraries of the first screen, in pieces of like size: the browser compiles them side by side. */
const startingPieces = {
  react: /node_modules.(react|react-dom|scheduler)[\\/]/,
  styles: /node_modules.(@emotion|@mui.(system|utils))[\\/]/,
  mui: /node_modules.@mui[\\/]/,
  router: /node_modules.react-router[\\/]/,
  tools: /node_modules.(i18next|lodash|@tanstack)[\\/]/,
  admin: /node_modules/,
  texts: /locales/,
};

/**
 * The browser would otherwise compile a function at its first call, when the writer waits. The first screen calls few of
 * its libraries' functions: there it would wait for all the others.
 */
const compileAtOnce = ({ name, isEntry }) =>
  isEntry || name in startingPieces ? '' : '//# allFunctionsCalledOnLoad';

export const page = {
  ...common,
  root: inProgram('src/ui'),
  publicDir: 'public',
  plugins: [react(), lezer()],
  build: {
    outDir: inProgram('dist/page'),
    emptyOutDir: true,
    // The pages' security header allows no inlined images or fonts.
    assetsInlineLimit: 0,
    sourcemap: true,
    chunkSizeWarningLimit: 10_000,
    reportCompressedSize: false,
    rolldownOptions: {
      output: {
        codeSplitting: {
          // A module goes to the first piece that takes it.
          groups: Object.entries(startingPieces)
            .reverse()
            .map(([name, test], priority) => ({ name, test, priority, tags: ['$initial'] })),
        },
        postBanner: compileAtOnce,
      },
    },
  },
};

/** Every window waits for the bridge. */
const withoutPackages = {
  name: 'without-packages',
  enforce: 'pre',
  resolveId(id) {
    if (/^@?[a-z]/.test(id)) this.error(`The bridge must not load the package '${id}'.`);
  },
};

export const bridge = {
  ...common,
  plugins: [withoutPackages],
  root: inProgram('src/bridge'),
  build: {
    outDir: inProgram('dist'),
    emptyOutDir: false,
    reportCompressedSize: false,
    lib: { entry: 'index.ts', formats: ['iife'], name: 'bridge', fileName: () => 'bridge.js' },
  },
};

/** Each becomes a file of its own beside the others. */
const programs = {
  main: 'src/main/main.ts',
  program: 'src/main/app/program.ts',
  browser: 'src/host/find-browser.ts',
  'textcheck-worker': 'src/main/textcheck/worker.ts',
};

/** Packages stay in node_modules, but for those that take longest to load there. */
const packedIn = [
  '@anthropic-ai/sdk',
  '@google/genai',
  '@lmstudio/sdk',
  '@logtape/logtape',
  'drizzle-orm',
  'openai',
  'yaml',
  'zod',
];

/**
 * LM Studio's client is one long module. Where it loads, the program goes on between its parts: it stands still for
 * 17 ms at the most, and for 34 ms without this.
 */
const pauses = {
  name: 'pauses',
  transform(code, id) {
    if (!/@lmstudio.sdk.dist/.test(id)) return null;
    const parts = [];
    let from = 0;
    for (const { type, start } of this.parse(code).body) {
      if (type !== 'VariableDeclaration' || start - from < 20_000) continue;
      parts.push(code.slice(from, start));
      from = start;
    }
    return { code: [...parts, code.slice(from)].join('await new Promise(setImmediate);'), map: null };
  },
};

/** To read the 170 files of the prompt library would take a tenth of every start. */
const promptLibrary = {
  name: 'prompt-library',
  async load(id) {
    if (!id.endsWith('/app/bundled-library.ts')) return null;
    const { module } = await runnerImport(id, { configFile: false });
    const library = JSON.stringify(module.readBundledLibrary());
    return `export const readBundledLibrary = () => JSON.parse(${JSON.stringify(library)});`;
  },
};

export const program = {
  ...common,
  root: programFolder,
  plugins: [pauses, promptLibrary],
  ssr: { noExternal: packedIn },
  build: {
    outDir: inProgram('dist/main'),
    emptyOutDir: true,
    ssr: true,
    target: 'node20',
    minify: false,
    sourcemap: true,
    rollupOptions: {
      input: Object.fromEntries(Object.entries(programs).filter(([, file]) => existsSync(inProgram(file)))),
      // Whoever loads a library would read its comments too.
      output: { entryFileNames: '[name].js', comments: { legal: true, annotation: false, jsdoc: false } },
    },
  },
};
