import { spawn } from 'node:child_process';
import { findBrowser } from './find-browser';

/** Commands that open a web page on this system, in the order in which they are tried. */
function openers(address: string, platform: NodeJS.Platform): [program: string, args: string[]][] {
  if (platform === 'darwin') return [['open', [address]]];
  if (platform === 'win32') return [['rundll32', ['url.dll,FileProtocolHandler', address]]];
  const browser = findBrowser();
  return [['xdg-open', [address]], ...(browser ? [[browser, [address]] as [string, string[]]] : [])];
}

/** Opens a web page in the writer's browser, or a new message in their mail program. Other addresses are refused. */
export async function openInBrowser(text: string, platform = process.platform): Promise<void> {
  const address = URL.canParse(text) ? new URL(text) : null;
  if (!address || !['http:', 'https:', 'mailto:'].includes(address.protocol)) {
    throw new Error(`This is no address of the web: ${text}`);
  }
  for (const [program, args] of openers(address.href, platform)) {
    if (await startDetached(program, args)) return;
  }
  throw new Error(`No browser was found that could show ${address.href}`);
}

/** Starts a program that outlives this one; false when it is not installed. */
export const startDetached = (program: string, args: string[], variables = {}) =>
  new Promise<boolean>((resolve) => {
    const env = { ...process.env, ...variables };
    const opener = spawn(program, args, { detached: true, stdio: 'ignore', env });
    opener.once('spawn', () => resolve(true));
    opener.once('error', () => resolve(false));
    opener.unref();
  });
