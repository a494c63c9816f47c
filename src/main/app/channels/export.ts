/*
 * Exports novels and lore entries to files. Both requests follow the same path: the input is
 * checked, the content is prepared, a target is chosen, and the file is written through a
 * temporary one. The shared writing function turns every outcome into a reply, so a cancelled
 * dialog and a failure reach the page as values and not as thrown errors.
 */
import { randomUUID } from 'node:crypto';
import { rename, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import type { Page } from '#host';
import * as channels from '#shared/channels/index';
import { exportFormats, LoreExportRequest, NovelExportRequest } from '#shared/records/export';
import { logger } from '../../storage/logging';
import { buildFileName, type PreparedExport } from '../../story/export/novel-export';
import { describeFileError } from '../error-messages';
import type { Router } from '../router';
import { serveSaveDialog } from '../save-dialog';
import type { Services } from '../services';

const log = logger.child('MAIN');

export function registerExport(router: Router, { novelExport, desktop, isScripted }: Services): void {
  const fallbackDialogIn = serveSaveDialog(router);
  /** Asks the writer for a path. Only a scripted run may choose the path itself. */
  const chooseTarget = async (
    page: Page,
    title: string,
    { suggestedFileName, format }: PreparedExport,
    path?: string,
  ) => {
    // A scripted run never opens a dialog. Without a path, a suggested name such as `Draft.md`
    // ends up as `Draft.md` in the system's temporary folder.
    if (isScripted) return path ?? join(tmpdir(), suggestedFileName);
    const question = { title, fileName: suggestedFileName, kind: exportFormats[format] };
    return desktop.askWhereToSave(question, fallbackDialogIn(page));
  };

  router.answer(channels.novelExport.exportNovel, (request, page) =>
    writeExport(channels.novelExport.exportNovel, async () => {
      // The check runs inside the function given to `writeExport`, so invalid input also becomes a
      // failure reply.
      const options = NovelExportRequest.parse(request);
      // The export is prepared before the writer is asked, since the dialog needs its suggested
      // name and format.
      const prepared = await novelExport.prepareExport(options);
      return [prepared, await chooseTarget(page, 'Export Novel', prepared, options.outputPath)];
    }),
  );
  router.answer(channels.novelExport.exportLore, (request, page) =>
    writeExport(channels.novelExport.exportLore, async () => {
      const { title, content } = LoreExportRequest.parse(request);
      const prepared: PreparedExport = {
        content,
        suggestedFileName: `${buildFileName(title)}.md`,
        format: 'markdown',
      };
      // No path is passed on, so a scripted lore export goes to the temporary folder.
      return [prepared, await chooseTarget(page, 'Export Lore', prepared)];
    }),
  );
}

/** Prepares an export, writes it to the chosen path and reports the result. */
async function writeExport(
  { channel }: { channel: string },
  prepare: () => Promise<[PreparedExport, path: string | null | undefined]>,
): Promise<channels.NovelExportReply> {
  try {
    const [{ content }, filePath] = await prepare();
    // No path means that the writer closed the dialog. That is reported as cancelled, without an
    // error, and nothing is written.
    if (!filePath) return { success: false, canceled: true };
    await replaceFile(filePath, content);
    return { success: true, filePath };
  } catch (error) {
    // A thrown value that is not an `Error` gives an empty message, which the reply below replaces
    // with a general text.
    const message = error instanceof Error ? error.message : '';
    log.error(`${channel} failed`, { message, error });
    return { success: false, error: message || 'Unknown error while exporting novel.' };
  }
}

/** Writes to a temporary file first, so that an existing file stays unchanged until the new one is complete. */
async function replaceFile(path: string, content: string | Buffer): Promise<void> {
  // The draft lies in the target's own folder because a rename cannot move a file to another file
  // system. The random name keeps simultaneous exports apart.
  const draft = join(dirname(path), `.${randomUUID()}.part`);
  try {
    // `flush` brings the content to the disk before the rename gives it the final name.
    await writeFile(draft, content, { flush: true });
    await rename(draft, path);
  } catch (error) {
    // With `force`, a draft that was never created is no error, so the original failure is the one
    // reported.
    await rm(draft, { force: true });
    // Messages must not name the temporary file, which the writer does not know.
    if (error instanceof Error)
      error.message = describeFileError(error, path) ?? error.message.replace(draft, path);
    throw error;
  }
}
