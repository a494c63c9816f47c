/*
 * Offers a button that opens a popover with the automatic correction switches for one kind of
 * mark. The kind selects the texts, the contexts that get a switch, the place of the values in the
 * settings and the policy that must be set before the switches can be used. The component holds
 * only the anchor of the popover; the switch values come from the settings, and each click goes
 * back through the change function.
 */
import AutoFixHigh from '@mui/icons-material/AutoFixHigh';
import AutoFixNormalOutlined from '@mui/icons-material/AutoFixNormalOutlined';
import { Alert, IconButton, Popover, Typography } from '@mui/material';
import { useState } from 'react';
import type { AutocorrectContext, SpellcheckSettings } from '#shared/records/textcheck';
import { useTexts } from '../../../i18n/use-texts';
import type { useCheckSettings } from '../../../textcheck/check-settings';
import { SettingSwitch } from './SettingSwitch';

/**
 * These names also serve as keys in the tables below, and quotes and apostrophes as keys in the
 * stored settings.
 */
export type Marks = 'quotes' | 'apostrophes' | 'dashes';
type Switches = Partial<Record<AutocorrectContext, boolean>>;

/**
 * The order here is the order of the switches. The names also form text keys, so "typedInput"
 * becomes "autocorrectTypedInput".
 */
const everywhere: AutocorrectContext[] = ['aiGeneratedProse', 'typedInput', 'pastedText'];
/**
 * Dashes get no switch for typed input, which leaves "aiGeneratedProse" and "pastedText".
 */
const kinds = {
  quotes: { texts: 'autocorrectQuotes', contexts: everywhere },
  apostrophes: { texts: 'autocorrectApostrophes', contexts: everywhere },
  dashes: { texts: 'autocorrectDashes', contexts: everywhere.filter((context) => context !== 'typedInput') },
};

/**
 * The switches for dashes have a settings field of their own, while the other kinds share one that
 * is divided by kind.
 */
const switchesOf = ({ autocorrect, dashAutocorrect }: SpellcheckSettings, marks: Marks): Switches =>
  marks === 'dashes' ? dashAutocorrect : autocorrect[marks];

/** Whether a kind of mark can be corrected. That needs a policy that prescribes one form of the mark. */
const isAvailable = ({ apostrophePolicy, dashPunctuationPolicy }: SpellcheckSettings, marks: Marks) =>
  ({
    quotes: true,
    apostrophes: apostrophePolicy === 'typographic' || apostrophePolicy === 'typewriter',
    dashes: dashPunctuationPolicy === 'editorial',
  })[marks];

/** The switches for automatic correction of a kind of mark while typing and pasting. */
export function Autocorrect({
  settings,
  change,
  marks,
}: ReturnType<typeof useCheckSettings> & { marks: Marks }) {
  const text = useTexts('novels.settings.spellcheck');
  // The clicked button is both the anchor and the open state: null means closed.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const { texts, contexts } = kinds[marks];
  const switches = switchesOf(settings, marks);
  // Without a fitting policy, the switches are disabled and a hint appears, but they still show
  // their stored values.
  const canCorrect = isAvailable(settings, marks);
  // Passes on only the switch that changed. Turning on pasted text gives { dashAutocorrect: {
  // pastedText: true } } for dashes and { autocorrect: { quotes: { pastedText: true } } } for
  // quotes, which mirrors how the switches are read above.
  const set = (context: AutocorrectContext, isOn: boolean) => {
    const changed = { [context]: isOn };
    change(marks === 'dashes' ? { dashAutocorrect: changed } : { autocorrect: { [marks]: changed } });
  };
  return (
    <>
      <IconButton
        size="small"
        aria-label={text('autocorrectButtonLabel')}
        onClick={(event) => setAnchor(event.currentTarget)}
      >
        {contexts.some((context) => switches[context]) ? (
          <AutoFixHigh fontSize="small" />
        ) : (
          <AutoFixNormalOutlined fontSize="small" />
        )}
      </IconButton>
      <Popover
        open={anchor !== null}
        anchorEl={anchor}
        onClose={() => setAnchor(null)}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
        slotProps={{ paper: { sx: { width: 320, p: 2 } } }}
      >
        <Typography variant="subtitle1">{text(`${texts}Title`)}</Typography>
        <Typography variant="body2" color="text.secondary" sx={{ mb: 1 }}>
          {text(`${texts}Description`)}
        </Typography>
        {!canCorrect && <Alert severity="info">{text(`${texts}UnavailableHelp`)}</Alert>}
        {contexts.map((context) => (
          <SettingSwitch
            key={context}
            texts={`autocorrect${context.charAt(0).toUpperCase()}${context.slice(1)}`}
            disabled={!canCorrect}
            checked={Boolean(switches[context])}
            onChange={(isOn) => set(context, isOn)}
          />
        ))}
      </Popover>
    </>
  );
}
