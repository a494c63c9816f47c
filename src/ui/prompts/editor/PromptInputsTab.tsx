/*
 * Lists the inputs of a prompt as editors that can be sorted, and adds new ones. The inputs
 * themselves come from the prompt, and changes to them go out through the given functions. Local
 * state just remembers which inputs were added here, so that their editors can be told that they
 * are new.
 */
import Add from '@mui/icons-material/Add';
import { Button } from '@mui/material';
import { useState } from 'react';
import { flushSync } from 'react-dom';
import type { Prompt, PromptInput } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { focusField } from '../../kit/keys/focus-new-field';
import { SortableList } from '../../kit/sorting/SortableList';
import { inputHandle, PromptInputEditor } from '../inputs/PromptInputEditor';
import type { PartChanges } from './use-prompt';

interface PromptInputsTabProps {
  prompt: Pick<Prompt, 'inputs'>;
  changes: PartChanges<'inputs'>;
  isReadOnly: boolean;
}

/**
 * Shared by all prompts without inputs, so that the list stays the same object between renders.
 */
const none: PromptInput[] = [];
/**
 * Names are compared without outer spaces and case: " Tone" and "tone" are the same name.
 */
const nameOf = ({ name }: PromptInput) => name.trim().toLowerCase();

/** The inputs that a prompt asks the writer for. */
export function PromptInputsTab({ prompt, changes, isReadOnly }: PromptInputsTabProps) {
  const text = useTexts('prompts.inputsTab');
  const { inputs = none } = prompt;
  const [added, setAdded] = useState<string[]>([]);
  const addInput = () => {
    const name = text('newInput');
    const id = changes.create({ name, type: 'custom_content' });
    // The state is applied at once, so the editor's isNew flag is already set when the name field
    // is looked up by its id.
    flushSync(() => setAdded((others) => [...others, id]));
    focusField(`[id="${id}-name"]`);
  };
  // Marks both inputs of a pair with the same name. Blank names are left out, so two unnamed
  // inputs do not count as duplicates.
  const isDuplicate = (input: PromptInput) =>
    Boolean(nameOf(input)) && inputs.some((other) => other !== input && nameOf(other) === nameOf(input));
  const editors = inputs.map((input) => (
    <PromptInputEditor
      key={input.id}
      input={input}
      changes={changes}
      hasDuplicateName={isDuplicate(input)}
      isNew={added.includes(input.id)}
      isReadOnly={isReadOnly}
    />
  ));
  // Without the sortable list there is nothing to drag, and the button for adding is left out too.
  if (isReadOnly) return editors;
  return (
    <>
      <SortableList list={inputs} setList={changes.reorder} group="prompt-inputs" handle={inputHandle}>
        {editors}
      </SortableList>
      <Button variant="outlined" startIcon={<Add />} onClick={addInput} sx={{ mt: 1 }}>
        {text('addInput_action_command')}
      </Button>
    </>
  );
}
