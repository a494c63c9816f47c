import { spawn } from 'node:child_process';
import { findBrowser } from './browser';

/** Who shows a page of the web on this kind of system, the first one found. */
function openers(address: string, platform: NodeJS.Platform): [program: string, args: string[]][] {
  if (platform === 'darwin') return [['open', [address]]];
  if (platform === 'win32') return [['rundll32', ['url.dll,FileProtocolHandler', address]]];
  const browser = findBrowser();
  return [['xdg-open', [address]], ...(browser ? [[browser, [address]] as [string, string[]]] : [])];
}

/** Shows a page of the web where the writer reads such pages, or begins a letter. Nothing else is ever opened. */
export async function showInBrowser(text: string, platform = process.platform): Promise<void> {
  const address = URL.canParse(text) ? new URL(text) : null;
  if (!address || !['http:', 'https:', 'mailto:'].includes(address.protocol)) {
    throw new Error(`This is no address of the web: ${text}`);
  }
  for (const [program, args] of openers(address.href, platform)) {
    if (await starts(program, args)) return;
  }
  throw new Error(`No browser was found that could show ${address.href}`);
}

/** Whether there is such a program. It goes on by itself. */
export const starts = (program: string, args: string[], variables = {}) =>
  new Promise<boolean>((resolve) => {
    const env = { ...process.env, ...variables };
    const opener = spawn(program, args, { detached: true, stdio: 'ignore', env });
    opener.once('spawn', () => resolve(true));
    opener.once('error', () => resolve(false));
    opener.unref();
  });
