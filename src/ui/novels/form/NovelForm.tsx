/*
 * Shows the fields of a novel inside a form that belongs to the caller, for new and existing
 * novels alike. Whether a record surrounds the form decides how the title behaves. The language
 * field fills itself with the first choice when it is empty, and opens a dialog for managing the
 * languages. Values pass only through the form's context, so these components must be rendered
 * within a form.
 */
import Translate from '@mui/icons-material/Translate';
import { Box, Button, Divider, Typography } from '@mui/material';
import { useEffect, useState } from 'react';
import { required, useRecordContext, type Validator } from 'react-admin';
import { useFormContext, useWatch } from 'react-hook-form';
import { useTexts } from '../../i18n/use-texts';
import { LabeledSelectInput, LabeledTextInput } from '../LabeledInputs';
import { useLanguageChoices } from '../language-choices';
import { LanguagesDialog } from '../languages/LanguagesDialog';
import { StructureField } from './StructureField';

const isRequired = required();
/** Requires a title that is more than blanks. */
const isTitleRequired: Validator = (title, values) => isRequired(title?.trim(), values);

/** The fields for the details of a novel. The form around them saves the values. */
export function NovelForm() {
  const text = useTexts('novels.list.novelForm');
  // Without a record around the form, there is nothing to edit yet, so the novel is new.
  const isNewNovel = !useRecordContext();
  const { resetField } = useFormContext();
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', gap: 3 }}>
      <Typography variant="subtitle2" component="h2" color="text.secondary" sx={sectionHeading}>
        {text('bookDetails_novel')}
      </Typography>
      <LabeledTextInput
        source="title"
        staticLabel={text('titleLabel')}
        placeholder={text('newNovel_action')}
        validate={isTitleRequired}
        autoFocus={isNewNovel}
        onBlur={({ target }) => {
          // An existing novel gets its former title back when the field is left blank. In a new
          // novel the blank stays, and validation reports it.
          if (!isNewNovel && !target.value.trim()) resetField('title');
        }}
        helperText={false}
        fullWidth
      />
      <LabeledTextInput
        source="author"
        staticLabel={text('authorLabel_novel')}
        infoPopover={<AboutPenNames />}
        helperText={false}
        fullWidth
      />
      <Divider />
      <LanguageField />
      <Divider />
      <StructureField />
    </Box>
  );
}

const sectionHeading = { textTransform: 'uppercase', letterSpacing: '0.08em', fontWeight: 600 };

function AboutPenNames() {
  const text = useTexts('novels.list.novelForm');
  return (
    <>
      <Typography variant="subtitle1" component="h3" sx={{ fontWeight: 600 }}>
        {text('penName_novel')}
      </Typography>
      <Typography variant="body2">{text('penNameHelper_novel')}</Typography>
    </>
  );
}

/**
 * While the choices load, the field is not validated, so a form can be submitted without a
 * language. Once they are loaded and there are none, a language is required, and a button offers
 * to add one.
 */
function LanguageField() {
  const text = useTexts('novels.list.novelForm');
  const [isManaging, setIsManaging] = useState(false);
  const { setValue } = useFormContext();
  const language: string | undefined = useWatch({ name: 'language' });
  const { choices, isPending } = useLanguageChoices(language);
  const firstChoice = choices[0]?.id;
  useEffect(() => {
    // A language that is already set is never replaced. Setting the value runs this effect again,
    // which then ends here.
    if (language || !firstChoice) return;
    // The form resets all fields once after it has appeared, so the value is set after that.
    const timer = setTimeout(() =>
      setValue('language', firstChoice, { shouldDirty: true, shouldValidate: true }),
    );
    // If a language is set or the field disappears before the timer fires, the timer is cancelled,
    // so the first choice cannot overwrite the other value.
    return () => clearTimeout(timer);
  }, [language, firstChoice, setValue]);

  // The same text serves as the tooltip of the icon and as the label of the button that appears
  // when there are no languages.
  const manage = text('manageLanguages_action_command');
  return (
    <Box>
      <LabeledSelectInput
        source="language"
        staticLabel={text('languageLabel')}
        helperDescription={text('languageHelper_title')}
        choices={choices}
        translateChoice={false}
        isPending={isPending}
        isRequired
        // With any choice, the first one is set by itself.
        validate={isPending || firstChoice ? undefined : isRequired}
        endIcon={<Translate fontSize="small" />}
        endIconTooltip={manage}
        onEndIconClick={() => setIsManaging(true)}
      />
      {!isPending && choices.length === 0 && (
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, mt: 1 }}>
          <Typography variant="body2" color="text.secondary">
            {text('noLanguages')}
          </Typography>
          <Button size="small" onClick={() => setIsManaging(true)}>
            {manage}
          </Button>
        </Box>
      )}
      <LanguagesDialog open={isManaging} onClose={() => setIsManaging(false)} />
    </Box>
  );
}
