/*
 * Shows one passage under the title of its source, with the matched words marked between the words
 * before and after them. The button that leads to the source appears only if there is an address.
 * The card is memoized, so a longer list does not render the cards that are already there, as long
 * as their props stay the same.
 */
import ArrowOutward from '@mui/icons-material/ArrowOutward';
import { Box, IconButton, Typography } from '@mui/material';
import { memo } from 'react';
import type { LorePassage } from '#shared/records/lore-matches';
import { useTexts } from '../i18n/use-texts';
import { useLink } from '../kit/link';

interface LoreMentionCardProps {
  passage: LorePassage;
  sourceTitle: string;
  /** The address of the source. */
  editUrl?: string;
}

/** A passage that mentions the open entry, with the words around it. */
export const LoreMentionCard = memo(function LoreMentionCard(props: LoreMentionCardProps) {
  const { passage, sourceTitle, editUrl } = props;
  // The browser skips the content of cards out of view. Such a card counts as 110 pixels high
  // until it has been drawn once, and then keeps its last real height.
  return (
    <Box
      sx={{
        mb: 1,
        p: 1.5,
        border: 1,
        borderColor: 'divider',
        borderRadius: 1,
        contentVisibility: 'auto',
        containIntrinsicSize: 'auto 110px',
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', minHeight: 32 }}>
        <Typography variant="subtitle2" noWrap sx={{ flexGrow: 1 }}>
          {sourceTitle}
        </Typography>
        {editUrl && <SourceButton url={editUrl} title={sourceTitle} />}
      </Box>
      <Typography variant="body2" sx={{ overflowWrap: 'anywhere' }}>
        {passage.before}
        <Box
          component="mark"
          sx={{ px: 0.25, borderRadius: 0.5, color: 'inherit', backgroundColor: 'rgba(251, 191, 36, 0.3)' }}
        >
          {passage.matchedText}
        </Box>
        {passage.after}
      </Typography>
    </Box>
  );
});

function SourceButton({ url, title }: { url: string; title: string }) {
  const translate = useTexts();
  // The tooltip is the same on every card, so the label for screen readers adds the title to tell
  // the buttons apart.
  const go = translate('lore.mentionCard.goToSource');
  return (
    <IconButton size="small" title={go} aria-label={`${go}: ${title}`} {...useLink(url)}>
      <ArrowOutward fontSize="small" />
    </IconButton>
  );
}
