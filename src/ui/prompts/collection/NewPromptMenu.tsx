/*
 * Offers a menu with one entry for each kind in `kinds` and one for the import, and opens the
 * matching dialog. `opened` alone decides which dialog is drawn, so there is never more than one.
 * Both dialogs pass the id of the new prompt straight to `onCreated`.
 */
import Add from '@mui/icons-material/Add';
import { Button, Divider, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import type { PromptType } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { useMenu } from '../../kit/lists/menu';
import { CreatePromptDialog } from './CreatePromptDialog';
import { ImportPromptDialog } from './ImportPromptDialog';

/** The kinds of prompts that can be created, with their translation keys. */
const kinds: { type: PromptType; name: string }[] = [
  { type: 'scene_beat_completion', name: 'newPrompt' },
  { type: 'character_chat', name: 'newCharacterChatPrompt' },
  { type: 'component', name: 'newComponent' },
];

/** Creates or imports a prompt. `onCreated` is called in both cases. */
export function NewPromptMenu({ onCreated }: { onCreated: (promptId: string) => void }) {
  const text = useTexts('prompts.masterView');
  const menu = useMenu();
  const [opened, setOpened] = useState<PromptType | 'import' | null>(null);
  // Kept here because the import dialog is mounted only while it is open and would lose the text
  // on closing.
  const [encoded, setEncoded] = useState('');
  // Returns a click handler and opens nothing by itself, which is why the entries call it while
  // they are drawn.
  const open = (dialog: typeof opened) => menu.choose(() => setOpened(dialog));
  const close = () => setOpened(null);
  // Undefined for both null and 'import'. For 'component' the name is 'newComponent', which gives
  // the title key 'newComponentTitle_action_command'.
  const kind = kinds.find(({ type }) => type === opened);
  return (
    <>
      <Button variant="contained" startIcon={<Add />} {...menu.button} sx={{ flexShrink: 0 }}>
        {text('newButton_prompt_action_command')}
      </Button>
      <Menu {...menu.props}>
        {kinds.map(({ type, name }) => (
          <MenuItem key={type} onClick={open(type)}>
            {text(`${name}Button_title`)}
          </MenuItem>
        ))}
        <Divider />
        <MenuItem onClick={open('import')}>{text('import.fromClipboardButton_action_command')}</MenuItem>
      </Menu>
      {kind && (
        <CreatePromptDialog
          type={kind.type}
          title={text(`${kind.name}Title_action_command`)}
          onCreated={onCreated}
          onClose={close}
        />
      )}
      {opened === 'import' && (
        <ImportPromptDialog
          encoded={encoded}
          setEncoded={setEncoded}
          onImported={onCreated}
          onClose={close}
        />
      )}
    </>
  );
}
