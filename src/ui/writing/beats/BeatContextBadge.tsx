/*
 * Turns a token estimate into three texts of different length and shows the one that fits the
 * width of the beat. The choice is made in CSS by a container query, so an element around the
 * badge must be a container named "beat"; without it all three stay hidden.
 */
import { Box, Chip, Typography } from '@mui/material';
import { useLocale } from 'react-admin';
import type { TokenEstimate } from '#shared/records/chat';
import { oneDecimal } from '../../i18n/one-decimal';
import { useTexts } from '../../i18n/use-texts';

type Translate = (key: string, values?: object) => string;

const labels = {
  runtime: 'contextLabelRuntime',
  max: 'contextLabelMax',
  unknown: 'contextLabel_title',
} as const;

/** "12,480 / 32,768 (38.1%) Context (runtime)", with two shorter versions. */
function contextSummary(translate: Translate, locale: string, estimate: TokenEstimate) {
  const { promptTokens, contextLength, contextLengthSource } = estimate;
  // Tests the type, not the truth of the value, so that a prompt of 0 tokens still gets a summary.
  if (typeof promptTokens !== 'number') return null;
  const number = new Intl.NumberFormat(locale);
  // Stops at 100: 40,000 tokens for a context of 32,768 would be 122%. Without a known length, or
  // with 0, it is null, which also prevents a division by zero.
  const percent = contextLength ? Math.min((promptTokens / contextLength) * 100, 100) : null;
  const text = (name: string, values?: object) => translate(`editor.beatBlock.${name}`, values);
  // Without a context length the spread adds nothing, so `total` is left out.
  const values = {
    used: number.format(promptTokens),
    ...(contextLength && { total: number.format(contextLength) }),
    percent: oneDecimal(percent ?? 0, locale),
  };
  // Without a percentage, the texts that name just the tokens are used. The same name with a
  // suffix gives the shorter versions, so both kinds need all three translations.
  const kind = percent === null ? 'contextTokensOnly' : 'contextSummary';
  const label = text(labels[contextLengthSource ?? 'unknown']);
  return {
    percent,
    full: text(kind, { ...values, label }),
    compact: text(`${kind}Compact`, { ...values, label: text('contextLabelShort_title') }),
    shortest: text(`${kind}CompactNoLabel`, values),
  };
}

/**
 * 30,000 of 32,768 tokens are 91.6% and give the warning colour. The error colour starts at 100,
 * which is also where larger prompts end up. An unknown share stays neutral.
 */
const colorOf = (percent: number | null) =>
  percent === null || percent < 90 ? 'text.primary' : percent < 100 ? 'warning.main' : 'error.main';

interface BeatContextBadgeProps {
  estimate: TokenEstimate | null;
  isEstimating: boolean;
}

/** The share of a model's context that a beat's prompt will take, written shorter in a narrow beat. */
export function BeatContextBadge({ estimate, isEstimating }: BeatContextBadgeProps) {
  const translate = useTexts();
  const locale = useLocale() ?? 'en';
  const summary = estimate && contextSummary(translate, locale, estimate);
  // The notice about estimating appears only while there is no summary. An estimate that is
  // already there stays visible during the next one.
  if (!summary) {
    return (
      isEstimating && (
        <Typography variant="caption">{translate('editor.beatBlock.contextEstimating')}</Typography>
      )
    );
  }
  return (
    <Typography variant="caption" title={summary.full} sx={{ color: colorOf(summary.percent) }}>
      <Box component="span" sx={shownFrom(640)}>
        {summary.full}
        {estimate.isEstimate && (
          <Chip
            size="small"
            variant="outlined"
            label={translate('editor.beatBlock.contextEstimateBadge_title')}
            sx={{ ml: 1, height: 20, fontSize: 'inherit' }}
          />
        )}
      </Box>
      <Box component="span" sx={shownFrom(520, 640)}>
        {summary.compact}
      </Box>
      <Box component="span" sx={shownFrom(0, 520)}>
        {summary.shortest}
      </Box>
    </Typography>
  );
}

/**
 * Shows an element only while the width of the beat, in pixels, is in this range. The ranges end a little earlier, so that
 * no width belongs to two of them.
 */
const shownFrom = (from: number, to = 1e5) => ({
  display: 'none',
  [`@container beat (min-width: ${from}px) and (max-width: ${to - 0.02}px)`]: { display: 'inline' },
});
