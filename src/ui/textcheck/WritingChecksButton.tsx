/*
 * Draws a toolbar button that opens a popover with switches for the checks, a language field and
 * buttons to step through the findings. The outer component holds the settings, the language
 * choice and the anchor, and passes them down, so closing the popover loses none of them. No flag
 * stores whether the checks are on: an empty list of locales means off. Changes are saved through
 * `change`, while stepping closes the popover first and then hands over to `goToFinding`.
 */
import Spellcheck from '@mui/icons-material/Spellcheck';
import {
  Box,
  Button,
  Divider,
  FormControl,
  FormControlLabel,
  FormHelperText,
  InputLabel,
  MenuItem,
  Select,
  Stack,
  Switch,
} from '@mui/material';
import { useState } from 'react';
import { defaultSpellcheckLocales } from '#shared/textcheck/locales';
import { defaultChecksFor } from '#shared/textcheck/novel-language';
import { useTexts } from '../i18n/use-texts';
import { RoundButton } from '../kit/bars/RoundButton';
import { ToolPopover } from '../kit/bars/ToolPopover';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useNovelEditor } from '../novel/NovelEditorProvider';
import { useCheckSettings } from './check-settings';
import { goToFinding } from './finding-navigation';
import { MissingData } from './language-data/MissingData';
import { useLocaleChoice } from './locale-choice';

/**
 * The button for the writing checks in the manuscript's toolbar: on or off, language, and steps through the findings.
 */
export function WritingChecksButton() {
  const translate = useTexts();
  // Serves as both the open state and the position: null means closed, and a second click on the
  // button sets it back to null.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  // Read once here and spread into the popover, so that the language choice and the switches work
  // on the same settings and the same `change`.
  const checks = useCheckSettings(useOpenNovelId());
  // The hook is here and not in the popover, so that a confirmed download goes on after the popover has closed.
  const locale = useLocaleChoice(checks);
  // The dialog of the language choice stands beside the popover, not inside it, so it stays on the
  // page when the popover is unmounted.
  return (
    <>
      <RoundButton
        label={translate('editor.novelEditor.appBar.writingChecksQuickAccess')}
        aria-haspopup="dialog"
        aria-expanded={Boolean(anchor)}
        data-testid="spellcheck-quick-access"
        onClick={(event) => setAnchor(anchor ? null : event.currentTarget)}
      >
        <Spellcheck fontSize="small" />
      </RoundButton>
      {anchor && <Choices {...checks} locale={locale} anchor={anchor} onClose={() => setAnchor(null)} />}
      {locale.dialog}
    </>
  );
}

/**
 * The props follow the return type of the hook, because the button spreads the whole result into
 * this component.
 */
interface ChoicesProps extends ReturnType<typeof useCheckSettings> {
  locale: ReturnType<typeof useLocaleChoice>;
  anchor: HTMLElement;
  onClose: () => void;
}

function Choices({ settings, isLoading, error, change, locale, anchor, onClose }: ChoicesProps) {
  const translate = useTexts();
  const text = useTexts('editor.novelEditor.appBar');
  // Until the settings are read, the switches show resolved values and not necessarily the stored
  // ones, so they are locked. The test is against null, so an `undefined` error would count as a
  // failure and lock them too.
  const isUnread = isLoading || error !== null;
  // Derived from the list, so the first switch, the language field and the step buttons cannot
  // disagree about it.
  const isOn = settings.locales.length > 0;
  // While the structure of the novel is not there, the lookup gets an empty string as the
  // language.
  const ofNovel = defaultChecksFor(useNovelEditor().novelStructure?.language ?? '').locales;
  // The language of the novel decides first, and the general defaults step in only if it yields no
  // locales. The locales that were set before switching off are not kept here, so off and on again
  // gives this list and not the earlier choice.
  const wantedLocales = ofNovel.length > 0 ? ofNovel : [...defaultSpellcheckLocales];
  // 1 goes forward and -1 goes back, the same values that `goToFinding` takes.
  const goTo = (step: 1 | -1) => {
    // Closing has to come first: `goToFinding` looks at the focused element to decide where to
    // start, and it moves the focus into the text.
    onClose();
    // The popover first returns the focus to its button. After that the text can take it.
    requestAnimationFrame(() => goToFinding(step));
  };
  // `open` is constant because this component is mounted only while there is an anchor. The
  // language field needs three things: settings that were read, checks that are on, and no
  // language work in progress.
  return (
    <ToolPopover
      open
      anchorEl={anchor}
      onClose={onClose}
      title={text('writingChecksQuickAccess')}
      width={400}
    >
      <Stack spacing={2} sx={{ mt: 1 }}>
        <FormControlLabel
          control={
            <Switch
              checked={isOn}
              disabled={isUnread}
              onChange={(_, isWanted) => {
                // Without checks, the popover has nothing left to offer.
                if (!isWanted) onClose();
                // Sends only the field that changes. Switching off writes an empty list, which
                // `isOn` then reads as off.
                change({ locales: isWanted ? wantedLocales : [] });
              }}
            />
          }
          label={text('spellcheckEnable_action_command')}
        />
        <FormControlLabel
          control={
            <Switch
              checked={settings.grammarCheckEnabled}
              disabled={isUnread}
              onChange={(_, grammarCheckEnabled) => change({ grammarCheckEnabled })}
            />
          }
          label={text('grammarCheckEnable_action_command')}
        />
        <FormControl fullWidth size="small" disabled={isUnread || !isOn || locale.isBusy}>
          <InputLabel id="context-bar-spellcheck-locales-label">{text('spellcheckLocalesLabel')}</InputLabel>
          <Select
            labelId="context-bar-spellcheck-locales-label"
            id="context-bar-spellcheck-locales"
            label={text('spellcheckLocalesLabel')}
            value={locale.value}
            onChange={({ target }) => locale.choose(target.value)}
            // The field keeps the focus while it is disabled.
            inputProps={{ tabIndex: 0 }}
          >
            {locale.options.map(({ id, name }) => (
              <MenuItem key={id} value={id}>
                {name}
              </MenuItem>
            ))}
          </Select>
          <FormHelperText>{text('spellcheckLocalesHelp_action_instruction')}</FormHelperText>
        </FormControl>
        <MissingData {...locale} />
        <Divider />
        <Box sx={{ display: 'flex', gap: 1 }}>
          {([-1, 1] as const).map((step) => (
            <Button
              key={step}
              size="small"
              variant="outlined"
              disabled={!isOn}
              onClick={() => goTo(step)}
              sx={{ flex: 1 }}
            >
              {translate(`editor.writingChecks.popover.actions.${step > 0 ? 'next' : 'previous'}`)}
            </Button>
          ))}
        </Box>
      </Stack>
    </ToolPopover>
  );
}
