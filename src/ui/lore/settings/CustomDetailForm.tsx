/*
 * Edits one custom detail through two separate autosaves, one for its name and one for its other
 * settings. `useDetailSettings` holds the settings and passes `value` and `set` to the general and
 * AI tabs, while `NameField` and `DetailMenu` work from the stored detail. Changes and deletions
 * go through the pending changes of the `loreFields` list, which pair an edit of the list on the
 * page with a request over the bridge. Failures end up in the same kind of warning.
 */
import MoreVert from '@mui/icons-material/MoreVert';
import {
  Box,
  Checkbox,
  FormControlLabel,
  FormGroup,
  IconButton,
  Menu,
  MenuItem,
  Radio,
  RadioGroup,
  Stack,
  Switch,
  Tab,
  Tabs,
  TextField,
  ToggleButton,
  ToggleButtonGroup,
  Typography,
} from '@mui/material';
import { useState } from 'react';
import { useNotify } from 'react-admin';
import { loreFields } from '#shared/channels/lore';
import { toCamelCase } from '#shared/prompts/input-keys';
import { LoreAiContextMode, LoreEntryType, type LoreField } from '#shared/records/lore';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../i18n/use-texts';
import { bridge } from '../../kit/bridge';
import { messageOf } from '../../kit/errors';
import { LabeledField } from '../../kit/fields/LabeledField';
import { useRequiredText } from '../../kit/fields/required-text';
import { useMenu } from '../../kit/lists/menu';
import { DeletionDialog } from '../../kit/notices/DeletionDialog';
import { useOpenNovelId } from '../../kit/open-novel-id';
import { useChange, useDeletion, withFields, without } from '../../kit/records/pending-changes';
import { useSameValue } from '../../kit/records/use-same-value';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { detailTypes } from '../custom-detail-types';
import { DescribedOption } from '../DescribedOption';
import { DropdownOptionsManager } from './DropdownOptionsManager';

interface CustomDetailFormProps {
  detail: LoreField;
  /** True for a new detail, whose name gets the focus. */
  isNew?: boolean;
  /**
   * Called as soon as the writer confirms the deletion, before the request is answered. It
   * therefore also runs when the deletion then fails.
   */
  onDeleteSuccess: () => void;
}

/** The settings of one detail, which are saved at once. Another detail needs a new `key`. */
export function CustomDetailForm({ detail, isNew = false, onDeleteSuccess }: CustomDetailFormProps) {
  const text = useTexts('lore.customDetailForm');
  const [tab, setTab] = useState('general');
  // Held here rather than in the tabs, so that switching tabs, which unmounts their content, keeps
  // the current value.
  const form = useDetailSettings(detail);
  // Follows the current value of the form, not the stored detail: the options tab appears once
  // 'dropdown' is chosen, without waiting for the save.
  const tabs = ['general', 'ai', ...(form.value.type === 'dropdown' ? ['options'] : [])];
  // The chosen tab can disappear when the type changes. With `tab` at 'options' and the type no
  // longer 'dropdown', 'general' is shown, because `Tabs` needs a value that one of its tabs has.
  // `tab` itself stays, so the options come back with the type.
  const shownTab = tabs.includes(tab) ? tab : 'general';
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'flex-end', gap: 1, mb: 2 }}>
        <NameField detail={detail} isNew={isNew} />
        <DetailMenu detail={detail} onDeleted={onDeleteSuccess} />
      </Box>
      <Tabs value={shownTab} onChange={(_, next) => setTab(next)} sx={{ mb: 3 }}>
        {tabs.map((name) => (
          <Tab key={name} value={name} label={text(`tabs.${name}`)} />
        ))}
      </Tabs>
      {shownTab === 'general' && <GeneralSettings {...form} />}
      {shownTab === 'ai' && <AiSettings {...form} name={detail.name} />}
      {shownTab === 'options' && (
        <LabeledField
          source="lore-options"
          staticLabel={text('dropdownOptions')}
          helperDescription={text('dropdownOptionsDescription')}
        >
          <DropdownOptionsManager detail={detail} />
        </LabeledField>
      )}
    </>
  );
}

/**
 * The settings that are saved together. The name is not among them, since `NameField` saves it by
 * itself.
 */
type Settings = Pick<LoreField, 'type' | 'aiContext' | 'showInList' | 'collects'>;

/**
 * Joins the settings of a detail into one autosaved value. The object is built anew at each
 * render, so it has to be compared by its content and not by identity.
 */
function useDetailSettings({ id, type, aiContext, showInList, collects }: LoreField) {
  const notify = useNotify();
  const reportFailure = useFailure();
  const changeDetails = useChange<LoreField[]>('loreFields', useOpenNovelId());
  // Differs from the key in `NameField`, so that the two autosaves of one detail are not taken for
  // the same one.
  const saving = useAutosave<Settings>({
    statusKey: `lore-custom-detail-${id}`,
    stored: useSameValue({ type, aiContext, showInList, collects }),
    delay: 0,
    isSame: isSameValue,
    // Sends all four settings even if one has changed. The success notice comes after the awaited
    // change, so a rejected save skips it and leaves the message to `onFailure`.
    async save(settings, __undoGroupId) {
      await changeDetails(withFields<LoreField>(id, settings), () =>
        bridge.loreFields.update(id, { ...settings, __undoGroupId }),
      );
      notify('lore.customDetailForm.saveSuccess', { type: 'info', autoHideDuration: 2000 });
    },
    // Describes the same update as `save` does, as a request that can be sent without this form. A
    // change to what one of them sends belongs in the other too.
    asRequest: (settings, __undoGroupId) => requestOf(loreFields.update, id, { ...settings, __undoGroupId }),
    onFailure: reportFailure,
  });
  // Merges into the latest value instead of the rendered one, so that a second change before the
  // next render keeps the first. For example, `set({ showInList: true })` leaves `type`,
  // `aiContext` and `collects` as they are.
  const set = (changed: Partial<Settings>) => saving.change((all) => ({ ...all, ...changed }));
  return { value: saving.value, set };
}
type Form = ReturnType<typeof useDetailSettings>;

/**
 * Returns a function that takes the message of an error and puts the general text of this form
 * before it. Both autosaves and the deletion use it.
 */
function useFailure() {
  const translate = useTexts();
  const notify = useNotify();
  return (message: string) =>
    notify(`${translate('lore.customDetailForm.error')}: ${message}`, { type: 'warning' });
}

/**
 * Finds the field by the `name` attribute that `NameField` sets, so the two must change together.
 * The `id` of the field would not do, as it is the same for every detail.
 */
export const nameFieldOf = (detailId: string) => `input[name="lore-detail-${detailId}"]`;

/**
 * Saves the name apart from the settings, with the default delay of the autosave, since it is
 * typed letter by letter and not chosen with a click.
 */
function NameField({ detail: { id, name }, isNew }: Pick<CustomDetailFormProps, 'detail' | 'isNew'>) {
  const translate = useTexts();
  const changeDetails = useChange<LoreField[]>('loreFields', useOpenNovelId());
  const saving = useAutosave({
    statusKey: `lore-custom-detail-name-${id}`,
    stored: name,
    // Sends the name alone, so that saving it cannot overwrite settings that are being saved at
    // the same time.
    save: (typed, __undoGroupId) =>
      changeDetails(withFields<LoreField>(id, { name: typed }), () =>
        bridge.loreFields.update(id, { name: typed, __undoGroupId }),
      ),
    asRequest: (typed, __undoGroupId) => requestOf(loreFields.update, id, { name: typed, __undoGroupId }),
    onFailure: useFailure(),
  });
  // Supplies the remaining props of the text field, and gets `isNew` for the focus of a new
  // detail.
  const field = useRequiredText(saving, isNew);
  return (
    <LabeledField
      source="lore-detail-name"
      staticLabel={translate('lore.customDetailForm.name')}
      sx={{ flexGrow: 1 }}
    >
      <TextField
        id="lore-detail-name"
        name={`lore-detail-${id}`}
        size="small"
        margin="none"
        fullWidth
        {...field}
      />
    </LabeledField>
  );
}

/**
 * The menu with the deletion of the detail. Choosing it merely opens the question; `remove` runs
 * when the dialog confirms.
 */
function DetailMenu({ detail, onDeleted }: { detail: LoreField; onDeleted: () => void }) {
  const translate = useTexts();
  const text = useTexts('lore.customDetailForm');
  const notify = useNotify();
  const reportFailure = useFailure();
  const deleteDetail = useDeletion<LoreField[]>('loreFields', useOpenNovelId());
  const menu = useMenu();
  const [isAsking, setAsking] = useState(false);
  // Handles a failure itself, so the dialog that calls it gets no rejected promise.
  const remove = async () => {
    // Comes first, so that the owner of the form can react before the detail leaves the list.
    onDeleted();
    try {
      await deleteDetail(without(detail.id), () => bridge.loreFields.delete(detail.id));
      notify('lore.customDetailForm.deleteSuccess', { type: 'info' });
    } catch (error) {
      // The form may be gone by now, so the failure is shown as a notification and not in the
      // form.
      reportFailure(messageOf(error));
    }
  };
  return (
    <>
      <IconButton aria-label={text('options')} {...menu.button}>
        <MoreVert />
      </IconButton>
      <Menu {...menu.props}>
        <MenuItem onClick={menu.choose(() => setAsking(true))}>{text('delete')}</MenuItem>
      </Menu>
      {isAsking && (
        <DeletionDialog
          question={translate('lore.customDetailForm.deleteConfirmation', { name: detail.name })}
          action={text('delete')}
          onDelete={remove}
          onClose={() => setAsking(false)}
        />
      )}
    </>
  );
}

/** The last part of the keys of the types' names in this form. */
const collectedNames: Record<LoreEntryType, string> = {
  character: 'characters',
  location: 'locations',
  object: 'objects',
  lore: 'world',
  subplot: 'subsplots',
  other: 'others',
};

/**
 * Shows the type, the list switch and the entry types that have this detail. Clicking the type
 * that is already chosen yields null, which is ignored, so a detail keeps a type. The switch
 * appears for 'line' and 'dropdown', but its value survives a change to another type, because
 * `set` replaces nothing else. Ticking an entry type appends it: ['character', 'lore'] with
 * 'location' becomes ['character', 'lore', 'location']. Unticking filters it out and keeps the
 * order of the rest.
 */
function GeneralSettings({ value: { type, showInList, collects }, set }: Form) {
  const text = useTexts('lore.customDetailForm');
  return (
    <Stack spacing={3}>
      <LabeledField
        source="lore-detail-type"
        staticLabel={text('detailType')}
        helperDescription={text('detailTypeDescription')}
      >
        <ToggleButtonGroup
          exclusive
          size="small"
          value={type}
          aria-label={text('detailType')}
          onChange={(_, chosen: string | null) => chosen && set({ type: chosen })}
          sx={{ flexWrap: 'wrap' }}
        >
          {detailTypes.map(({ type: value, name, icon: Icon }) => (
            <ToggleButton key={value} value={value} sx={{ px: 1.5 }}>
              <Icon fontSize="small" sx={{ mr: 0.75 }} />
              {text(`types.${name}`)}
            </ToggleButton>
          ))}
        </ToggleButtonGroup>
      </LabeledField>
      {(type === 'line' || type === 'dropdown') && (
        <DescribedOption
          control={<Switch checked={showInList} onChange={(_, checked) => set({ showInList: checked })} />}
          label={text('showInListViews')}
          description={text('showInListViewsDescription')}
        />
      )}
      <LabeledField
        source="lore-detail-collects"
        staticLabel={text('associatedTypes.title')}
        helperDescription={text('associatedTypes.description')}
      >
        <FormGroup
          role="group"
          aria-label={text('associatedTypes.ariaLabel')}
          sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(max(130px, 30%), 1fr))' }}
        >
          {LoreEntryType.options.map((entryType) => (
            <FormControlLabel
              key={entryType}
              label={text(`associatedTypes.${collectedNames[entryType]}`)}
              control={
                <Checkbox
                  size="small"
                  checked={collects.includes(entryType)}
                  onChange={(_, checked) =>
                    set({
                      collects: checked
                        ? [...collects, entryType]
                        : collects.filter((other) => other !== entryType),
                    })
                  }
                />
              }
            />
          ))}
        </FormGroup>
      </LabeledField>
    </Stack>
  );
}

/**
 * Chooses how the detail is used as AI context. The radio group reports a plain string, which
 * `parse` checks against the known modes before it is set. The key below the options is derived
 * from the name in the `detail` prop, not from what is being typed in `NameField`, so it changes
 * when that record does.
 */
function AiSettings({ value: { aiContext }, set, name }: Form & { name: string }) {
  const text = useTexts('lore.customDetailForm.aiContext');
  return (
    <>
      <RadioGroup
        aria-label={text('title')}
        value={aiContext}
        onChange={(_, chosen) => set({ aiContext: LoreAiContextMode.parse(chosen) })}
      >
        {LoreAiContextMode.options.map((mode) => (
          <DescribedOption
            key={mode}
            value={mode}
            control={<Radio />}
            label={text(mode)}
            description={text(`${mode}Description`)}
          />
        ))}
      </RadioGroup>
      <Typography variant="body2" sx={{ mt: 2 }}>
        {text('shownAs')} <code>{toCamelCase(name)}</code>.
      </Typography>
    </>
  );
}
