/*
 * Shows a card for part of a novel's preferences and supplies the hook that its fields can use to
 * edit them. The card and the hook both read through `useNovelPreferences` with the novel's id:
 * the card to decide between progress, failure and fields, the hook to get the stored value. From
 * there an edit goes to `useAutosave`, which is given one way to save it directly and another to
 * express it as a request.
 */
import { Alert, Box, Button, Card, CircularProgress, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useNotify } from 'react-admin';
import { novelPreferences } from '#shared/channels/novels';
import { defaultAutoSummarySettings, defaultDialogueLineSettings } from '#shared/records/preferences';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../../i18n/use-texts';
import { messageOf } from '../../../kit/errors';
import { useNovelPreferences } from '../../../kit/records/novel-preferences';
import { useAutosave } from '../../../kit/saving/autosave';
import { requestOf } from '../../../kit/saving/unsent-requests';

interface SettingsCardProps {
  novelId: string;
  /** The texts of the settings, such as their title. */
  text: (name: string) => string;
  /**
   * Replaces the text named `description`, which is looked up if this is left out.
   */
  description?: string;
  children: ReactNode;
}

/** A card for some of a novel's preferences. Its fields appear only after the preferences have been read. */
export function SettingsCard(props: SettingsCardProps) {
  // An empty string is kept as the description, since the default applies only to `undefined`.
  const { novelId, text, description = text('description'), children } = props;
  const translate = useTexts();
  // The fields mount only once there is neither loading nor an error, so they don't start from the
  // defaults while the stored values are still on their way.
  const { isLoading, error, refetch } = useNovelPreferences(novelId);
  return (
    <Card
      component="section"
      variant="outlined"
      aria-label={text('title')}
      sx={{ display: 'flex', flexDirection: 'column', gap: 2.5, p: { xs: 2, sm: 4 } }}
    >
      <Box>
        <Typography
          variant="subtitle2"
          component="h2"
          color="text.secondary"
          sx={{ letterSpacing: '0.08em' }}
        >
          {text('title')}
        </Typography>
        <Typography variant="body2" color="text.secondary" sx={{ mt: 0.5 }}>
          {description}
        </Typography>
      </Box>
      {isLoading && (
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <CircularProgress size={16} />
          <Typography variant="body2">{text('loading')}</Typography>
        </Box>
      )}
      {error && (
        <Alert
          severity="warning"
          action={
            <Button color="inherit" onClick={() => refetch()}>
              {translate('ai.generationControls.retry')}
            </Button>
          }
        >
          {messageOf(error)}
        </Alert>
      )}
      {!isLoading && !error && children}
    </Card>
  );
}

/**
 * Stands in for preferences that are null or absent. Its keys are also the names that
 * `useSavedSettings` accepts, and its values give the type of each.
 */
const defaults = {
  autoSummarySettings: defaultAutoSummarySettings,
  dialogueLineSettings: defaultDialogueLineSettings,
};

/** One object of the novel's preferences, saved as the writer changes it. */
export function useSavedSettings<Name extends keyof typeof defaults>(
  novelId: string,
  name: Name,
  { delay }: { delay?: number } = {},
) {
  const { preferences, save } = useNovelPreferences(novelId);
  const notify = useNotify();
  // The status key contains both the name and the novel, so two settings of one novel, or the same
  // setting of two novels, have different keys.
  return useAutosave<(typeof defaults)[Name]>({
    statusKey: `novel-${name}-${novelId}`,
    stored: (preferences?.[name] ?? defaults[name]) as (typeof defaults)[Name],
    delay,
    isSame: isSameValue,
    // Only the changed object is sent, under its own name, as in `{ autoSummarySettings: settings
    // }`.
    save: (settings) => save({ [name]: settings }),
    asRequest: (settings) => requestOf(novelPreferences.save, { novelId, [name]: settings }),
    onFailure: (message) => notify(message, { type: 'warning' }),
  });
}
