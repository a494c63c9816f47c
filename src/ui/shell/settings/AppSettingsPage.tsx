import { Box, Card, MenuItem, Select, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useLocaleState, useLocales, useTranslate } from 'react-admin';
import { LanguagesManager } from '../../novels/languages/LanguagesManager';
import { PageHeading } from '../../novels/PageHeading';
import { LabeledField } from '../LabeledField';

/** What holds for the whole program, whichever novel is open. */
export function AppSettingsPage() {
  const translate = useTranslate();
  const text = (key: string, context: string) => translate(`system.settings.${key}`, { context });
  return (
    <>
      <PageHeading
        title={text('title', 'title_settings')}
        description={text('description', 'action_instruction_settings')}
      />
      <Section
        title={text('appLanguage.title', 'title_settings')}
        description={text('appLanguage.description', 'action_instruction_settings')}
      >
        <Card variant="outlined" sx={{ p: 2 }}>
          <AppLanguage label={text('appLanguage.label', 'title_settings')} />
        </Card>
      </Section>
      <Section
        title={text('languages.title', 'settings_title')}
        description={text('languages.hint', 'settings_action_command')}
      >
        <LanguagesManager />
      </Section>
    </>
  );
}

const Section = (props: { title: string; description: string; children: ReactNode }) => (
  <Box component="section" sx={{ mb: 5 }}>
    <Typography variant="h6" component="h2">
      {props.title}
    </Typography>
    <Typography variant="body2" color="text.secondary" sx={{ mb: 2 }}>
      {props.description}
    </Typography>
    {props.children}
  </Box>
);

function AppLanguage({ label }: { label: string }) {
  const locales = useLocales();
  const [locale, setLocale] = useLocaleState();
  return (
    <LabeledField source="locale" staticLabel={label}>
      <Select
        size="small"
        value={locale}
        onChange={({ target }) => setLocale(target.value)}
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
