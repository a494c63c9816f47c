/*
 * Lays out the program's settings as a column of sections: the language of the interface, the list
 * of languages, the language files and the prompt warnings. Choosing an interface language goes
 * straight to react-admin's locale state, and since that draws the page anew, a module variable
 * carries the keyboard focus across.
 */
import { Card, MenuItem, Select } from '@mui/material';
import { useEffect } from 'react';
import { useLocaleState, useLocales } from 'react-admin';
import { useTexts } from '../../i18n/use-texts';
import { LabeledField } from '../../kit/fields/LabeledField';
import { SettingsSection } from '../../kit/look/SettingsSection';
import { useWholeList } from '../../kit/records/whole-list';
import { languageOrder } from '../../novels/language-choices';
import { LanguagesManager } from '../../novels/languages/LanguagesManager';
import { PageHeading } from '../../novels/PageHeading';
import { PromptWarningsSetting } from '../../prompts/choices/PromptWarningsSetting';
import { LanguageFilesSection } from '../../textcheck/language-data/LanguageFilesSection';

/** The settings of the whole program. */
export function AppSettingsPage() {
  const text = useTexts('system.settings');
  // The records themselves are not used here, just whether they are still being read, which
  // decides when the last two sections appear.
  const { isPending } = useWholeList('languages', languageOrder);
  return (
    <>
      <PageHeading
        title={text('title_title_settings')}
        description={text('description_action_instruction_settings')}
      />
      <SettingsSection
        title={text('appLanguage.title_title_settings')}
        description={text('appLanguage.description_action_instruction_settings')}
      >
        <Card variant="outlined" sx={{ p: 2 }}>
          <AppLanguage label={text('appLanguage.label_title_settings')} />
        </Card>
      </SettingsSection>
      <SettingsSection
        title={text('languages.title_settings_title')}
        description={text('languages.hint_settings_action_command')}
      >
        <LanguagesManager />
      </SettingsSection>
      {/* The next sections wait for the list. Otherwise it would push them down when it appears. */}
      {!isPending && (
        <>
          <LanguageFilesSection />
          <PromptWarningsSetting />
        </>
      )}
    </>
  );
}

/** True after the writer has changed the language. The page then renders anew, and the field gets its focus back. */
let hasJustChosen = false;

/**
 * The flag for the focus lives outside the component because state or a ref would be lost when the
 * page is built again.
 */
function AppLanguage({ label }: { label: string }) {
  const locales = useLocales();
  const [locale, setLocale] = useLocaleState();
  // Runs once after mounting, when `autoFocus` has already been applied. Without the reset, a
  // later visit to the settings would also pull the focus into this field.
  useEffect(() => {
    hasJustChosen = false;
  }, []);
  return (
    <LabeledField source="locale" staticLabel={label}>
      <Select
        size="small"
        value={locale}
        autoFocus={hasJustChosen}
        onChange={({ target }) => {
          // Set before the locale changes, so that the field mounted by that change already finds
          // it true.
          hasJustChosen = true;
          setLocale(target.value);
        }}
        SelectDisplayProps={{ id: 'locale', 'aria-label': label }}
      >
        {locales.map(({ locale: id, name }) => (
          <MenuItem key={id} value={id} lang={id}>
            {name}
          </MenuItem>
        ))}
      </Select>
    </LabeledField>
  );
}
