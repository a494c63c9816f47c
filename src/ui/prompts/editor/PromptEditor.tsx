/*
 * Loads a prompt by its id and shows it in an editable sheet, with the options menu beside its
 * name. Until there is a prompt to show, a message or a loading indicator takes the place of the
 * sheet. Two further hooks supply the warnings that the sheet passes on to its instructions.
 */
import LibraryBooks from '@mui/icons-material/LibraryBooksOutlined';
import { Alert, IconButton } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { LoadingIndicator } from '../../kit/lists/LoadingIndicator';
import { Tooltip } from '../../kit/look/Tooltip';
import { PromptOptionsMenu, type PromptOptionsMenuProps } from './PromptOptionsMenu';
import { PromptSheet } from './PromptSheet';
import { useMissingComponents, useOmittedContext, usePrompt } from './use-prompt';

interface PromptEditorProps extends Omit<PromptOptionsMenuProps, 'promptId'> {
  promptId: string;
  /** Opens the library prompt from which this prompt was copied. */
  onOpenLibraryPrompt?: (libraryPromptId: string) => void;
}

/** The editor for one of the writer's prompts. Changes are saved automatically. */
export function PromptEditor({ promptId, onOpenLibraryPrompt, ...menu }: PromptEditorProps) {
  const text = useTexts('prompts.editor');
  const { data: prompt, error, isLoading } = usePrompt(promptId);
  // These hooks stand above the early returns because React needs the same hooks in the same order
  // on each render.
  const missingComponents = useMissingComponents(promptId);
  const omittedContext = useOmittedContext(promptId);
  // An error comes first, so that a failed request shows its message and not the indicator.
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (isLoading) return <LoadingIndicator />;
  // Reached when loading has ended without an error and still gave no prompt.
  if (!prompt) return <Alert severity="info">{text('noPromptData')}</Alert>;
  // As a constant it keeps its narrowed type inside the click handler below, where a property of
  // the prompt would count as possibly missing again.
  const { libraryPromptId } = prompt;
  const viewInLibrary = text('viewInLibrary_action_command');
  return (
    <PromptSheet prompt={prompt} missingComponents={missingComponents} omittedContext={omittedContext}>
      {libraryPromptId && onOpenLibraryPrompt && (
        <Tooltip title={viewInLibrary}>
          <IconButton onClick={() => onOpenLibraryPrompt(libraryPromptId)}>
            <LibraryBooks fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
      <PromptOptionsMenu promptId={promptId} {...menu} />
    </PromptSheet>
  );
}
