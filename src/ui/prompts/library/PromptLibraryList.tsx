import { Alert, Box, Button, ButtonBase, Chip, ListItem, Typography } from '@mui/material';
import { useTranslate } from 'react-admin';
import type { LibraryPrompt } from '#shared/records/prompts';
import { messageOf } from '../../kit/errors';
import type { ListStop } from '../../kit/lists/arrow-key-list';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { NothingFound } from '../../kit/lists/NothingFound';
import { SearchField } from '../../kit/lists/SearchField';
import { isSearchMatch } from '../../kit/lists/search-match';
import { useWholeList } from '../../kit/records/whole-list';
import { byName, type PromptListProps } from '../collection/PromptCollectionMaster';
import { ListHead, PromptGroups } from '../collection/PromptGroups';
import { useAddToMyPrompts } from './use-add-to-my-prompts';

export const categoryTitles = Object.fromEntries(
  ['default', 'tone', 'genre', 'editing', 'writing', 'general'].map((category) => [
    category,
    `prompts.library.categories.${category}`,
  ]),
);

interface PromptLibraryListProps extends PromptListProps {
  onAdded: (promptId: string) => void;
}

/** The list of the prompts in the library. */
export function PromptLibraryList(props: PromptLibraryListProps) {
  const { selectedId, onSelect, search, onSearch, onAdded } = props;
  const translate = useTranslate();
  const { data: prompts, error } = useWholeList('promptLibrary', byName);
  const { addingId, add } = useAddToMyPrompts(onAdded);
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (!prompts) return <LoadingIndicator />;
  const found = prompts.filter(({ name, changelog }) => isSearchMatch(search, name, changelog));
  return (
    <>
      <ListHead>
        <SearchField
          value={search}
          onChange={onSearch}
          label={translate('prompts.library.searchPlaceholder_action_behavior')}
        />
      </ListHead>
      <NothingFound search={search} found={found} />
      <PromptGroups
        prompts={found}
        selectedId={selectedId}
        titles={categoryTitles}
        groupOf={({ category }) => category}
      >
        {(prompt, stop) => (
          <PromptLibraryCard
            key={prompt.id}
            stop={stop}
            prompt={prompt}
            isSelected={prompt.id === selectedId}
            onSelect={() => onSelect(prompt.id)}
            isAdding={prompt.id === addingId}
            onAdd={() => add(prompt.id)}
          />
        )}
      </PromptGroups>
    </>
  );
}

interface PromptLibraryCardProps {
  stop: ListStop;
  prompt: LibraryPrompt;
  isSelected: boolean;
  onSelect: () => void;
  isAdding: boolean;
  onAdd: () => void;
}

function PromptLibraryCard({ prompt, isSelected, onSelect, isAdding, onAdd, stop }: PromptLibraryCardProps) {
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
  const translate = useTranslate();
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
  tabIndex?: number;
}

export function AddButton({ isAdding, onAdd, tabIndex }: AddButtonProps) {
  const translate = useTranslate();
  return (
    <Button
      size="small"
      variant="outlined"
      disabled={isAdding}
      onClick={onAdd}
      tabIndex={tabIndex}
      sx={{ height: 32, color: 'text.primary' }}
    >
      {isAdding ? translate('prompts.library.adding') : translate('prompts.library.addPrompt_action_command')}
    </Button>
  );
}
