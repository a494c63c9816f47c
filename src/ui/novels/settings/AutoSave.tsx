import { Fade, Typography } from '@mui/material';
import { useCallback, useEffect, useState } from 'react';
import { useRecordContext } from 'react-admin';
import { type FieldValues, useFormContext } from 'react-hook-form';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../i18n/use-texts';
import { messageOf } from '../../kit/errors';
import { type AutosaveOptions, useAutosaver } from '../../kit/saving/autosave';

interface AutoSaveProps extends Pick<AutosaveOptions<FieldValues>, 'asRequest'> {
  /** The key of the form in the saving register. */
  statusKey: string;
  /** Stores the fields that were changed. */
  save: (changes: FieldValues) => Promise<unknown>;
}

/** The time for which "saved" is shown, in milliseconds. */
const confirmationDuration = 3000;

type Phase = 'idle' | 'saving' | 'saved';

/** Saves the form around it while the writer edits it, and shows the status. */
export function AutoSave(saving: AutoSaveProps) {
  const { phase, failure, hideStatus } = useFormSaving(saving);
  useEffect(() => {
    if (phase !== 'saved') return;
    const timer = setTimeout(hideStatus, confirmationDuration);
    return () => clearTimeout(timer);
  }, [phase, hideStatus]);
  const text = useTexts('raFormLayout.autosave');
  if (failure) {
    return (
      <Typography role="status" variant="body2" color="error" sx={{ mt: 1.5 }}>
        {text('error', { error: failure })}
      </Typography>
    );
  }
  return (
    <Fade in={phase !== 'idle'}>
      {/* The line has its place in the padding of the card. */}
      <Typography role="status" variant="body2" color="text.secondary" sx={{ mb: -2.5 }}>
        {text(phase === 'saving' ? 'saving' : 'last_saved_at')}
      </Typography>
    </Fade>
  );
}

const noChanges: FieldValues = {};

function useFormSaving({ statusKey, save, asRequest }: AutoSaveProps) {
  const [{ phase, failure }, setState] = useState<{ phase: Phase; failure?: string }>({ phase: 'idle' });
  const { watch, getValues, getFieldState, setValue, trigger, resetField, formState } = useFormContext();
  const record = useRecordContext() ?? noChanges;
  // The form tracks changed fields only if this property is read.
  void formState.dirtyFields;

  /** Marks values as stored. Fields that the writer has changed again since stay marked as changed. */
  const markAsStored = (values: FieldValues) => {
    for (const [name, stored] of Object.entries(values)) {
      const shownValue = getValues(name);
      resetField(name, { defaultValue: stored, keepTouched: true, keepError: true });
      if (!isSameValue(shownValue, stored)) setValue(name, shownValue, { shouldDirty: true });
    }
  };
  const store = async (changes: FieldValues) => {
    await trigger(Object.keys(changes));
    // An invalid field shows its own error. It is not saved and does not keep the page open.
    const names = Object.keys(changes).filter((name) => !getFieldState(name).error);
    if (!names.length) return;
    const valuesIn = (source: FieldValues) =>
      Object.fromEntries(names.map((name) => [name, source[name] ?? null]));
    setState({ phase: 'saving' });
    // Marked before the answer, so that a value that the writer changes back meanwhile is saved again.
    markAsStored(valuesIn(changes));
    try {
      await save(valuesIn(changes));
    } catch (error) {
      markAsStored(valuesIn(record));
      setState({ phase: 'idle', failure: messageOf(error) });
      throw error;
    }
    setState({ phase: 'saved' });
  };
  const saver = useAutosaver<FieldValues>({
    statusKey,
    stored: noChanges,
    isSame: (changes) => Object.keys(changes).length === 0,
    save: store,
    asRequest,
  });
  useEffect(() => {
    const changes = () =>
      Object.fromEntries(Object.entries(getValues()).filter(([name]) => getFieldState(name).isDirty));
    const { unsubscribe } = watch((_, { name }) => {
      const changed = changes();
      // Loading the stored values also sets every field, but there is nothing to save then.
      if (name && (saver.isUnsaved || Object.keys(changed).length)) saver.change(changed);
    });
    return unsubscribe;
  }, [watch, getValues, getFieldState, saver]);

  const hideStatus = useCallback(() => setState({ phase: 'idle' }), []);
  return { phase, failure, hideStatus };
}
