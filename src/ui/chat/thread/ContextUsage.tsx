/*
 * Shows how full the model's context is, as a small ring with a percentage and a tooltip with the
 * exact counts. The figures come from the running stream if it has them, otherwise from the newest
 * stored message that has any. Without usable figures nothing is drawn.
 */
import { Box, CircularProgress, Typography } from '@mui/material';
import { useLocale } from 'react-admin';
import type { TokenUsage } from '#shared/records/generation';
import { oneDecimal } from '../../i18n/one-decimal';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { lowWindow } from '../low-window';
import { useChatStream } from '../streaming-store';
import type { Thread } from './use-thread';

/** The share of the model's context that the last reply has used. */
export function ContextUsage({ thread: { conversationId, messages } }: { thread: Thread }) {
  // Only `usage` is read, so pieces of text that arrive do not render this again. It is null after
  // a stream starts and after it is cleared, and then the stored usage takes over.
  const streamed = useChatStream(conversationId, ({ usage }) => usage);
  const stored = messages.findLast(({ metadataJson }) => metadataJson?.tokenUsage)?.metadataJson?.tokenUsage;
  // The previous usage stays visible until the new one is known. Otherwise the messages above would move.
  const usage = [streamed, stored].find(isKnown);
  return usage ? <Ring {...usage} /> : null;
}

type Known = TokenUsage & { promptTokens: number; contextLength: number };

/**
 * Zero prompt tokens are a valid count. A context length of zero is not, because `Ring` divides by
 * it.
 */
const isKnown = (usage: TokenUsage | null | undefined): usage is Known =>
  usage?.promptTokens !== undefined && Boolean(usage.contextLength);

function Ring({ promptTokens, contextLength, predictedTokens, totalTokens, isPromptCut }: Known) {
  const translate = useTexts();
  const locale = useLocale();
  // Rounds to one decimal and stops at 100, so that the remaining share is never negative. For
  // 1234 of 8192 tokens, 150.6 is rounded to 151 and gives 15.1; the label then shows 15%.
  const used = Math.min(Math.round((promptTokens / contextLength) * 1000) / 10, 100);
  // A count that is undefined gives null and drops out of the tooltip below, while a count of 0
  // keeps its line.
  const formatCount = (name: string, count: number | undefined) =>
    count === undefined
      ? null
      : translate(`chat.contextUsage.${name}`, { count, formattedCount: count.toLocaleString(locale) });
  const lines = [
    isPromptCut ? translate('chat.contextUsage.cutAdvice') : null,
    translate('chat.contextUsage.sourceActual'),
    formatCount('currentTokens', promptTokens),
    formatCount('totalContext', contextLength),
    translate('chat.contextUsage.percentUsed', {
      percent: oneDecimal(used, locale),
      remaining: oneDecimal(100 - used, locale),
    }),
    formatCount('outputTokens', predictedTokens),
    formatCount('totalTokens', totalTokens),
  ].filter((line) => line !== null);
  // Each line serves as its own React key, so no two lines may have the same text.
  return (
    <Tooltip title={lines.map((line) => <div key={line}>{line}</div>)}>
      <Box sx={{ display: 'flex', alignItems: 'center', alignSelf: 'flex-end', gap: 0.75 }}>
        {isPromptCut && (
          // The tooltip says it too.
          <Typography variant="caption" color="error" sx={{ [lowWindow]: { display: 'none' } }}>
            {translate('chat.contextUsage.cut')}
          </Typography>
        )}
        <CircularProgress
          variant="determinate"
          enableTrackSlot
          size={14}
          thickness={6}
          value={used}
          // Nobody waits for this ring to be full, so it is no progress bar. Screen readers read the text beside it.
          role="img"
          aria-hidden
        />
        <Typography
          variant="caption"
          color="text.secondary"
          sx={isPromptCut ? { [lowWindow]: { color: 'error.main' } } : undefined}
        >
          {translate('chat.contextUsage.label')} {Math.round(used)}%
        </Typography>
      </Box>
    </Tooltip>
  );
}
