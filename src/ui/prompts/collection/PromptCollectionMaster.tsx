/*
 * Loads the writer's prompts, sorted by name, and gives them to `PromptList`, which searches and
 * groups them by type. Selection and search come from the screen as props. Clicking an entry and
 * creating a prompt go through the same `select`, so a new prompt is selected at once.
 */
import { Chip, ListItem, ListItemButton, ListItemText } from '@mui/material';
import { useEventCallback } from '@mui/material/utils';
import { memo } from 'react';
import type { Prompt } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { useWholeList } from '../../kit/records/whole-list';
import { byName } from '../use-prompts';
import { NewPromptMenu } from './NewPromptMenu';
import { PromptList, type PromptListState } from './PromptList';

/**
 * The keys are prompt types, and their order is that of the groups on screen. A prompt whose type
 * has no entry here does not appear in the list.
 */
const groupTitles = {
  scene_beat_completion: 'prompts.masterView.groups.beatCompletion',
  scene_summarization: 'prompts.masterView.groups.summarization',
  text_enhancement: 'prompts.masterView.groups.enhancement',
  dialogue_line: 'prompts.masterView.groups.dialogueLine',
  chat: 'prompts.masterView.groups.chat',
  character_chat: 'prompts.masterView.groups.characterChat',
  component: 'prompts.masterView.groups.components',
};

/** The list of the writer's own prompts. */
export function PromptCollectionMaster(state: PromptListState) {
  const translate = useTexts();
  const list = useWholeList('prompts', byName);
  // The screen passes a new `onSelect` each time it is drawn. This wrapper keeps one identity and
  // calls the latest one, without which the `memo` of the entries would have no effect.
  const select = useEventCallback(state.onSelect);
  return (
    <PromptList
      {...state}
      list={list}
      searchLabel={translate('prompts.masterView.searchPlaceholder_action_behavior')}
      detailOf={({ description }) => description}
      action={<NewPromptMenu onCreated={select} />}
      titles={groupTitles}
      groupOf={({ type }) => type}
    >
      {(prompt, stop) => (
        <PromptListItem
          key={prompt.id}
          prompt={prompt}
          isSelected={prompt.id === state.selectedId}
          isTabStop={stop.tabIndex === 0}
          onSelect={select}
        />
      )}
    </PromptList>
  );
}

interface PromptListItemProps {
  prompt: Prompt;
  isSelected: boolean;
  /** Whether the Tab key reaches this entry. The arrow keys reach all. */
  isTabStop: boolean;
  onSelect: (id: string) => void;
}

/**
 * Drawn again only when one of its props changes, so a new selection redraws the few entries
 * concerned. That is also why it gets a boolean and not the `stop` object.
 */
const PromptListItem = memo(function PromptListItem(props: PromptListItemProps) {
  const { prompt, isSelected, isTabStop, onSelect } = props;
  const translate = useTexts();
  // The screen finds an entry by its `data-stop` when it has to restore a lost focus, so this must
  // be the prompt's id.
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
