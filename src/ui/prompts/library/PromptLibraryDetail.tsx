/*
 * Loads one library prompt by its id and shows it as a read-only sheet, below a row with its
 * category, its dependencies and a button that copies it. The early returns settle the states in
 * turn, from nothing selected to not found, and only after them is `prompt` sure to exist.
 */
import { Alert, Box, Chip, Typography } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { NoPromptSelected } from '../collection/NoPromptSelected';
import { PromptSheet } from '../editor/PromptSheet';
import { AddButton, categoryTitles, LibraryChips } from './PromptLibraryList';
import { useAddToMyPrompts } from './use-add-to-my-prompts';

interface PromptLibraryDetailProps {
  promptId: string;
  /**
   * Receives the id of the prompt that the copy request returns, not the `promptId` from above.
   */
  onAdded: (promptId: string) => void;
}

/** A library prompt. It is read-only, but can be copied to the writer's own prompts. */
export function PromptLibraryDetail({ promptId, onAdded }: PromptLibraryDetailProps) {
  const translate = useTexts();
  const { addingId, add } = useAddToMyPrompts(onAdded);
  const {
    data: prompt,
    error,
    isLoading,
  } = useQuery({
    queryKey: ['promptLibrary', 'getOne', { id: promptId }],
    // Hooks have to run on each render, so the query stands before the check for an empty
    // `promptId`, and `enabled` keeps it from sending a request in that case.
    queryFn: async () => (await bridge.promptLibrary.getOne(promptId)).data,
    enabled: Boolean(promptId),
  });
  // A disabled query has neither data nor an error, so without this check an empty id would appear
  // as loading or as not found.
  if (!promptId) return <NoPromptSelected hint="prompts.library.selectPromptDescription" />;
  // An error wins over data from an earlier request, so a failed refetch replaces the sheet with
  // the message.
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (isLoading) return <LoadingIndicator />;
  if (!prompt) return <Alert severity="warning">{translate('prompts.library.promptNotFound')}</Alert>;
  const { category, changelog, dependencies = [] } = prompt;
  return (
    <>
      <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', gap: 1, mb: 1 }}>
        <Chip size="small" label={translate(categoryTitles[category]!)} />
        <LibraryChips prompt={prompt} />
        {dependencies.length > 0 && (
          <Typography variant="body2" color="text.secondary">
            {translate('prompts.library.dependencies')}
          </Typography>
        )}
        {dependencies.map(({ id, name }) => (
          <Chip key={id} size="small" variant="outlined" label={name ?? id} />
        ))}
        <Box sx={{ ml: 'auto' }}>
          <AddButton isAdding={addingId !== null} onAdd={() => add(prompt.id)} />
        </Box>
      </Box>
      {changelog && (
        <Typography variant="body2" color="text.secondary">
          {changelog}
        </Typography>
      )}
      <PromptSheet prompt={prompt} isReadOnly />
    </>
  );
}
