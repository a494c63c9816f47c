/*
 * Shows a dialog that asks a question, states where language data lies and how large it is, and
 * hands the answer to its caller. The dialog keeps no state: it is open for as long as it is
 * rendered, so the caller must stop rendering it after `onClose`, and after `onConfirm` too if it
 * should vanish then.
 */
import { Alert, Button, Dialog, DialogActions, DialogContent, DialogTitle, Typography } from '@mui/material';
import { useTexts } from '../../i18n/use-texts';
import { formatBytes } from '../../kit/format-bytes';

export interface LanguageQuestionProps {
  title: string;
  body: string;
  /** The label of the button that confirms. */
  action: string;
  facts: Facts;
  notice?: string | null;
  /**
   * With a colour set, the cancel button takes the focus, so that a hasty Enter does not confirm.
   */
  color?: 'warning';
  /**
   * Blocks only the confirming button; cancelling still works. A notice then appears as a warning,
   * whatever `color` says.
   */
  disabled?: boolean;
  onConfirm: () => void;
  onClose: () => void;
}

/** Asks before language data is downloaded or removed. */
export function LanguageQuestion(props: LanguageQuestionProps) {
  const { title, body, action, facts, notice, color, disabled, onConfirm, onClose } = props;
  const translate = useTexts();
  return (
    <Dialog open onClose={onClose} fullWidth maxWidth="sm">
      <DialogTitle>{title}</DialogTitle>
      <DialogContent>
        <Typography sx={{ mb: 2 }}>{body}</Typography>
        <LanguageFacts facts={facts} />
        {notice && (
          <Alert severity={disabled ? 'warning' : (color ?? 'info')} variant="outlined" sx={{ mt: 2 }}>
            {notice}
          </Alert>
        )}
      </DialogContent>
      <DialogActions>
        <Button autoFocus={color !== undefined} onClick={onClose}>
          {translate('ra.action.cancel')}
        </Button>
        <Button variant="contained" color={color} disabled={disabled} onClick={onConfirm}>
          {action}
        </Button>
      </DialogActions>
    </Dialog>
  );
}

/**
 * Pairs each size in the facts with the stem of its text key. The order here is the order of the
 * lines on the screen.
 */
const sizes = {
  installedSizeBytes: 'installedSize',
  downloadSizeBytes: 'downloadSize',
  expectedInstalledSizeBytes: 'expectedSize',
  requiredFreeBytes: 'requiredFreeSpace',
  availableFreeBytes: 'availableFreeSpace',
} as const;

type Facts = { languageDirectoryPath: string } & { [size in keyof typeof sizes]?: number | null };

/**
 * Counts in powers of 1024: 1610612736 bytes give "1.5 GB". Sizes below about 50 MB give "0.0 GB",
 * so the texts receive the output of `formatBytes` as well.
 */
const formatGigabytes = (bytes: number) => `${(bytes / 1024 ** 3).toFixed(1)} GB`;

/** The folder and the size of language data. */
export function LanguageFacts({ facts }: { facts: Facts }) {
  const text = useTexts('system.settings.languageFiles');
  return (
    <Typography variant="body2" color="text.secondary" component="div" sx={{ overflowWrap: 'anywhere' }}>
      <div>{text('location_settings', { path: facts.languageDirectoryPath })}</div>
      {Object.entries(sizes).map(([name, key]) => {
        const bytes = facts[name as keyof typeof sizes];
        // Zero is a known size and keeps its line; a plain test for falsy values would drop it.
        if (bytes === null || bytes === undefined) return null;
        const values = { size: formatGigabytes(bytes), bytes: formatBytes(bytes) };
        return <div key={name}>{text(`${key}_settings`, values)}</div>;
      })}
    </Typography>
  );
}
