/*
 * Shows how much of the model's context the next message would fill, as one line of text with a
 * warning chip and a tooltip. useSummary turns the raw estimate into texts and a percentage, the
 * percentage picks the colour and the chip, and Breakdown splits the same estimate into rows for
 * the tooltip. Missing numbers are left out of the line, but count as zero in the tooltip.
 */
import { Box, Chip, Typography } from '@mui/material';
import { useLocale } from 'react-admin';
import type { TokenEstimate } from '#shared/records/chat';
import { oneDecimal } from '../../i18n/one-decimal';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';

interface DraftEstimateProps {
  /**
   * Null while there is no estimate. If an old one is still given during a new calculation, its
   * numbers stay visible.
   */
  estimate: TokenEstimate | null;
  isEstimating: boolean;
}

const levels = {
  ok: { color: 'text.secondary', chip: null },
  near: { color: 'warning.main', chip: { color: 'warning', label: 'chat.contextUsage.draftNearLimit' } },
  over: { color: 'error.main', chip: { color: 'error', label: 'chat.contextUsage.draftOverLimit' } },
} as const;

/**
 * The ends of translation keys, by where the context length comes from. Without a source,
 * `unknown` is used.
 */
const labels = { runtime: 'draftLabelRuntime', max: 'draftLabelMax', unknown: 'draftLabel' };

/** The estimated share of the model's context that the next message will take. */
export function DraftEstimate({ estimate, isEstimating }: DraftEstimateProps) {
  const translate = useTexts();
  // Has to run before the early return, since hooks must be called in each render. An empty
  // estimate gives no summary, 0 percent and no parts.
  const { summary, percent, parts } = useSummary(estimate ?? {});
  if (!summary && !isEstimating) return null;
  // The higher limit is tested first. With a context of 8000 tokens, 7000 are 87.5% and ok, 7200
  // are 90% and near, and 8000 are over.
  const { color, chip } = levels[percent >= 100 ? 'over' : percent >= 90 ? 'near' : 'ok'];
  return (
    // One line, or the fields above would move under the pointer whenever there is more to tell.
    <Box sx={{ display: 'flex', alignItems: 'center', columnGap: 1, height: 20 }}>
      <Tooltip title={estimate && <Breakdown estimate={estimate} />}>
        <Typography variant="caption" color={color} noWrap>
          {summary ?? translate('chat.contextUsage.draftEstimating')}
        </Typography>
      </Tooltip>
      {chip && <Chip size="small" color={chip.color} label={translate(chip.label)} sx={chipSize} />}
      <Typography
        variant="caption"
        color="text.secondary"
        noWrap
        title={parts.join(', ')}
        sx={{ flex: '1 1 0' }}
      >
        {parts.join(', ')}
      </Typography>
    </Box>
  );
}

const chipSize = { height: 18, flexShrink: 0 };

function useSummary(estimate: TokenEstimate) {
  const translate = useTexts();
  const locale = useLocale();
  const { promptTokens, contextLength, messageTokens, attachmentTokens } = estimate;
  const label = translate(`chat.contextUsage.${labels[estimate.contextLengthSource ?? 'unknown']}`);
  // A count of zero gives null like a missing one, so no text speaks of 0 tokens.
  const formatCount = (name: string, count?: number | null) =>
    count
      ? translate(`chat.contextUsage.${name}`, { label, count, formattedCount: count.toLocaleString(locale) })
      : null;
  // Zero also stands for an unknown share. The summary then falls back to the bare token count,
  // and the level stays ok.
  const percent = promptTokens && contextLength ? (promptTokens / contextLength) * 100 : 0;
  const summary = percent
    ? translate('chat.contextUsage.draftSummary', {
        label,
        used: promptTokens?.toLocaleString(locale),
        total: contextLength?.toLocaleString(locale),
        percent: oneDecimal(percent, locale),
      })
    : formatCount('draftTokensOnly', promptTokens);
  const parts = [
    formatCount('draftMessageTokens', messageTokens),
    formatCount('draftAttachmentTokens', attachmentTokens),
  ];
  return { summary, percent, parts: parts.filter((part) => part !== null) };
}

function Breakdown({ estimate }: { estimate: TokenEstimate }) {
  const translate = useTexts();
  const locale = useLocale();
  const { promptTokens, systemTokens, toolTokens, attachmentTokens, contextLength } = estimate;
  const [system, tools, attachments] = [systemTokens, toolTokens, attachmentTokens].map((tokens) =>
    Math.max(tokens ?? 0, 0),
  ) as [number, number, number];
  // Messages get what the other parts leave over: 5000 prompt tokens less 1200 for the system, 300
  // for tools and 500 for attachments leave 3000. If the parts add up to more than the prompt,
  // this is 0 and not negative.
  const messages = Math.max((promptTokens ?? 0) - system - tools - attachments, 0);
  // The names are also the ends of translation keys, as in breakdownSystem, and their order is the
  // order of the rows. Each percentage is a share of the context, not of the prompt: 1200 of 8000
  // is 15%.
  const rows = { System: system, Tools: tools, Messages: messages, Attachments: attachments };
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: '1fr auto', columnGap: 1.5 }}>
      <Typography variant="caption" sx={{ gridColumn: '1 / -1', fontWeight: 600 }}>
        {translate('chat.contextUsage.breakdownTitle')}
      </Typography>
      {Object.entries(rows).flatMap(([name, tokens]) => [
        <span key={name}>{translate(`chat.contextUsage.breakdown${name}`)}</span>,
        <span key={`${name}:`}>
          {tokens.toLocaleString(locale)} •{' '}
          {contextLength ? `${oneDecimal((tokens / contextLength) * 100, locale)}%` : '-'}
        </span>,
      ])}
    </Box>
  );
}
