import { createHash } from 'node:crypto';
import { existsSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { lezer } from '@lezer/generator/rollup';
import react from '@vitejs/plugin-react';
import { normalizePath, runnerImport } from 'vite';
import { programFolder, readPackages } from './build-state.js';

/** Build configurations for the parts of the program. */

const inProgram = (path) => join(programFolder, path);
const common = { configFile: false, logLevel: 'warn', publicDir: false };

/**
 * Chunks for the code of the first screen. They have similar sizes, since the browser compiles them in parallel. There
 * are few of them, since fifty small files would take longer to load.
 */
const startChunks = {
  react: /node_modules.(react|react-dom|scheduler)[\\/]/,
  styles: /node_modules.(@emotion|@mui.(system|utils))[\\/]/,
  mui: /node_modules.@mui[\\/]/,
  router: /node_modules.react-router[\\/]/,
  tools: /node_modules.(i18next|lodash|@tanstack)[\\/]/,
  admin: /node_modules/,
  texts: /locales/,
  app: /./,
};

export const page = {
  ...common,
  root: inProgram('src/ui'),
  publicDir: 'public',
  plugins: [react(), lezer()],
  build: {
    outDir: inProgram('dist/page'),
    emptyOutDir: true,
    // The pages' content security policy forbids inlined images and fonts.
    assetsInlineLimit: 0,
    sourcemap: true,
    chunkSizeWarningLimit: 10_000,
    reportCompressedSize: false,
    rolldownOptions: {
      output: {
        codeSplitting: {
          // The group with the highest priority gets a module, which must be the first one here that matches.
          groups: Object.entries(startChunks)
            .reverse()
            .map(([name, test], priority) => ({ name, test, priority, tags: ['$initial'] })),
        },
      },
    },
  },
};

/** Keeps packages out of the bridge, because every window waits for it. */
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

/** Entry points of the program, each built to a file of its own. */
const entryPoints = {
  main: 'src/main/main.ts',
  program: 'src/main/app/start-program.ts',
  browser: 'src/host/find-browser.ts',
  'textcheck-worker': 'src/main/textcheck/worker.ts',
};

/** Packages that are bundled, because they load slowly from `node_modules`. */
const bundledPackages = [
  '@anthropic-ai/sdk',
  '@google/genai',
  '@lmstudio/sdk',
  '@logtape/logtape',
  '@tiptap/pm',
  'drizzle-orm',
  'openai',
  'orderedmap',
  'prosemirror-model',
  'prosemirror-transform',
  'zod',
];

/** Puts the prompt library into one file. Reading its 170 files would take a tenth of every start. */
const promptLibrary = {
  name: 'prompt-library',
  async load(id) {
    if (!id.endsWith('/app/bundled-library.ts')) return null;
    const { module } = await runnerImport(id, { configFile: false });
    const library = JSON.stringify(module.readBundledLibrary());
    return `export const readBundledLibrary = () => JSON.parse(${JSON.stringify(library)});`;
  },
};

/**
 * Identifies the writing checks by the sources and packages that they load. After an update that changes any of them,
 * texts are checked again.
 */
const rulesVersion = {
  name: 'rules-version',
  generateBundle(_, bundle) {
    const source = normalizePath(inProgram('src'));
    const files = new Set([`${source}/main/textcheck/runner.ts`]);
    // The loop also visits the files that it adds to the set.
    for (const file of files) {
      const { importedIds, dynamicallyImportedIds } = this.getModuleInfo(file);
      for (const id of [...importedIds, ...dynamicallyImportedIds]) if (id.startsWith(source)) files.add(id);
    }
    const sources = [...files].map((file) => readFileSync(file, 'utf8'));
    const packages = Object.entries(readPackages()).filter(
      ([path]) => path && sources.some((source) => source.includes(`'${path.replace('node_modules/', '')}'`)),
    );
    const hash = createHash('sha256').update(JSON.stringify([sources, packages]));
    const version = hash.digest('hex');
    for (const chunk of Object.values(bundle))
      chunk.code = chunk.code?.replace('RULES_VERSION_OF_THE_BUILD', version);
  },
};

export const program = {
  ...common,
  root: programFolder,
  plugins: [promptLibrary, rulesVersion],
  ssr: { noExternal: bundledPackages },
  build: {
    outDir: inProgram('dist/main'),
    emptyOutDir: true,
    ssr: true,
    target: 'node20',
    minify: false,
    sourcemap: true,
    rollupOptions: {
      // The start then loads only those modules of the host that it needs before the browser.
      treeshake: { moduleSideEffects: [{ test: /src.host/, sideEffects: false }] },
      input: Object.fromEntries(
        Object.entries(entryPoints).filter(([, file]) => existsSync(inProgram(file))),
      ),
      // Comments are removed, since they slow down loading.
      output: { entryFileNames: '[name].js', comments: { legal: true, annotation: false, jsdoc: false } },
    },
  },
};
