/*
 * Shows a prompt as a name field and tabs, for editing or just for reading. Name, description,
 * type and content warning form one value that is autosaved as a whole, whereas models, messages
 * and inputs are changed through functions of their own. The autosave lives here and not in a tab,
 * so the name field and the general tab share it and its edits outlast a change of tab. Which tabs
 * exist depends on the stored type and on whether the sheet is read-only.
 */
import { Box, InputBase, Tab, Tabs } from '@mui/material';
import { type ReactNode, useId, useMemo, useState } from 'react';
import { useNotify } from 'react-admin';
import { prompts } from '#shared/channels/prompts';
import type { Prompt, PromptModel, PromptNeed, PromptType } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { PromptModelList } from '../../models/prompt-models/PromptModelList';
import { PromptGeneralTab } from './PromptGeneralTab';
import { PromptInputsTab } from './PromptInputsTab';
import { PromptInstructionsTab } from './PromptInstructionsTab';
import { usePromptChanges, useRequiredName } from './use-prompt';

/**
 * The fields that are saved together. Type and content warning are required here, so a caller has
 * to supply both.
 */
export type PromptFields = Pick<Prompt, 'name' | 'description'> & { type: PromptType; nsfw: boolean };

interface PromptSheetProps {
  /**
   * The sheet needs just these parts.
   */
  prompt: PromptFields & Pick<Prompt, 'id' | 'messages' | 'inputs' | 'models'>;
  missingComponents?: readonly string[];
  omittedContext?: readonly PromptNeed[];
  isReadOnly?: boolean;
  /** Buttons beside the name. */
  children?: ReactNode;
}

type TabName = 'general' | 'models' | 'instructions' | 'inputs';

/**
 * A component gets instructions and inputs. A chat prompt gets general, models, instructions and
 * inputs, or the same without models when it is read-only.
 */
function tabsOf(type: PromptType, isReadOnly: boolean): TabName[] {
  if (type === 'component') return ['instructions', 'inputs'];
  return ['general', ...(isReadOnly ? [] : (['models'] as const)), 'instructions', 'inputs'];
}

const noModels: PromptModel[] = [];

/** The tabs of a prompt. The writer's own prompts can be edited, those of the library are read-only. */
export function PromptSheet({
  prompt,
  missingComponents = [],
  omittedContext = [],
  isReadOnly = false,
  children,
}: PromptSheetProps) {
  const text = useTexts('prompts.editor');
  // Keeps the ids that link tabs and panel unique when two sheets are on the page.
  const id = useId();
  const changes = usePromptChanges(prompt.id);
  const fields = usePromptFields(prompt, changes.update);
  const tabs = tabsOf(prompt.type, isReadOnly);
  // The last choice, which need not be among the tabs of the current prompt.
  const [chosen, setTab] = useState<TabName>('general');
  // The choice starts as general, which a component does not have, so a component opens with its
  // instructions. That tab exists for all types and is thus a valid fallback.
  const tab = tabs.includes(chosen) ? chosen : 'instructions';
  // The same handlers serve the name here and the description in the general tab.
  const focusHandlers = useRequiredName(fields);
  // Merges a part into the newest fields. Passing the part alone would lose the others, since the
  // value is saved as a whole.
  const change = (changed: Partial<PromptFields>) => fields.change((all) => ({ ...all, ...changed }));
  // Functions, so that elements are created just for the tab that is shown.
  const sheets: Record<TabName, () => ReactNode> = {
    general: () => (
      <PromptGeneralTab
        fields={fields.value}
        onChange={change}
        focusHandlers={focusHandlers}
        isReadOnly={isReadOnly}
      />
    ),
    models: () => <PromptModelList models={prompt.models ?? noModels} changes={changes.models} />,
    instructions: () => (
      <PromptInstructionsTab
        prompt={prompt}
        missingComponents={missingComponents}
        omittedContext={omittedContext}
        changes={changes.messages}
        isReadOnly={isReadOnly}
      />
    ),
    inputs: () => <PromptInputsTab prompt={prompt} changes={changes.inputs} isReadOnly={isReadOnly} />,
  };
  return (
    <Box sx={{ minWidth: 0 }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <InputBase
          fullWidth
          readOnly={isReadOnly}
          value={fields.value.name}
          onChange={(event) => change({ name: event.target.value })}
          {...focusHandlers}
          placeholder={text('untitledPrompt')}
          inputProps={{ 'aria-label': text('promptNameAriaLabel_title') }}
          sx={{ typography: 'h5', fontWeight: 500 }}
        />
        {children}
      </Box>
      <Tabs value={tab} onChange={(_, next: TabName) => setTab(next)} variant="scrollable" sx={{ mb: 2 }}>
        {tabs.map((name) => (
          <Tab
            key={name}
            value={name}
            id={`${id}-tab-${name}`}
            aria-controls={`${id}-${name}`}
            label={text(`${name}Tab_title`)}
          />
        ))}
      </Tabs>
      <Box role="tabpanel" id={`${id}-${tab}`} aria-labelledby={`${id}-tab-${tab}`}>
        {sheets[tab]()}
      </Box>
    </Box>
  );
}

function usePromptFields(
  { id, name, description, type, nsfw }: PromptSheetProps['prompt'],
  save: (fields: PromptFields, undoGroupId: string) => Promise<void>,
) {
  const notify = useNotify();
  // The prompt becomes a new object when, say, a message changes. The memo gives the autosave a
  // new stored value only if one of these four fields differs.
  const stored = useMemo(() => ({ name, description, type, nsfw }), [name, description, type, nsfw]);
  return useAutosave<PromptFields>({
    statusKey: `prompt-${id}`,
    stored,
    isSame: isSameFields,
    save,
    // Has to describe the same change as save: all fields and the undo group.
    asRequest: (fields, __undoGroupId) => requestOf(prompts.update, id, { ...fields, __undoGroupId }),
    onFailure: (message) =>
      notify('prompts.notices.saveFailed', { type: 'warning', messageArgs: { message } }),
  });
}

/**
 * Compares field by field, since equal fields may sit in different objects. A field added to
 * PromptFields must be listed here too, or a change of that field alone would count as no change.
 */
const isSameFields = (one: PromptFields, other: PromptFields) =>
  (['name', 'description', 'type', 'nsfw'] as const).every((field) => one[field] === other[field]);
