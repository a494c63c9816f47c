/*
 * Lays out the page for the writing checks of one novel. The outer component takes the novel from
 * the route and holds the fields back until the local language data is known. Choices then calls
 * useCheckSettings once and hands the result to the groups, so they all show and change the same
 * settings. The language decides which of the two language groups comes first and unfolded, and a
 * link to a rule can open the English one.
 */
import { Box, Button, Stack } from '@mui/material';
import { useParams, useSearchParams } from 'react-router';
import { useTexts } from '../../../i18n/use-texts';
import { TagsInput } from '../../../kit/fields/TagsInput';
import { useLink } from '../../../kit/link';
import { useIsChatWindow } from '../../../kit/open-novel-id';
import { useCheckSettings } from '../../../textcheck/check-settings';
import { useLanguageAssetInfo } from '../../../textcheck/language-data/language-assets';
import { useLocaleChoice } from '../../../textcheck/locale-choice';
import { SettingsCard } from '../writing/SettingsCard';
import { LocaleChoice, PolicyChoice, Rule, SentenceLength, Switches } from './CheckFields';
import { IgnoredOccurrences } from './IgnoredOccurrences';
import { NgramSwitch } from './NgramSwitch';
import { SettingsGroup } from './SettingsGroup';

/** The settings for the writing checks of a novel, its dictionary and its ignored findings. */
export function NovelSpellcheckSettings() {
  const { novelId = '' } = useParams();
  const text = useTexts('novels.settings.spellcheck');
  // A message about missing language data may appear above the fields. They wait, so that it does not push them down.
  const { isPending } = useLanguageAssetInfo('uk', { isLocal: true });
  return (
    <SettingsCard novelId={novelId} text={text}>
      {!isPending && <Choices novelId={novelId} />}
    </SettingsCard>
  );
}

/**
 * A component of its own, so that its hooks for the settings and the language first run when the
 * wait above is over.
 */
function Choices({ novelId }: { novelId: string }) {
  const text = useTexts('novels.settings.spellcheck');
  const checks = useCheckSettings(novelId);
  // The language is itself one of the settings, so its hook works on the same checks as the other
  // fields.
  const language = useLocaleChoice(checks);
  const manageFiles = useLink('/settings?focus=language-files');
  const isChatWindow = useIsChatWindow();
  // The same parameter that Anchor reads. Here it is needed earlier, to unfold the group around
  // the rule before Anchor scrolls to it.
  const soughtRule = useSearchParams()[0].get('focusRule');
  // The vocabulary field returns its whole list of words, but only the difference to customWords
  // is passed on. If the list goes from "elm, oak" to "oak, yew", then "yew" is learnt and "elm"
  // is forgotten.
  const { customWords, locales } = checks.settings;
  // Only the first locale counts. For 'uk-UA' the Ukrainian group is on top and open and the
  // English one is folded; for any other value it is the reverse.
  const isUkrainian = locales[0] === 'uk-UA';
  // Both groups are built before the layout because their order depends on the language. Their
  // keys let React move them when it changes, instead of mounting them anew and losing what is
  // open or typed. A link with focusRule=comma-before-and opens this group even in a Ukrainian
  // novel, while too-long-sentence leaves it as it is, because that rule is in the general group.
  const english = (
    <SettingsGroup
      key="english"
      title={text('englishHeader')}
      isFolded={isUkrainian}
      isSought={isEnglishRule(soughtRule)}
    >
      <PolicyChoice {...checks} name="apostrophePolicy" />
      <PolicyChoice {...checks} name="compoundHyphenationPolicy" />
      <PolicyChoice {...checks} name="dashPunctuationPolicy" />
      <Rule {...checks} name="commaBeforeAndRuleEnabled" texts="commaBeforeAnd" anchor="comma-before-and" />
      <Rule
        {...checks}
        name="englishWordRepeatBeginningRuleEnabled"
        texts="wordRepeatBeginning"
        anchor="english-word-repeat-beginning"
      />
      <Rule
        {...checks}
        name="plainEnglishReplaceRuleEnabled"
        texts="plainEnglishReplace"
        anchor="plain-english-replace"
      />
      <Rule {...checks} name="doubleHyphenRuleEnabled" texts="doubleHyphen" />
      <Switches {...checks} names={['autoAcceptLorePossessiveForms']} />
      <NgramSwitch {...checks} novelId={novelId} />
    </SettingsGroup>
  );
  // The orthography is locked while a change of the language is still in progress.
  const ukrainian = (
    <SettingsGroup key="ukrainian" title={text('ukrainianHeader')} isFolded={!isUkrainian}>
      <PolicyChoice {...checks} name="ukrainianOrthographyMode" disabled={language.isBusy} />
    </SettingsGroup>
  );
  return (
    <>
      {!isChatWindow && (
        <Button variant="outlined" size="small" {...manageFiles} sx={{ alignSelf: 'flex-start' }}>
          {text('manageLanguageFiles')}
        </Button>
      )}
      <Box
        sx={{
          display: 'grid',
          gap: 2,
          alignItems: 'start',
          gridTemplateColumns: 'repeat(auto-fit, minmax(min(360px, 100%), 1fr))',
        }}
      >
        <SettingsGroup title={text('coverageHeader')}>
          <LocaleChoice {...language} />
          <Switches
            {...checks}
            names={[
              'grammarCheckEnabled',
              'summarySpellcheckEnabled',
              'summaryGrammarCheckEnabled',
              'chatGrammarCheckEnabled',
              'notesGrammarCheckEnabled',
            ]}
          />
        </SettingsGroup>
        <Stack spacing={2}>
          <SettingsGroup title={text('generalHeader')}>
            <PolicyChoice {...checks} name="quoteStyle" />
            <SentenceLength {...checks} />
          </SettingsGroup>
          {isUkrainian ? [ukrainian, english] : [english, ukrainian]}
          <SettingsGroup title={text('vocabularyHeader')} help={text('customWordsHelp')}>
            <TagsInput
              value={customWords}
              placeholder={text('addWords')}
              onChange={(words) =>
                checks.change({
                  learntWords: words.filter((word) => !customWords.includes(word)),
                  forgottenWords: customWords.filter((word) => !words.includes(word)),
                })
              }
            />
          </SettingsGroup>
        </Stack>
      </Box>
      <IgnoredOccurrences novelId={novelId} />
    </>
  );
}

/** Whether a link leads to the group for English. Only one linked rule is in another group. */
const isEnglishRule = (anchor: string | null) => anchor !== null && anchor !== 'too-long-sentence';
