import Add from '@mui/icons-material/Add';
import { Button, Divider, Menu, MenuItem } from '@mui/material';
import { useState } from 'react';
import type { PromptType } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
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
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [opened, setOpened] = useState<PromptType | 'import' | null>(null);
  const [encoded, setEncoded] = useState('');
  const open = (dialog: typeof opened) => () => {
    setAnchor(null);
    setOpened(dialog);
  };
  const close = () => setOpened(null);
  const kind = kinds.find(({ type }) => type === opened);
  return (
    <>
      <Button
        variant="contained"
        startIcon={<Add />}
        aria-haspopup="menu"
        aria-expanded={Boolean(anchor)}
        onClick={(event) => setAnchor(event.currentTarget)}
        sx={{ flexShrink: 0 }}
      >
        {text('newButton_prompt_action_command')}
      </Button>
      <Menu anchorEl={anchor} open={Boolean(anchor)} onClose={() => setAnchor(null)}>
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
