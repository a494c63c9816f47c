/*
 * Offers export, duplication and deletion of a prompt in a menu. Export and duplication first
 * trigger the saving of waiting edits and then work with the stored prompt through the bridge.
 * Deletion asks in a dialog before it starts. Two pieces of state decide which dialog is open, and
 * results and failures are told as notices.
 */
import MoreVert from '@mui/icons-material/MoreVert';
import { IconButton, Menu, MenuItem } from '@mui/material';
import { useQueryClient } from '@tanstack/react-query';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import type { Prompt } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { useMenu } from '../../kit/lists/menu';
import { Tooltip } from '../../kit/look/Tooltip';
import { DeletionDialog } from '../../kit/notices/DeletionDialog';
import { useDeletion, without } from '../../kit/records/pending-changes';
import { useSavingRegister } from '../../kit/saving/SavingStatusProvider';
import { PromptExportDialog } from './PromptExportDialog';

export interface PromptOptionsMenuProps {
  promptId: string;
  /**
   * Called before the deletion starts, and so also when it fails afterwards.
   */
  onDeleted?: () => void;
  /**
   * Called with the id of the copy once it exists, for example to open it.
   */
  onDuplicated?: (promptId: string) => void;
}

/** Actions for a whole prompt. Unsaved changes are saved first, so that copies contain them. */
export function PromptOptionsMenu({ promptId, onDeleted, onDuplicated }: PromptOptionsMenuProps) {
  const translate = useTexts();
  const notify = useNotify();
  const client = useQueryClient();
  const { saveNow } = useSavingRegister();
  const deletePrompt = useDeletion<Prompt[]>('prompts');
  const menu = useMenu();
  const [isAsking, setAsking] = useState(false);
  // The encoded text while the export dialog is open, null while it is closed.
  const [exported, setExported] = useState<string | null>(null);
  const text = useTexts('prompts.editor');
  // Takes the key of a general text and returns the handler for the error. If the error has no
  // message, the general text fills its place.
  const fail = (name: string) => (error: unknown) =>
    notify(`${text(name)}: ${messageOf(error) || text(name)}`, { type: 'warning' });

  const exportPrompt = () => {
    // Saving is not awaited. It has to be started before the export is requested, or the export
    // could miss the last edits.
    saveNow();
    bridge.prompts
      .exportToEncoded(promptId)
      .then(({ data }) => setExported(data.encoded), fail('exportPromptFailed'));
  };
  // One try block covers all steps, so a failure in any of them ends in the same notice and the
  // later steps are skipped.
  const duplicatePrompt = async () => {
    try {
      saveNow();
      // The prompt is read after saving was started because its name, too, may have been edited
      // just now.
      const { data: prompt } = await bridge.prompts.getOne(promptId);
      // A prompt called "Beat" gives the translated form of "copy of Beat". If no prompt is found,
      // no name is passed on.
      const name = prompt && translate('system.copyOf', { title: prompt.name });
      const { data: copy } = await bridge.prompts.duplicate({ id: promptId, name: name ?? undefined });
      // Matches all queries whose key begins with "prompts", so lists and single prompts are both
      // fetched again when they are in use.
      client.invalidateQueries({ queryKey: ['prompts'] });
      notify('prompts.editor.duplicatePromptSuccess', { type: 'success', messageArgs: { name: copy.name } });
      onDuplicated?.(copy.id);
    } catch (error) {
      fail('duplicatePromptFailed')(error);
    }
  };
  const remove = async () => {
    // Comes first so that the owner can leave the prompt before it vanishes from the list.
    onDeleted?.();
    try {
      // The first argument describes the change to the cached list, the second carries out the
      // deletion itself. Success is told after both.
      await deletePrompt(without(promptId), () => bridge.prompts.delete(promptId));
      notify('prompts.notices.deleted', { type: 'info' });
    } catch (error) {
      notify('prompts.notices.deleteFailed', { type: 'warning', messageArgs: { message: messageOf(error) } });
    }
  };
  return (
    <>
      <Tooltip title={text('promptOptions')}>
        <IconButton {...menu.button}>
          <MoreVert fontSize="small" />
        </IconButton>
      </Tooltip>
      <Menu {...menu.props}>
        <MenuItem onClick={menu.choose(exportPrompt)}>{text('exportPrompt_action_command')}</MenuItem>
        <MenuItem onClick={menu.choose(duplicatePrompt)}>{text('duplicatePrompt_action_command')}</MenuItem>
        <MenuItem onClick={menu.choose(() => setAsking(true))} sx={{ color: 'error.main' }}>
          {text('deletePrompt_action_command')}
        </MenuItem>
      </Menu>
      {isAsking && (
        <DeletionDialog
          question={translate('prompts.notices.deleteQuestion')}
          action={text('deletePrompt_action_command')}
          onDelete={remove}
          onClose={() => setAsking(false)}
        />
      )}
      {exported !== null && <PromptExportDialog encoded={exported} onClose={() => setExported(null)} />}
    </>
  );
}
