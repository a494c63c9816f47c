/*
 * Lays out three label and value pairs in a grid, with a shared text for values that are unknown.
 * Token usage is first turned into one string in the number format of the locale.
 */
import { Box, Typography } from '@mui/material';
import { useLocale } from 'react-admin';
import type { ChatGenerationInfo } from '#shared/records/chat';
import { oneDecimal } from '../../i18n/one-decimal';
import { useTexts } from '../../i18n/use-texts';

/** The model, the prompt and the token usage of an answer. */
export function ChatGenerationInfoTooltip({ info }: { info: ChatGenerationInfo | undefined }) {
  const translate = useTexts();
  const locale = useLocale();
  // Without info all three parts are undefined, and each row falls back to the text for
  // unavailable values.
  const { model, prompt, usage } = info ?? {};
  const text = (name: string, context?: string) =>
    translate(`chat.message.generationInfo.${name}`, context ? { context } : undefined);
  // A name of nothing but spaces counts as missing after trimming, so a blank model label gives
  // way to the model id.
  const rows = [
    [text('contextLabel', 'title'), describeUsage(usage, locale)],
    [text('modelLabel'), model?.modelLabel?.trim() || model?.modelId?.trim()],
    [text('promptLabel'), prompt?.promptName?.trim()],
  ];
  return (
    <Box sx={{ display: 'grid', gridTemplateColumns: 'auto 1fr', columnGap: 1.5 }}>
      <Typography variant="caption" sx={{ gridColumn: '1 / -1', fontWeight: 600 }}>
        {text('title')}
      </Typography>
      {rows.flatMap(([name, value]) => [
        <span key={name}>{name}</span>,
        <span key={`${name}:`}>{value || text('unavailable')}</span>,
      ])}
    </Box>
  );
}

/**
 * Shows as much as is known: nothing without prompt tokens, the bare count without a context
 * length or percentage, otherwise all three. In English, 2000 of 8000 tokens begins as "2,000 /
 * 8,000", followed by the percentage in brackets. A count of 0 is a real value and is shown.
 */
function describeUsage(usage: ChatGenerationInfo['usage'], locale: string): string | undefined {
  const { promptTokens, contextLength, percentUsed } = usage ?? {};
  if (promptTokens === undefined) return undefined;
  const read = promptTokens.toLocaleString(locale);
  if (contextLength === undefined || percentUsed === undefined) return read;
  return `${read} / ${contextLength.toLocaleString(locale)} (${oneDecimal(percentUsed, locale)}%)`;
}
