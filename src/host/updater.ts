import { spawn } from 'node:child_process';
import { createPublicKey, verify } from 'node:crypto';
import { createWriteStream } from 'node:fs';
import { mkdir, readFile, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { Readable, Transform } from 'node:stream';
import { pipeline } from 'node:stream/promises';
import { promisify } from 'node:util';
import { Signal } from '#shared/signal';
import { installationFolder, installRelease } from './install-release';
import { compareVersions, parseReleaseInfo, type ReleaseInfo } from './releases';
import { readFromArchive } from './unpack';

interface UpdateFeed {
  url: string;
  headers: Record<string, string>;
}

interface DownloadProgress {
  percent: number;
  transferred: number;
  total: number;
  bytesPerSecond: number;
}

export type UpdaterEvent =
  | { name: 'checking-for-update' }
  | { name: 'update-available'; info: ReleaseInfo }
  | { name: 'download-progress'; progress: DownloadProgress }
  | { name: 'update-downloaded'; info: ReleaseInfo }
  | { name: 'update-not-available' }
  | { name: 'error'; error: Error };

interface UpdaterOptions {
  /** The folder of the program, which an update replaces. */
  programFolder: string;
  /** The folder for downloaded releases that are not installed yet. */
  downloadFolder: string;
  version: string;
  /** The public half of the key that signs releases: Ed25519, as the one line of its PEM file. */
  releaseKey: string | null;
}

/** The time between two reports of a download's progress. */
const PROGRESS_INTERVAL_MS = 200;

/** Fetches a newer release of the program and puts it in the place of the old one. */
export class Updater {
  private readonly events = new Signal<UpdaterEvent>();
  readonly onEvent = this.events.subscribe;
  private feed: UpdateFeed | undefined;
  private download: AbortController | undefined;
  private downloaded: string | undefined;

  constructor(private readonly options: UpdaterOptions) {}

  setFeed(feed: UpdateFeed) {
    this.feed = feed;
  }

  /** Looks for a newer release and downloads it. The outcome is reported by events, errors too. */
  async checkForUpdates() {
    if (!this.feed || this.download) return;
    const download = new AbortController();
    this.download = download;
    try {
      await this.fetchNewer(this.feed, download.signal);
    } catch (error) {
      if (!download.signal.aborted) this.events.emit({ name: 'error', error: error as Error });
    } finally {
      this.download = undefined;
    }
  }

  cancel() {
    this.download?.abort();
  }

  private async fetchNewer({ url, headers }: UpdateFeed, signal: AbortSignal) {
    this.events.emit({ name: 'checking-for-update' });
    const answer = await requireSuccess(fetch(url, { headers, signal }));
    const release = parseReleaseInfo(await answer.json(), this.options.version);
    if (!release?.url || !release.version || compareVersions(release.version, this.options.version) <= 0) {
      this.events.emit({ name: 'update-not-available' });
      return;
    }
    this.events.emit({ name: 'update-available', info: release });
    const address = new URL(release.url, url);
    // The file of an earlier download is overwritten.
    this.downloaded = undefined;
    const file = await this.fetchPackage(address, headers, signal);
    await this.requireSignature(file, address, { headers, signal });
    await this.requireNewerVersion(file);
    this.downloaded = file;
    this.events.emit({ name: 'update-downloaded', info: release });
  }

  /** Deletes a release that its makers have not signed: it could do everything that the writer may do. */
  private async requireSignature(file: string, address: URL, request: RequestInit) {
    const signatureAddress = new URL(address);
    signatureAddress.pathname += '.sig';
    const answer = await fetch(signatureAddress, request);
    const signature = answer.ok && Buffer.from(await answer.arrayBuffer());
    const { releaseKey } = this.options;
    if (signature && releaseKey && (await isSigned(await readFile(file), signature, releaseKey))) return;
    await rm(file, { force: true });
    throw new Error('The update is not signed by the makers of this program. It was thrown away.');
  }

  /**
   * Deletes a release that is not newer. Somebody who controls the feed could offer an old one with known flaws as new.
   */
  private async requireNewerVersion(file: string) {
    const packageJson = await readFromArchive(file, 'package.json');
    const { version } = JSON.parse(packageJson ?? '{}') as { version?: unknown };
    if (compareVersions(String(version), this.options.version) > 0) return;
    await rm(file, { force: true });
    throw new Error('The update is no newer than this program. It was thrown away.');
  }

  private async fetchPackage(
    url: URL,
    headers: Record<string, string>,
    signal: AbortSignal,
  ): Promise<string> {
    const answer = await requireSuccess(fetch(url, { headers, signal }));
    const file = join(this.options.downloadFolder, 'update.zip');
    await mkdir(dirname(file), { recursive: true });
    const total = Number(answer.headers.get('content-length')) || 0;
    const counter = countBytes(total, (progress) =>
      this.events.emit({ name: 'download-progress', progress }),
    );
    await pipeline(Readable.fromWeb(answer.body as never), counter, createWriteStream(file), { signal });
    return file;
  }

  /** Puts the downloaded release in the program's place. */
  async install() {
    if (!this.downloaded) throw new Error('No update has been downloaded.');
    await installRelease(this.downloaded, installationFolder(this.options.programFolder));
    await rm(this.downloaded, { force: true });
  }

  /** Starts the program again, while this process is about to end. */
  restart() {
    const program = join(installationFolder(this.options.programFolder), 'dist', 'main', 'main.js');
    spawn(process.execPath, [program], { detached: true, stdio: 'ignore' }).unref();
  }
}

/** Verifies in another thread, since a release is large. */
const verifyInThread = promisify(verify);

function isSigned(content: Buffer, signature: Buffer, releaseKey: string): Promise<boolean> {
  const key = createPublicKey({ key: Buffer.from(releaseKey, 'base64'), format: 'der', type: 'spki' });
  const algorithm = null; // The key implies it.
  return verifyInThread(algorithm, content, key, signature);
}

async function requireSuccess(request: Promise<Response>): Promise<Response> {
  const answer = await request;
  if (!answer.ok) throw new Error(`The update server answered ${answer.status}.`);
  return answer;
}

function countBytes(total: number, onProgress: (progress: DownloadProgress) => void): Transform {
  const startedAt = Date.now();
  let transferred = 0;
  let reportedAt = 0;
  const report = () => {
    reportedAt = Date.now();
    const seconds = Math.max(reportedAt - startedAt, 1) / 1000;
    const percent = total ? (transferred / total) * 100 : 0;
    onProgress({ percent, transferred, total, bytesPerSecond: Math.round(transferred / seconds) });
  };
  return new Transform({
    transform(chunk: Buffer, _encoding, done) {
      transferred += chunk.length;
      if (Date.now() - reportedAt >= PROGRESS_INTERVAL_MS) report();
      done(null, chunk);
    },
    flush(done) {
      report();
      done();
    },
  });
}
