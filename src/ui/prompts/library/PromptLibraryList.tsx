/*
 * Shows the prompts of the library in a searchable list grouped by category, where each card can
 * be selected or copied to the writer's own prompts. `PromptList` decides which prompts appear and
 * calls the function between its tags to draw each one. The selection belongs to the parent and
 * arrives in `state`, while `useAddToMyPrompts` holds the id of the prompt that is being copied.
 * The titles, chips and button are exported because the detail view uses them too.
 */
import { Box, Button, ButtonBase, Chip, ListItem, Typography } from '@mui/material';
import type { LibraryPrompt } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import type { ListStop } from '../../kit/lists/arrow-key-list';
import { useWholeList } from '../../kit/records/whole-list';
import { PromptList, type PromptListState } from '../collection/PromptList';
import { byName } from '../use-prompts';
import { useAddToMyPrompts } from './use-add-to-my-prompts';

/**
 * Maps a category to its translation key, such as `tone` to `prompts.library.categories.tone`. A
 * new category needs an entry here, because the detail view looks up the title without a fallback.
 */
export const categoryTitles = Object.fromEntries(
  ['default', 'tone', 'genre', 'editing', 'writing', 'general'].map((category) => [
    category,
    `prompts.library.categories.${category}`,
  ]),
);

interface PromptLibraryListProps extends PromptListState {
  onAdded: (promptId: string) => void;
}

/** The list of the prompts in the library. */
export function PromptLibraryList({ onAdded, ...state }: PromptLibraryListProps) {
  const translate = useTexts();
  // Just the card whose id equals `addingId` shows the busy state. The buttons of the other cards
  // stay enabled meanwhile.
  const { addingId, add } = useAddToMyPrompts(onAdded);
  const list = useWholeList('promptLibrary', byName);
  return (
    <PromptList
      {...state}
      list={list}
      searchLabel={translate('prompts.library.searchPlaceholder_action_behavior')}
      detailOf={({ changelog }) => changelog}
      titles={categoryTitles}
      groupOf={({ category }) => category}
    >
      {(prompt, stop) => (
        <PromptLibraryCard
          key={prompt.id}
          stop={stop}
          prompt={prompt}
          isSelected={prompt.id === state.selectedId}
          onSelect={() => state.onSelect(prompt.id)}
          isAdding={prompt.id === addingId}
          onAdd={() => add(prompt.id)}
        />
      )}
    </PromptList>
  );
}

interface PromptLibraryCardProps {
  /**
   * Props that make the main button of the card a stop in the list. Its `tabIndex` also goes to
   * the add button, so both enter and leave the Tab order together.
   */
  stop: ListStop;
  prompt: LibraryPrompt;
  isSelected: boolean;
  onSelect: () => void;
  isAdding: boolean;
  onAdd: () => void;
}

function PromptLibraryCard({ prompt, isSelected, onSelect, isAdding, onAdd, stop }: PromptLibraryCardProps) {
  // The add button stands beside the `ButtonBase` and not in it, because HTML does not allow a
  // button within a button. The outer box therefore draws the border and the selected background
  // around both.
  return (
    <ListItem sx={{ display: 'block', px: 1.5, py: 0.5 }}>
      <Box
        sx={{
          border: 1,
          borderColor: isSelected ? 'primary.light' : 'divider',
          borderRadius: 1,
          backgroundColor: isSelected ? 'action.selected' : undefined,
          '&:hover': { backgroundColor: 'action.hover' },
        }}
      >
        <ButtonBase
          {...stop}
          aria-current={isSelected || undefined}
          onClick={onSelect}
          sx={{ display: 'block', width: 1, p: 1.5, pb: 0.5, textAlign: 'left' }}
        >
          <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
            <Typography component="span" variant="body2" noWrap sx={{ fontWeight: 500, flexGrow: 1 }}>
              {prompt.name}
            </Typography>
            <LibraryChips prompt={prompt} />
          </Box>
          {prompt.changelog && (
            <Typography component="span" variant="caption" color="text.secondary" noWrap display="block">
              {prompt.changelog}
            </Typography>
          )}
        </ButtonBase>
        <Box sx={{ px: 1.5, pb: 1.5, pt: 0.5 }}>
          <AddButton isAdding={isAdding} onAdd={onAdd} tabIndex={stop.tabIndex} />
        </Box>
      </Box>
    </ListItem>
  );
}

export function LibraryChips({ prompt: { version, nsfw } }: { prompt: LibraryPrompt }) {
  const translate = useTexts();
  return (
    <>
      <Chip size="small" variant="outlined" label={`v${version}`} />
      {nsfw && <Chip size="small" color="error" label={translate('prompts.nsfwLabel')} />}
    </>
  );
}

interface AddButtonProps {
  isAdding: boolean;
  onAdd: () => void;
  /**
   * Left out in the detail view, where the button keeps its natural place in the Tab order.
   */
  tabIndex?: number;
}

export function AddButton({ isAdding, onAdd, tabIndex }: AddButtonProps) {
  const text = useTexts('prompts.library');
  return (
    <Button
      size="small"
      variant="outlined"
      disabled={isAdding}
      onClick={onAdd}
      tabIndex={tabIndex}
      sx={{ height: 32, color: 'text.primary' }}
    >
      {isAdding ? text('adding') : text('addPrompt_action_command')}
    </Button>
  );
}
