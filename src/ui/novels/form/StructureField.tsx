/*
 * Lets the writer choose the structure mode of a novel inside a form. A pick goes straight into
 * the form field while the novel has no id. Once it has one, a different pick waits in
 * `pendingMode`, which opens the confirmation dialog. Applying there writes the mode to the field
 * and asks for it to be saved at once, while cancelling drops the pick and leaves the field
 * untouched.
 */
import { Alert, DialogContentText } from '@mui/material';
import { useState } from 'react';
import { required, useInput, useRecordContext } from 'react-admin';
import type { Novel, StructureMode } from '#shared/records/novels';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { ActionDialog } from '../../kit/notices/ActionDialog';
import { useSavingRegister } from '../../kit/saving/SavingStatusProvider';
import { StructureModePicker, structureModeNames } from './StructureModePicker';

const isRequired = required();
const defaultMode: StructureMode = 'acts_chapters_scenes';

/** The field for the structure mode. In an existing novel, the writer has to confirm a change. */
export function StructureField() {
  const translate = useTexts();
  const novel = useRecordContext<Novel>();
  const { field } = useInput({ source: 'structureMode', defaultValue: defaultMode, validate: isRequired });
  const { saveNow } = useSavingRegister();
  const [pendingMode, setPendingMode] = useState<StructureMode | null>(null);
  // An empty form value falls back to the mode in the record, then to the default, so the picker
  // has a mode to mark from the first render.
  const mode: StructureMode = field.value || novel?.structureMode || defaultMode;

  const select = (newMode: StructureMode) => {
    // Picking the current mode again opens no dialog, since there is nothing to confirm.
    if (novel?.id && newMode !== mode) setPendingMode(newMode);
    else field.onChange(newMode);
  };
  return (
    <LabeledField
      source="structureMode"
      staticLabel={translate('novels.list.novelForm.structure.label')}
      helperDescription={translate('novels.list.novelForm.structure.helper_action_instruction')}
    >
      <StructureModePicker selectedMode={mode} onSelect={select} />
      {novel?.id && (
        <Alert severity="warning" sx={{ mt: 2 }}>
          {translate('novels.settings.structure.warning')}
        </Alert>
      )}
      {pendingMode && (
        <ConfirmDialog
          current={mode}
          mode={pendingMode}
          onCancel={() => setPendingMode(null)}
          onApply={() => {
            field.onChange(pendingMode);
            // The writer may undo the change at once. Before it is stored, that would undo the one before it.
            saveNow();
            setPendingMode(null);
          }}
        />
      )}
    </LabeledField>
  );
}

function ConfirmDialog(props: {
  current: StructureMode;
  mode: StructureMode;
  onCancel: () => void;
  onApply: () => void;
}) {
  const { current, mode, onCancel, onApply } = props;
  const text = useTexts('novels.settings.structure.confirm');
  const name = structureModeNames[mode];
  // True when a level is given up: from acts to chapters or scenes, or from chapters to scenes.
  // Going from `scenes_only` to `chapters_scenes` gives false, because a flat list has no level to
  // lose.
  const flattens = mode !== 'acts_chapters_scenes' && current !== 'scenes_only';
  // This change adds chapters instead of removing acts, so the generic text replaces the one for
  // the target mode.
  const bringsChapters = mode === 'chapters_scenes' && current === 'scenes_only';
  return (
    <ActionDialog
      title={text(`${name}.title_novel_action_command`)}
      action={text('apply_action_command')}
      color="warning"
      onAction={onApply}
      onClose={onCancel}
    >
      <DialogContentText sx={{ mb: 2 }}>
        {text(bringsChapters ? 'generic.body' : `${name}.body_novel`)}
      </DialogContentText>
      {flattens && <Alert severity="warning">{text('irreversible')}</Alert>}
    </ActionDialog>
  );
}
