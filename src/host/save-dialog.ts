import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { extname, join, resolve } from 'node:path';
import { promisify } from 'node:util';

const run = promisify(execFile);

export interface SaveQuestion {
  title: string;
  fileName: string;
  /** The file type, with the extensions that the dialog offers. */
  kind: { name: string; extensions: string[] };
}

type Command = [program: string, args: string[], variables?: Record<string, string>];

const MAC_SCRIPT = `on run argv
  POSIX path of (choose file name with prompt (item 1 of argv) default name (item 2 of argv) default location POSIX file (item 3 of argv))
end run`;

const WINDOWS_SCRIPT = `Add-Type -AssemblyName System.Windows.Forms
$dialog = New-Object System.Windows.Forms.SaveFileDialog
$dialog.Title = $env:DIALOG_TITLE
$dialog.FileName = $env:DIALOG_NAME
$dialog.InitialDirectory = $env:DIALOG_FOLDER
$dialog.Filter = $env:DIALOG_FILTER
[Console]::OutputEncoding = [Text.Encoding]::UTF8
if ($dialog.ShowDialog() -eq 'OK') { Write-Output $dialog.FileName } else { exit 1 }`;

/** Commands that show a save dialog on this system, in the order in which they are tried. */
function dialogs(
  { title, fileName, kind }: SaveQuestion,
  folder: string,
  platform: NodeJS.Platform,
): Command[] {
  const start = join(folder, fileName);
  const patterns = kind.extensions.map((extension) => `*.${extension}`);
  if (platform === 'darwin') return [['osascript', ['-e', MAC_SCRIPT, title, fileName, folder]]];
  if (platform === 'win32') {
    const variables = {
      DIALOG_TITLE: title,
      DIALOG_NAME: fileName,
      DIALOG_FOLDER: folder,
      DIALOG_FILTER: `${kind.name}|${patterns.join(';')}`,
    };
    return [['powershell', ['-NoProfile', '-STA', '-Command', WINDOWS_SCRIPT], variables]];
  }
  const filter = `--file-filter=${kind.name} | ${patterns.join(' ')}`;
  const zenity = ['--file-selection', '--save', '--confirm-overwrite', `--title=${title}`];
  return [
    ['zenity', [...zenity, `--filename=${start}`, filter]],
    ['kdialog', ['--title', title, '--getsavefilename', start, `${patterns.join(' ')}|${kind.name}`]],
  ];
}

type SaveAnswer = { path: string | null } | 'no dialog';

/** Asks for a path with the system's save dialog. The path is null when the writer cancels. */
export async function askWhereToSave(
  question: SaveQuestion,
  platform = process.platform,
): Promise<SaveAnswer> {
  for (const [program, args, variables] of dialogs(question, documentsFolder(), platform)) {
    try {
      const { stdout } = await run(program, args, { env: { ...process.env, ...variables } });
      return { path: withEnding(stdout.replace(/\r?\n$/, ''), question.kind.extensions) };
    } catch (error) {
      const { code } = error as { code?: string | number };
      const isCancelled = code === 1;
      if (isCancelled) return { path: null };
      const isMissing = code === 'ENOENT';
      if (!isMissing) throw error;
    }
  }
  return 'no dialog';
}

/** Shows a suggested path to the writer, who may change it; null when they cancel. */
export type PathAsker = (suggestion: { path: string; isTaken: boolean }) => Promise<string | null>;

/** Asks for a path on a machine without a save dialog. A bare file name goes into the documents folder. */
export async function askForPath(
  { fileName, kind }: SaveQuestion,
  ask: PathAsker,
  folder = documentsFolder(),
): Promise<string | null> {
  let suggestion = { path: join(folder, fileName), isTaken: false };
  for (;;) {
    const answer = (await ask(suggestion))?.trim();
    if (!answer) return null;
    let path = resolve(folder, answer.replace(/^~(?=[\\/])/, homedir()));
    if (!kind.extensions.includes(extname(path).slice(1).toLowerCase())) path += `.${kind.extensions[0]}`;
    const isConfirmed = suggestion.isTaken && path === suggestion.path;
    if (isConfirmed || !existsSync(path)) return path;
    suggestion = { path, isTaken: true };
  }
}

function documentsFolder(): string {
  const home = homedir();
  const folders = [folderOfDesktop(home), join(home, 'Documents')];
  return folders.find((folder) => folder && existsSync(folder)) ?? home;
}

/** Linux desktops name the documents folder in the writer's language, and say in a file where it is. */
function folderOfDesktop(home: string): string | undefined {
  const file = join(process.env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs');
  if (!existsSync(file)) return undefined;
  const [, folder] = /^XDG_DOCUMENTS_DIR="(.+)"$/m.exec(readFileSync(file, 'utf8')) ?? [];
  return folder?.replace('$HOME', () => home);
}

/** Adds a missing extension, unless a file of that name exists: the dialog has not asked whether to replace it. */
function withEnding(path: string, extensions: string[]): string | null {
  if (!path) return null;
  const complete = `${path}.${extensions[0]}`;
  const hasEnding = extensions.includes(extname(path).slice(1).toLowerCase());
  return hasEnding || existsSync(complete) ? path : complete;
}
