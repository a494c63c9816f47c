import InfoOutlined from '@mui/icons-material/InfoOutlined';
import {
  Box,
  FormControlLabel,
  FormHelperText,
  IconButton,
  MenuItem,
  Popover,
  Switch,
  TextField,
  Tooltip,
  Typography,
} from '@mui/material';
import { type ReactNode, useEffect, useRef, useState } from 'react';
import { useTranslate } from 'react-admin';
import { useSearchParams } from 'react-router';
import {
  ApostrophePolicy,
  CompoundHyphenationPolicy,
  DashPunctuationPolicy,
  QuoteStyle,
  type SpellcheckSettings,
  UkrainianOrthographyMode,
} from '#shared/records/textcheck';
import { ChatMessageMarkdown } from '../../../chat/message/ChatMessageMarkdown';
import { useTexts } from '../../../i18n/use-texts';
import { useIsStaying } from '../../../kit/saving/UnsavedChangesGuard';
import type { useCheckSettings } from '../../../textcheck/check-settings';
import { MissingData } from '../../../textcheck/language-data/MissingData';
import type { useLocaleChoice } from '../../../textcheck/locale-choice';
import type { SpellcheckRuleAnchor } from '../../../textcheck/spellcheck-settings';
import { Autocorrect } from './Autocorrect';

type Checks = ReturnType<typeof useCheckSettings>;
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

export const Switches = ({ names, ...checks }: Checks & { names: SwitchName[] }) =>
  names.map((name) => <SettingSwitch key={name} {...checks} name={name} texts={name} />);

interface SettingSwitchProps extends Checks {
  name: SwitchName;
  /** The name of its texts in the translation keys. */
  texts: string;
  info?: ReactNode;
  disabled?: boolean;
  /** Replaces the default handler, which saves the choice. */
  onChange?: (isOn: boolean) => void;
}

export function SettingSwitch({
  settings,
  change,
  name,
  texts,
  info,
  disabled,
  onChange,
}: SettingSwitchProps) {
  const text = useTexts('novels.settings.spellcheck');
  const turn = onChange ?? ((isOn: boolean) => change({ [name]: isOn }));
  return (
    <Box>
      <Box sx={{ display: 'flex', alignItems: 'center' }}>
        <FormControlLabel
          disabled={disabled}
          control={<Switch checked={settings[name]} onChange={(_, isOn) => turn(isOn)} />}
          label={text(`${texts}Label`)}
        />
        {info}
      </Box>
      <FormHelperText sx={{ mt: 0, ml: 6 }}>{text(`${texts}Help`)}</FormHelperText>
    </Box>
  );
}

type RuleProps = Checks & { name: SwitchName; texts: string; anchor?: SpellcheckRuleAnchor };

/** The switch of a rule. */
export const Rule = ({ texts, anchor, ...checks }: RuleProps) => (
  <Anchor name={anchor}>
    <SettingSwitch
      {...checks}
      texts={texts === 'doubleHyphen' ? 'doubleHyphenRuleEnabled' : `${texts}Enabled`}
      info={<Info texts={texts} />}
    />
  </Anchor>
);

const policies = {
  quoteStyle: QuoteStyle.options,
  apostrophePolicy: ApostrophePolicy.options,
  compoundHyphenationPolicy: CompoundHyphenationPolicy.options,
  dashPunctuationPolicy: DashPunctuationPolicy.options,
  ukrainianOrthographyMode: UkrainianOrthographyMode.options,
};
const infoOf: Partial<Record<keyof typeof policies, string>> = {
  quoteStyle: 'quoteStyle',
  apostrophePolicy: 'apostrophePolicy',
  compoundHyphenationPolicy: 'compoundHyphenation',
  dashPunctuationPolicy: 'dashPunctuation',
};

const correctedMarks = {
  quoteStyle: 'quotes',
  apostrophePolicy: 'apostrophes',
  dashPunctuationPolicy: 'dashes',
} as const;

interface PolicyChoiceProps extends Checks {
  name: keyof typeof policies;
  disabled?: boolean;
}

export function PolicyChoice({ name, disabled, ...checks }: PolicyChoiceProps) {
  const text = useTexts('novels.settings.spellcheck');
  const { settings, change } = checks;
  const marks = name in correctedMarks && correctedMarks[name as keyof typeof correctedMarks];
  const info = infoOf[name];
  return (
    <Box sx={{ display: 'flex', alignItems: 'flex-start', gap: 0.5 }}>
      <TextField
        select
        label={text(`${name}Label`)}
        helperText={text(`${name}Help`)}
        value={settings[name]}
        disabled={disabled}
        onChange={({ target }) => change({ [name]: target.value })}
      >
        {policies[name].map((option) => (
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

const [shortest, longest] = [5, 100];

export function SentenceLength({ settings: { tooLongSentence }, change }: Checks) {
  const text = useTexts('novels.settings.spellcheck');
  const [typed, setTyped] = useState<string | null>(null);
  const isValid = (value: string) => Number(value) >= shortest && Number(value) <= longest;
  const hasError = typed !== null && typed !== '' && !isValid(typed);
  const set = (part: Partial<typeof tooLongSentence>) =>
    change((current) => ({ tooLongSentence: { ...current.tooLongSentence, ...part } }));
  return (
    <Anchor name="too-long-sentence">
      <Box sx={{ display: 'flex', alignItems: 'center' }}>
        <FormControlLabel
          control={<Switch checked={tooLongSentence.enabled} onChange={(_, enabled) => set({ enabled })} />}
          label={text('tooLongSentenceEnabledLabel')}
        />
        <Info texts="tooLongSentence" />
      </Box>
      <FormHelperText sx={{ mt: 0, mb: 2, ml: 6 }}>{text('tooLongSentenceEnabledHelp')}</FormHelperText>
      <TextField
        disabled={!tooLongSentence.enabled}
        label={text('tooLongSentenceMaxWordsLabel')}
        error={hasError}
        helperText={
          hasError
            ? text('tooLongSentenceMaxWordsError', { min: shortest, max: longest })
            : text('tooLongSentenceMaxWordsHelp')
        }
        value={typed ?? tooLongSentence.maxWords}
        onChange={({ target: { value } }) => {
          if (!/^\d*$/.test(value)) return;
          setTyped(value);
          if (isValid(value)) set({ maxWords: Number(value) });
        }}
        onBlur={() => setTyped(null)}
        slotProps={{ htmlInput: { inputMode: 'numeric', min: shortest, max: longest } }}
      />
    </Anchor>
  );
}

function Info({ texts }: { texts: string }) {
  const translate = useTranslate();
  const text = useTexts('novels.settings.spellcheck');
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const label = translate('system.common.moreInformation');
  return (
    <>
      <Tooltip title={label}>
        <IconButton size="small" onClick={(event) => setAnchor(event.currentTarget)}>
          <InfoOutlined fontSize="small" />
        </IconButton>
      </Tooltip>
      <Popover
        open={anchor !== null}
        anchorEl={anchor}
        onClose={() => setAnchor(null)}
        anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
        slotProps={{ paper: { sx: { maxWidth: 420, p: 2 } } }}
      >
        <Typography variant="subtitle1">{text(`${texts}InfoTitle`)}</Typography>
        <ChatMessageMarkdown tone="assistant" content={text(`${texts}InfoContent`)} />
      </Popover>
    </>
  );
}

/** The time for which a rule is highlighted after a link has opened it, in milliseconds. */
const timeToSee = 1400;
/** The time before scrolling to a rule, in milliseconds. Its folded group has to open first. */
const timeToOpen = 100;

/** The place of a rule in the settings. The card of a finding links to it. */
export function Anchor({ name, children }: { name?: SpellcheckRuleAnchor; children: ReactNode }) {
  const place = useRef<HTMLDivElement>(null);
  const [search, setSearch] = useSearchParams();
  const isSought = name !== undefined && search.get('focusRule') === name;
  const isStayingHere = useIsStaying();
  const leave = useRef(() => {});
  leave.current = () => {
    if (!isStayingHere()) return;
    search.delete('focusRule');
    setSearch(search, { replace: true });
  };
  useEffect(() => {
    if (!isSought) return;
    const show = () => place.current?.scrollIntoView({ block: 'center', behavior: 'smooth' });
    const timers = [setTimeout(show, timeToOpen), setTimeout(() => leave.current(), timeToSee)];
    return () => timers.forEach(clearTimeout);
  }, [isSought]);
  return (
    <Box
      ref={place}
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
