/*
 * Shows the messages of a prompt below warnings about what they lack. The system message is taken
 * out of the list and stands on its own at the top, while the others can be sorted and extended
 * unless the tab is read-only. Edits within a message are left to its row, which gets the same
 * change functions as the list.
 */
import Add from '@mui/icons-material/Add';
import { Alert, Box, Button, Typography } from '@mui/material';
import type { Prompt, PromptInput, PromptNeed } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { focusField } from '../../kit/keys/focus-new-field';
import { SortableList } from '../../kit/sorting/SortableList';
import { contentOf, messageHandle, PromptMessageRow } from './PromptMessageRow';
import type { PartChanges } from './use-prompt';

interface PromptInstructionsTabProps {
  prompt: Pick<Prompt, 'type' | 'messages' | 'inputs'>;
  /**
   * Names, which the warning shows in quotes: Intro and Style become "Intro", "Style".
   */
  missingComponents: readonly string[];
  /** Needed context that the messages do not tell the model. */
  omittedContext: readonly PromptNeed[];
  /**
   * Used here for adding and sorting, and in the rows for editing and deleting. Adding returns the
   * new id at once, from which the selector for the focus is made.
   */
  changes: PartChanges<'messages'>;
  isReadOnly: boolean;
}

/**
 * A constant, because the editor of each message rebuilds its schema when it gets another array of
 * inputs. A new empty array on each render would cause that each time.
 */
const noInputs: PromptInput[] = [];

/** The messages of a prompt: the system message first, then the others. */
export function PromptInstructionsTab({
  prompt,
  missingComponents,
  omittedContext,
  ...row
}: PromptInstructionsTabProps) {
  const text = useTexts('prompts.instructionsTab');
  const { messages = [], inputs = noInputs } = prompt;
  // Both are used here as well as in the rows, so they stay in the rest object that is spread into
  // each row.
  const { changes, isReadOnly } = row;
  // A component is inserted into the messages of other prompts, so it needs no system message.
  const isComponent = prompt.type === 'component';
  // May be missing. A component then shows nothing in its place, other prompts show an error.
  const system = messages.find(({ role }) => role === 'system');
  // The sortable list holds just these, so the order it passes on does not contain the system
  // message.
  const others = messages.filter(({ role }) => role !== 'system');
  // The id as key lets a row keep its editor and its unsaved text when the order changes.
  const rows = others.map((message) => (
    <PromptMessageRow key={message.id} message={message} inputs={inputs} {...row} />
  ));
  return (
    <>
      {missingComponents.length > 0 && (
        <Alert severity="warning" sx={{ mb: 2 }}>
          {text('missingComponents')} {missingComponents.map((name) => `"${name}"`).join(', ')}
        </Alert>
      )}
      {omittedContext.length > 0 && (
        <Alert severity="warning" sx={{ mb: 2 }}>
          {text('untold')}
          <Box component="ul" sx={{ m: 0, pl: 2 }}>
            {omittedContext.map((need) => (
              <li key={need}>{text(`needs.${need}`)}</li>
            ))}
          </Box>
        </Alert>
      )}
      {system && <PromptMessageRow key={system.id} message={system} inputs={inputs} {...row} />}
      {!system && !isComponent && <Typography color="error">{text('noSystemMessageError')}</Typography>}
      {isReadOnly ? (
        rows
      ) : (
        <>
          <SortableList
            list={others}
            setList={changes.reorder}
            group="prompt-messages"
            handle={messageHandle}
          >
            {rows}
          </SortableList>
          <Button
            variant="outlined"
            startIcon={<Add />}
            onClick={() => focusField(contentOf(changes.create({ role: 'user', content: '' })))}
            sx={{ mt: 1 }}
          >
            {text('addMessage_action_command')}
          </Button>
        </>
      )}
    </>
  );
}
