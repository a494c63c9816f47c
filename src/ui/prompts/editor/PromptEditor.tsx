import LibraryBooks from '@mui/icons-material/LibraryBooksOutlined';
import { Alert, CircularProgress, IconButton, Tooltip } from '@mui/material';
import { useTranslate } from 'react-admin';
import { messageOf } from '../../kit/errors';
import { PromptOptionsMenu, type PromptOptionsMenuProps } from './PromptOptionsMenu';
import { PromptSheet } from './PromptSheet';
import { useMissingComponents, usePrompt, useUntold } from './use-prompt';

interface PromptEditorProps extends Omit<PromptOptionsMenuProps, 'promptId'> {
  promptId: string;
  /** Leads to the library's prompt that this one is a copy of. */
  onOpenLibraryPrompt?: (libraryPromptId: string) => void;
}

/** One of the writer's prompts. It saves itself. */
export function PromptEditor({ promptId, onOpenLibraryPrompt, ...menu }: PromptEditorProps) {
  const translate = useTranslate();
  const { data: prompt, error, isLoading } = usePrompt(promptId);
  const missingComponents = useMissingComponents(promptId);
  const untold = useUntold(promptId);
  if (error) return <Alert severity="error">{messageOf(error)}</Alert>;
  if (isLoading) return <CircularProgress sx={{ display: 'block', mx: 'auto', my: 4 }} />;
  if (!prompt) return <Alert severity="info">{translate('prompts.editor.noPromptData')}</Alert>;
  const { libraryPromptId } = prompt;
  const viewInLibrary = translate('prompts.editor.viewInLibrary', { context: 'action_command' });
  return (
    <PromptSheet prompt={prompt} missingComponents={missingComponents} untold={untold}>
      {libraryPromptId && onOpenLibraryPrompt && (
        <Tooltip title={viewInLibrary}>
          <IconButton aria-label={viewInLibrary} onClick={() => onOpenLibraryPrompt(libraryPromptId)}>
            <LibraryBooks fontSize="small" />
          </IconButton>
        </Tooltip>
      )}
      <PromptOptionsMenu promptId={promptId} {...menu} />
    </PromptSheet>
  );
}
