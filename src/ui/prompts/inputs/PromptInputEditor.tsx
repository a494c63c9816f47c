/*
 * Shows one input of a prompt as a foldable section and saves its edits by itself. The stored
 * input goes into an autosaved draft; the heading and the fields both read the draft, so a typed
 * name shows in the heading at once. Each edit is merged into the whole draft and passes through
 * `withAllowedDefault` before it is kept, so a change of options or type cannot leave a default
 * that no longer fits. Read-only inputs get no drag handle and no menu, and their fields are
 * disabled.
 */
import MoreVert from '@mui/icons-material/MoreVert';
import { Chip, IconButton, Menu, MenuItem, Typography } from '@mui/material';
import { useNotify } from 'react-admin';
import { promptInputs } from '#shared/channels/prompts';
import type { PromptInput } from '#shared/records/prompts';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../i18n/use-texts';
import { focusAfterDeletion } from '../../kit/keys/focus-after-deletion';
import { useMenu } from '../../kit/lists/menu';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { DragHandle } from '../../kit/sorting/DragHandle';
import { type PartChanges, useRequiredName } from '../editor/use-prompt';
import { withAllowedDefault } from './default-value';
import { FoldingSection } from './FoldingSection';
import { PromptInputFields } from './PromptInputFields';

interface PromptInputEditorProps {
  input: PromptInput;
  changes: PartChanges<'inputs'>;
  /** Whether another input of the prompt has the same name. */
  hasDuplicateName: boolean;
  /** Whether the input was just added. It is unfolded then. */
  isNew: boolean;
  isReadOnly: boolean;
}

export const inputHandle = 'input-drag-handle';

/** The editor for one input of a prompt. */
export function PromptInputEditor(props: PromptInputEditorProps) {
  const { input, changes, hasDuplicateName, isNew, isReadOnly } = props;
  const text = useTexts('prompts.inputEditor');
  const draft = useInputDraft(input, changes);
  const focusHandlers = useRequiredName(draft);
  const { name, required, allowMultiple } = draft.value;
  // The draft is discarded first, so that no pending autosave is left to update an input that has
  // just been removed.
  const deleteInput = () => {
    draft.discard();
    changes.remove(input.id);
  };
  return (
    <FoldingSection
      isOpenAtFirst={isNew}
      before={!isReadOnly && <DragHandle className={inputHandle} label={text('move', { name })} />}
      title={
        <>
          <Typography component="span" sx={{ fontWeight: 500, overflowWrap: 'anywhere' }}>
            {name}
          </Typography>
          {required && <Chip size="small" label={text('required')} />}
          {allowMultiple && <Chip size="small" label={text('multipleChoice')} />}
        </>
      }
      after={!isReadOnly && <InputMenu name={name} onDelete={deleteInput} />}
    >
      <PromptInputFields
        input={draft.value}
        onChange={(some) => draft.change((all) => withAllowedDefault({ ...all, ...some }))}
        focusHandlers={focusHandlers}
        hasDuplicateName={hasDuplicateName}
        isReadOnly={isReadOnly}
      />
    </FoldingSection>
  );
}

/**
 * Ties the draft to the stored input. `isSameValue` compares the contents, so a stored record that
 * arrives as a new but equal object does not count as a change. The status key contains the id,
 * which keeps the save states of several open inputs apart.
 */
function useInputDraft(input: PromptInput, changes: PartChanges<'inputs'>) {
  const notify = useNotify();
  return useAutosave({
    statusKey: `prompt-input-${input.id}`,
    stored: input,
    isSame: isSameValue,
    // Both ways of sending have to carry the same fields: `save` goes through the changes of the
    // prompt, while `asRequest` describes the same update as a plain request. The undo group is an
    // argument of its own in the first and part of the data in the second.
    save: (changed, undoGroupId) => changes.update(input.id, fieldsOf(changed), undoGroupId),
    asRequest: (changed, __undoGroupId) =>
      requestOf(promptInputs.update, input.id, { ...fieldsOf(changed), __undoGroupId }),
    onFailure: (message) =>
      notify('prompts.notices.inputFailed', { type: 'warning', messageArgs: { message } }),
  });
}

/** The fields that can be edited here. */
const fieldsOf = ({ id: _, promptId: __, position: ___, key: ____, ...fields }: PromptInput) => fields;

/**
 * The name is part of the button's label, because several inputs in a list would otherwise have
 * menu buttons that sound alike.
 */
function InputMenu({ name, onDelete }: { name: string; onDelete: () => void }) {
  const text = useTexts('prompts.inputEditor');
  const menu = useMenu();
  return (
    <>
      <IconButton size="small" aria-label={text('options', { name })} {...menu.button}>
        <MoreVert fontSize="small" />
      </IconButton>
      <Menu {...menu.props}>
        <MenuItem
          onClick={menu.choose(() => {
            // Called before the deletion, since the section and this menu disappear with the
            // input.
            focusAfterDeletion();
            onDelete();
          })}
          sx={{ color: 'error.main' }}
        >
          {text('deleteInput_action_command')}
        </MenuItem>
      </Menu>
    </>
  );
}
