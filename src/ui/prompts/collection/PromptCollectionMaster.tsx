import { Alert, Chip, ListItem, ListItemButton, ListItemText } from '@mui/material';
import { useEventCallback } from '@mui/material/utils';
import { memo, useDeferredValue } from 'react';
import { useTranslate } from 'react-admin';
import type { Prompt } from '#shared/records/prompts';
import { messageOf } from '../../kit/errors';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { NothingFound } from '../../kit/lists/NothingFound';
import { SearchField } from '../../kit/lists/SearchField';
import { isSearchMatch } from '../../kit/lists/search-match';
import { useWholeList } from '../../kit/records/whole-list';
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

/** The list of the writer's own prompts. */
export function PromptCollectionMaster({ selectedId, onSelect, search, onSearch }: PromptListProps) {
  const translate = useTranslate();
  const { data: prompts, error } = useWholeList('prompts', byName);
  // The list is filtered after the text field has been drawn, so that typing stays fast with hundreds of prompts.
  const deferredSearch = useDeferredValue(search);
  const select = useEventCallback(onSelect);
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (!prompts) return <LoadingIndicator />;
  const found = prompts.filter(({ name, description }) => isSearchMatch(deferredSearch, name, description));
  return (
    <>
      <ListHead>
        <SearchField
          value={search}
          onChange={onSearch}
          label={translate('prompts.masterView.searchPlaceholder_action_behavior')}
        />
        <NewPromptMenu onCreated={onSelect} />
      </ListHead>
      <NothingFound search={deferredSearch} found={found} />
      <PromptGroups prompts={found} selectedId={selectedId} titles={groupTitles} groupOf={({ type }) => type}>
        {(prompt, stop) => (
          <PromptListItem
            key={prompt.id}
            prompt={prompt}
            isSelected={prompt.id === selectedId}
            isTabStop={stop.tabIndex === 0}
            onSelect={select}
          />
        )}
      </PromptGroups>
    </>
  );
}

interface PromptListItemProps {
  prompt: Prompt;
  isSelected: boolean;
  /** Whether the Tab key reaches this entry. The arrow keys reach all. */
  isTabStop: boolean;
  onSelect: (id: string) => void;
}

const PromptListItem = memo(function PromptListItem(props: PromptListItemProps) {
  const { prompt, isSelected, isTabStop, onSelect } = props;
  const translate = useTranslate();
  return (
    <ListItem disablePadding>
      <ListItemButton
        data-stop={prompt.id}
        tabIndex={isTabStop ? 0 : -1}
        selected={isSelected}
        aria-current={isSelected || undefined}
        onClick={() => onSelect(prompt.id)}
      >
        <ListItemText primary={prompt.name} slotProps={{ primary: { sx: threeLines } }} />
        {prompt.nsfw && <Chip size="small" color="error" label={translate('prompts.nsfwLabel')} />}
      </ListItemButton>
    </ListItem>
  );
});

const threeLines = {
  display: '-webkit-box',
  WebkitLineClamp: 3,
  WebkitBoxOrient: 'vertical',
  overflow: 'hidden',
  overflowWrap: 'anywhere',
} as const;
