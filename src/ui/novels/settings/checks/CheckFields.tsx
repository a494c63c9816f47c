/*
 * Renders the fields for the writing checks: the language, plain switches, rules, policies with
 * fixed options and the limit for sentence length. Apart from the language, which goes through
 * choose, an edit is passed to the change function of useCheckSettings as an object with just the
 * changed key, and the fields show whatever settings come back. Two things live elsewhere: the
 * text being typed for the sentence length is local state, and the focusRule parameter of the URL
 * tells an Anchor to scroll to its rule and highlight it for a moment.
 */
import { Box, MenuItem, TextField } from '@mui/material';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useSearchParams } from 'react-router';
import {
  ApostrophePolicy,
  CompoundHyphenationPolicy,
  DashPunctuationPolicy,
  QuoteStyle,
  type SpellcheckSettings,
  UkrainianOrthographyMode,
} from '#shared/records/textcheck';
import { useTexts } from '../../../i18n/use-texts';
import { useIsStaying } from '../../../kit/saving/UnsavedChangesGuard';
import type { useCheckSettings } from '../../../textcheck/check-settings';
import { MissingData } from '../../../textcheck/language-data/MissingData';
import type { useLocaleChoice } from '../../../textcheck/locale-choice';
import type { SpellcheckRuleAnchor } from '../../../textcheck/spellcheck-settings';
import { Autocorrect, type Marks } from './Autocorrect';
import { Info, SettingSwitch } from './SettingSwitch';

type Checks = ReturnType<typeof useCheckSettings>;
/**
 * The names of the settings that are plain booleans. Other keys map to never and drop out of the
 * union, so tooLongSentence, which is an object, cannot be given to a switch.
 */
type SwitchName = {
  [Name in keyof SpellcheckSettings]: SpellcheckSettings[Name] extends boolean ? Name : never;
}[keyof SpellcheckSettings];

/** The field for the language of the novel. */
export function LocaleChoice(language: ReturnType<typeof useLocaleChoice>) {
  const { value, options, choose, isBusy, dialog } = language;
  const text = useTexts('novels.settings.spellcheck');
  return (
    <>
      <TextField
        select
        label={text('localesLabel')}
        helperText={text('localesHelp')}
        value={value}
        disabled={isBusy}
        onChange={({ target }) => choose(target.value)}
        // Without a tab index, the field would lose the focus while it is disabled.
        slotProps={{ htmlInput: { tabIndex: 0 } }}
      >
        {options.map(({ id, name }) => (
          <MenuItem key={id} value={id}>
            {name}
          </MenuItem>
        ))}
      </TextField>
      <MissingData {...language} />
      {dialog}
    </>
  );
}

/**
 * The name of the setting is also the base of its texts: grammarCheckEnabled reads
 * grammarCheckEnabledLabel and grammarCheckEnabledHelp. A new name needs both.
 */
export const Switches = ({ names, settings, change }: Checks & { names: SwitchName[] }) =>
  names.map((name) => (
    <SettingSwitch
      key={name}
      texts={name}
      checked={settings[name]}
      onChange={(isOn) => change({ [name]: isOn })}
    />
  ));

/**
 * For a rule, the base of the texts differs from the name of the setting. With texts
 * 'commaBeforeAnd', the switch reads commaBeforeAndEnabledLabel and the explanation
 * commaBeforeAndInfoTitle, while the stored setting is commaBeforeAndRuleEnabled.
 */
type RuleProps = Checks & { name: SwitchName; texts: string; anchor?: SpellcheckRuleAnchor };

/** The switch of a rule. */
export const Rule = ({ name, texts, anchor, settings, change }: RuleProps) => (
  <Anchor name={anchor}>
    <SettingSwitch
      // The translation keys of this one rule are irregular.
      texts={texts === 'doubleHyphen' ? 'doubleHyphenRuleEnabled' : `${texts}Enabled`}
      info={texts}
      checked={settings[name]}
      onChange={(isOn) => change({ [name]: isOn })}
    />
  </Anchor>
);

interface Policy {
  options: readonly string[];
  info?: string;
  /** The marks that are corrected by this policy. */
  marks?: Marks;
}

/**
 * The keys are names of settings and bases of texts at once, so quoteStyle reads quoteStyleLabel
 * and quoteStyleHelp. With satisfies instead of a type annotation, the exact keys survive, and
 * PolicyChoiceProps can restrict its name to them.
 */
const policies = {
  quoteStyle: { options: QuoteStyle.options, info: 'quoteStyle', marks: 'quotes' },
  apostrophePolicy: { options: ApostrophePolicy.options, info: 'apostrophePolicy', marks: 'apostrophes' },
  compoundHyphenationPolicy: { options: CompoundHyphenationPolicy.options, info: 'compoundHyphenation' },
  dashPunctuationPolicy: { options: DashPunctuationPolicy.options, info: 'dashPunctuation', marks: 'dashes' },
  ukrainianOrthographyMode: { options: UkrainianOrthographyMode.options },
} satisfies Record<string, Policy>;

interface PolicyChoiceProps extends Checks {
  name: keyof typeof policies;
  disabled?: boolean;
}

export function PolicyChoice({ name, disabled, ...checks }: PolicyChoiceProps) {
  const text = useTexts('novels.settings.spellcheck');
  const { settings, change } = checks;
  // The annotation widens the entry to Policy, because ukrainianOrthographyMode has neither info
  // nor marks. Where one of them is undefined, its button is left out.
  const { options, info, marks }: Policy = policies[name];
  return (
    // The buttons are beside the field, not beside its label.
    <Box sx={{ display: 'flex', alignItems: 'flex-start', gap: 0.5, '& > button': { mt: 3 } }}>
      <TextField
        select
        label={text(`${name}Label`)}
        helperText={text(`${name}Help`)}
        value={settings[name]}
        disabled={disabled}
        onChange={({ target }) => change({ [name]: target.value })}
      >
        {options.map((option) => (
          <MenuItem key={option} value={option}>
            {text(`${name}Options.${option}`)}
          </MenuItem>
        ))}
      </TextField>
      {info && <Info texts={info} />}
      {marks && <Autocorrect {...checks} marks={marks} />}
    </Box>
  );
}

/** The limits for the setting of the longest sentence, in words. */
const [least, most] = [5, 100];

/**
 * The field saves while the writer types, but only numbers from 5 to 100. Typing 101 goes through
 * three steps: 1 shows the error and is not saved, 10 is saved, and 101 shows the error again. On
 * blur the typed text is dropped, so the field returns to the stored number.
 */
export function SentenceLength({ settings: { tooLongSentence }, change }: Checks) {
  const text = useTexts('novels.settings.spellcheck');
  // Null means that nobody is typing and the stored number is shown. An empty string is different:
  // the writer has cleared the field, and it has to stay empty.
  const [typed, setTyped] = useState<string | null>(null);
  const isValid = (value: string) => Number(value) >= least && Number(value) <= most;
  // An empty field counts as 0 and is therefore not valid, but it shows no error, since the writer
  // is probably about to type a new number.
  const hasError = typed !== null && typed !== '' && !isValid(typed);
  return (
    <Anchor name="too-long-sentence">
      <SettingSwitch
        texts="tooLongSentenceEnabled"
        info="tooLongSentence"
        checked={tooLongSentence.enabled}
        onChange={(enabled) => change({ tooLongSentence: { enabled } })}
      />
      <TextField
        // `&&` is needed to override the margin that the theme gives labelled fields.
        sx={{ '&&': { mt: 2 } }}
        disabled={!tooLongSentence.enabled}
        label={text('tooLongSentenceMaxWordsLabel')}
        error={hasError}
        helperText={
          hasError
            ? text('tooLongSentenceMaxWordsError', { min: least, max: most })
            : text('tooLongSentenceMaxWordsHelp')
        }
        value={typed ?? tooLongSentence.maxWords}
        onChange={({ target: { value } }) => {
          // Anything but digits is ignored, and the controlled field keeps its previous text. The
          // pattern accepts an empty string, so that the field can be cleared.
          if (!/^\d*$/.test(value)) return;
          setTyped(value);
          if (isValid(value)) change({ tooLongSentence: { maxWords: Number(value) } });
        }}
        onBlur={() => setTyped(null)}
        slotProps={{ htmlInput: { inputMode: 'numeric', min: least, max: most } }}
      />
    </Anchor>
  );
}

/** The time for which a rule is highlighted after a link has opened it, in milliseconds. */
const timeToSee = 1400;
/** The time before scrolling to a rule, in milliseconds. Its folded group has to open first. */
const timeToOpen = 100;

/** The place of a rule in the settings. The card of a finding links to it. */
export function Anchor({ name, children }: { name?: SpellcheckRuleAnchor; children: ReactNode }) {
  const row = useRef<HTMLDivElement>(null);
  const [search, setSearch] = useSearchParams();
  const isSought = name !== undefined && search.get('focusRule') === name;
  const isStayingHere = useIsStaying();
  // The timer below outlives the render that started it. Through this ref it calls the function of
  // the latest render, with the current search parameters, and the effect need not restart
  // whenever they change.
  const leave = useRef(() => {});
  leave.current = () => {
    if (!isStayingHere()) return;
    // Other parameters stay in the URL. Replacing the history entry keeps the back button from
    // returning to the highlighted state.
    search.delete('focusRule');
    setSearch(search, { replace: true });
  };
  // Removing focusRule makes isSought false, which also ends the highlight. The cleanup stops both
  // timers if the rule disappears or is no longer sought before they fire.
  useEffect(() => {
    if (!isSought) return;
    const show = () => row.current?.scrollIntoView({ block: 'center', behavior: 'smooth' });
    const timers = [setTimeout(show, timeToOpen), setTimeout(() => leave.current(), timeToSee)];
    return () => timers.forEach(clearTimeout);
  }, [isSought]);
  return (
    <Box
      ref={row}
      sx={{
        borderRadius: 1,
        transition: 'box-shadow 400ms',
        boxShadow: isSought ? '0 0 0 4px #f59e0b66' : 'none',
      }}
    >
      {children}
    </Box>
  );
}
