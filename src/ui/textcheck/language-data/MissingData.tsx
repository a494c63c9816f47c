/*
 * Shows a hint with a button while the chosen language lacks its data. The button chooses the
 * present `value` once more, which for Ukrainian leads to the question about its data rather than
 * straight to a changed setting.
 */
import { Alert, Button } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import type { useLocaleChoice } from '../locale-choice';

/** The hint that a language is not checked until its data is installed. */
export function MissingData({ isDataMissing, isBusy, value, choose }: ReturnType<typeof useLocaleChoice>) {
  const text = useTexts('novels.settings.spellcheck');
  if (!isDataMissing) return null;
  return (
    <Alert severity="info">
      {text('languageAssetMissing')}
      <Button
        color="inherit"
        size="small"
        disabled={isBusy}
        onClick={() => choose(value)}
        sx={{ display: 'block', ml: -0.5 }}
      >
        {text('languageAssetConfirmAction')}
      </Button>
    </Alert>
  );
}
