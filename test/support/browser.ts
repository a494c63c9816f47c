import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { lezer } from '@lezer/generator/rollup';
import react from '@vitejs/plugin-react';
import puppeteer from 'puppeteer-core';
import { build, preview } from 'vite';
import { findBrowser } from '../../src/host/find-browser';
import { patience } from './waiting';

/**
 * Builds a separate page, serves it on a loopback port and opens it in a headless browser. Tests and benchmarks use it
 * for single parts of the interface.
 */
export async function openPage(root: string, { query = '' } = {}) {
  const outDir = await buildPage(root);
  const server = await preview({
    configFile: false,
    root,
    logLevel: 'warn',
    build: { outDir },
    preview: { host: '127.0.0.1', port: 0 },
  });
  const browser = await puppeteer.launch({
    executablePath: findBrowser()!,
    args: process.getuid?.() === 0 ? ['--no-sandbox'] : [],
    defaultViewport: { width: 1100, height: 900 },
  });
  const page = await browser.newPage();
  page.setDefaultTimeout(patience);
  const address = `${server.resolvedUrls!.local[0]}${query}`;
  await page.goto(address, { waitUntil: 'load' });
  return {
    page,
    address,
    async stop() {
      await browser.close();
      await server.close();
      rmSync(outDir, { recursive: true, force: true });
    },
  };
}

/** Builds a page into a temporary folder. The caller has to remove the folder. */
export async function buildPage(root: string): Promise<string> {
  const outDir = mkdtempSync(join(tmpdir(), 'tamberlyn-page-'));
  const output = { outDir, emptyOutDir: true, reportCompressedSize: false, chunkSizeWarningLimit: 10_000 };
  await buildForProduction(() =>
    build({
      configFile: false,
      root,
      logLevel: 'warn',
      publicDir: false,
      plugins: [react(), lezer()],
      // Images and fonts stay files, as in the program's own pages.
      build: { ...output, assetsInlineLimit: 0 },
    }),
  );
  return outDir;
}

/** Builds in production mode. The test runner's mode would add the slow developer checks of the libraries. */
async function buildForProduction(run: () => Promise<unknown>) {
  const { NODE_ENV } = process.env;
  process.env.NODE_ENV = 'production';
  await run().finally(() => {
    process.env.NODE_ENV = NODE_ENV;
  });
}
