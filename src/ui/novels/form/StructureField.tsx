import {
  Alert,
  Button,
  Dialog,
  DialogActions,
  DialogContent,
  DialogContentText,
  DialogTitle,
} from '@mui/material';
import { useState } from 'react';
import { required, useInput, useRecordContext, useTranslate } from 'react-admin';
import type { Novel, StructureMode } from '#shared/records/novels';
import { LabeledField } from '../../kit/fields/LabeledField';
import { StructureModePicker, structureModeNames } from './StructureModePicker';

const isRequired = required();
const defaultMode: StructureMode = 'acts_chapters_scenes';

/** The field for the structure mode. In an existing novel, the writer has to confirm a change. */
export function StructureField() {
  const translate = useTranslate();
  const novel = useRecordContext<Novel>();
  const { field } = useInput({ source: 'structureMode', defaultValue: defaultMode, validate: isRequired });
  const [pendingMode, setPendingMode] = useState<StructureMode | null>(null);
  const mode: StructureMode = field.value || novel?.structureMode || defaultMode;

  const select = (chosen: StructureMode) => {
    if (novel?.id && chosen !== mode) setPendingMode(chosen);
    else field.onChange(chosen);
  };
  return (
    <LabeledField
      source="structureMode"
      staticLabel={translate('novels.list.novelForm.structure.label')}
      helperDescription={translate('novels.list.novelForm.structure.helper', {
        context: 'action_instruction',
      })}
    >
      <StructureModePicker selectedMode={mode} onSelect={select} />
      {novel?.id && (
        <Alert severity="warning" sx={{ mt: 2 }}>
          {translate('novels.settings.structure.warning')}
        </Alert>
      )}
      <ConfirmDialog
        current={mode}
        mode={pendingMode}
        onCancel={() => setPendingMode(null)}
        onApply={(confirmed) => {
          field.onChange(confirmed);
          setPendingMode(null);
        }}
      />
    </LabeledField>
  );
}

function ConfirmDialog(props: {
  current: StructureMode;
  mode: StructureMode | null;
  onCancel: () => void;
  onApply: (mode: StructureMode) => void;
}) {
  const { current, mode, onCancel, onApply } = props;
  const translate = useTranslate();
  const question = `novels.settings.structure.confirm.${mode ? structureModeNames[mode] : 'generic'}`;
  const [titleContext, bodyContext] = mode ? ['novel_action_command', 'novel'] : [];
  const flattens = mode !== 'acts_chapters_scenes' && current !== 'scenes_only';
  const bringsChapters = mode === 'chapters_scenes' && !flattens;
  return (
    <Dialog
      open={mode !== null}
      onClose={onCancel}
      maxWidth="sm"
      fullWidth
      aria-labelledby="structure-question"
    >
      <DialogTitle id="structure-question">
        {translate(`${question}.title`, { context: titleContext })}
      </DialogTitle>
      <DialogContent>
        <DialogContentText sx={{ mb: 2 }}>
          {bringsChapters
            ? translate('novels.settings.structure.confirm.generic.body')
            : translate(`${question}.body`, { context: bodyContext })}
        </DialogContentText>
        {flattens && (
          <Alert severity="warning">{translate('novels.settings.structure.confirm.irreversible')}</Alert>
        )}
      </DialogContent>
      <DialogActions>
        <Button onClick={onCancel}>{translate('ra.action.cancel', { context: 'action_command' })}</Button>
        <Button variant="contained" color="warning" disabled={!mode} onClick={() => mode && onApply(mode)}>
          {translate('novels.settings.structure.confirm.apply', { context: 'action_command' })}
        </Button>
      </DialogActions>
    </Dialog>
  );
}
