import { Alert, Chip, ListItem, ListItemButton, ListItemText } from '@mui/material';
import { useTranslate } from 'react-admin';
import type { Prompt } from '#shared/records/prompts';
import { messageOf } from '../../shell/errors';
import { isFound } from '../../shell/lists/found';
import { SearchField } from '../../shell/lists/SearchField';
import type { ListStop } from '../../shell/lists/stops';
import { Waiting } from '../../shell/lists/Waiting';
import { useWholeList } from '../../shell/whole-list';
import { NewPromptMenu } from './NewPromptMenu';
import { ListHead, PromptGroups } from './PromptGroups';

export interface PromptListProps {
  selectedId: string;
  onSelect: (id: string) => void;
  search: string;
  onSearch: (text: string) => void;
}

const groupTitles = {
  scene_beat_completion: 'prompts.masterView.groups.beatCompletion',
  scene_summarization: 'prompts.masterView.groups.summarization',
  text_enhancement: 'prompts.masterView.groups.enhancement',
  dialogue_line: 'prompts.masterView.groups.dialogueLine',
  chat: 'prompts.masterView.groups.chat',
  character_chat: 'prompts.masterView.groups.characterChat',
  component: 'prompts.masterView.groups.components',
};

export const byName = { sort: { field: 'name', order: 'ASC' } } as const;

/** The writer's own prompts. */
export function PromptCollectionMaster({ selectedId, onSelect, search, onSearch }: PromptListProps) {
  const translate = useTranslate();
  const { data: prompts, error } = useWholeList('prompts', byName);
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (!prompts) return <Waiting />;
  return (
    <>
      <ListHead>
        <SearchField
          value={search}
          onChange={onSearch}
          label={translate('prompts.masterView.searchPlaceholder', { context: 'action_behavior' })}
        />
        <NewPromptMenu onCreated={onSelect} />
      </ListHead>
      <PromptGroups
        prompts={prompts.filter(({ name, description }) => isFound(search, name, description))}
        selectedId={selectedId}
        titles={groupTitles}
        groupOf={({ type }) => type}
      >
        {(prompt, stop) => (
          <PromptListItem
            key={prompt.id}
            stop={stop}
            prompt={prompt}
            isSelected={prompt.id === selectedId}
            onSelect={() => onSelect(prompt.id)}
          />
        )}
      </PromptGroups>
    </>
  );
}

interface PromptListItemProps {
  stop: ListStop;
  prompt: Prompt;
  isSelected: boolean;
  onSelect: () => void;
}

function PromptListItem({ prompt: { name, nsfw }, isSelected, onSelect, stop }: PromptListItemProps) {
  const translate = useTranslate();
  return (
    <ListItem disablePadding>
      <ListItemButton
        {...stop}
        selected={isSelected}
        aria-current={isSelected || undefined}
        onClick={onSelect}
      >
        <ListItemText primary={name} sx={{ overflowWrap: 'anywhere' }} />
        {nsfw && <Chip size="small" color="error" label={translate('prompts.nsfwLabel')} />}
      </ListItemButton>
    </ListItem>
  );
}
