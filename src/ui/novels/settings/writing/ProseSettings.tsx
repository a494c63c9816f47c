/*
 * Shows the fields for tense, language and point of view in the form for the novel's prose. The
 * fields bind to the surrounding react-admin form by their source names, so their values are part
 * of that form rather than state kept here. The point of view appears last, once the data that can
 * change the layout above it has arrived.
 */
import { Box, CircularProgress, Typography } from '@mui/material';
import { useQuery } from '@tanstack/react-query';
import { required, useInput, useRecordContext } from 'react-admin';
import type { Novel } from '#shared/records/novels';
import { useTexts } from '../../../i18n/use-texts';
import { ChoiceButtons } from '../../../kit/fields/ChoiceButtons';
import { LabeledField } from '../../../kit/fields/LabeledField';
import { preferencesQuery } from '../../../kit/records/novel-preferences';
import { ScenePovPicker } from '../../../manuscript/ScenePov';
import { useCheckSettings } from '../../../textcheck/check-settings';
import { useLanguageAssetInfo } from '../../../textcheck/language-data/language-assets';
import { MissingData } from '../../../textcheck/language-data/MissingData';
import { useLocaleChoice } from '../../../textcheck/locale-choice';
import { LabeledSelectInput } from '../../LabeledInputs';
import { useLanguageChoices } from '../../language-choices';

/**
 * Shared by the tense and the language, and created once so that each render passes the same
 * function.
 */
const isRequired = required();

/** The settings that tell models how the novel is written. */
export function ProseSettings() {
  const text = useTexts('novels.settings.prose');
  const novel = useRecordContext<Novel>();
  // isFetched also becomes true after a failed request, so an error in loading the preferences
  // does not hide the last field for good.
  const { isFetched } = useQuery(preferencesQuery(novel?.id));
  // Only the pending state matters here. It delays the last field and does not affect the others.
  const { isPending } = useLanguageAssetInfo('uk');
  return (
    <Box
      role="group"
      aria-label={text('proseSettingsForm')}
      sx={{ display: 'flex', flexDirection: 'column', gap: 3 }}
    >
      <Typography variant="subtitle2" component="h2" color="text.secondary" sx={{ letterSpacing: '0.08em' }}>
        {text('prose')}
      </Typography>
      <TenseField />
      <LanguageField />
      {/* A message about missing language data may appear above this field, which waits so that it does not move. */}
      {isFetched && !isPending && <PovField />}
    </Box>
  );
}

/**
 * Uses useInput to connect ChoiceButtons to the form, with "past" as the value for a novel that
 * has no tense yet. The options also serve as text names, because labelOf is the text function
 * itself. A further tense would need a text of the same name.
 */
function TenseField() {
  const text = useTexts('novels.settings.prose');
  const { field } = useInput({ source: 'tense', defaultValue: 'past', validate: isRequired });
  return (
    <LabeledField
      source="tense"
      staticLabel={text('tenseLabel')}
      helperDescription={text('tenseDescription')}
      infoPopover={
        <>
          <PopoverHeading>{text('tenseLabel')}</PopoverHeading>
          <Typography variant="body2">{text('tenseIndicates')}</Typography>
          <Typography variant="body2" component="ul" sx={{ my: 1, pl: 2.5 }}>
            <li>{text('pastTenseExample')}</li>
            <li>{text('presentTenseExample')}</li>
          </Typography>
          <Typography variant="body2">{text('consistentTenseHelp')}</Typography>
        </>
      }
    >
      <ChoiceButtons
        id="tense"
        options={['past', 'present']}
        labelOf={text}
        value={field.value}
        onChange={field.onChange}
        aria-label={text('tense')}
      />
    </LabeledField>
  );
}

/**
 * Combines the language field with the notice about missing language data and the dialog that
 * belongs to it.
 */
function LanguageField() {
  const text = useTexts('novels.settings.prose');
  const novel = useRecordContext<Novel>();
  // Takes the language from the novel's record, not from the form, so a choice that is not yet
  // saved does not change this argument. The names of the choices are shown without translation.
  const { choices, isPending } = useLanguageChoices(novel?.language);
  // Supplies both the props of MissingData and the dialog, which has to be rendered separately.
  const checkLanguage = useLocaleChoice(useCheckSettings(novel?.id));
  return (
    <>
      <LabeledSelectInput
        source="language"
        staticLabel={text('languageLabel')}
        helperDescription={text('languageDescription')}
        choices={choices}
        translateChoice={false}
        isPending={isPending}
        validate={isRequired}
      />
      <MissingData {...checkLanguage} />
      {checkLanguage.dialog}
    </>
  );
}

/**
 * Edits the point of view as one object with a type. A choice without a type is written to the
 * form as null, so the form never receives an object with an empty type from here.
 */
function PovField() {
  const text = useTexts('novels.settings.prose');
  const novel = useRecordContext<Novel>();
  // An undefined value means that there is nothing to edit yet and shows the progress circle. Null
  // is a known value without a point of view, for which the picker gets an empty object.
  const { field } = useInput({ source: 'pov' });
  return (
    <LabeledField
      source="pov"
      staticLabel={text('povLabel')}
      helperDescription={text('povDescription')}
      infoPopover={
        <>
          <PopoverHeading>{text('povLabel')}</PopoverHeading>
          <Typography variant="body2" sx={{ mb: 1 }}>
            {text('povExplanation')}
          </Typography>
          <Typography variant="body2">{text('povOverride')}</Typography>
        </>
      }
    >
      {!novel || field.value === undefined ? (
        <CircularProgress size={20} />
      ) : (
        <Box id="pov">
          <ScenePovPicker
            value={field.value ?? {}}
            onChange={(pov) => field.onChange(pov.type ? pov : null)}
          />
        </Box>
      )}
    </LabeledField>
  );
}

/**
 * The components above can use this constant although it is defined last, because they read it
 * only when they render, after the whole module has loaded. The h3 fits below the h2 of the group.
 */
const PopoverHeading = ({ children }: { children: string }) => (
  <Typography variant="subtitle1" component="h3" sx={{ fontWeight: 600 }}>
    {children}
  </Typography>
);
