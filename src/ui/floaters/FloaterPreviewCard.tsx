/*
 * Shows a lore entry as a read-only card: type, name and aliases stay in place, while tags,
 * description and custom details scroll below. The entry comes with the floater, but its details
 * hold only ids of fields, choices and other entries. `Details` therefore loads the field records,
 * and `Detail` loads referenced entries and picks a form by field type. Sections without content
 * are left out, also while their records load.
 */
import { Box, Chip, Stack, Typography } from '@mui/material';
import type { ReactNode } from 'react';
import { useGetMany } from 'react-admin';
import { richTextToPlainText } from '#shared/documents/index';
import { isLabelColor } from '#shared/records/labels';
import type { LoreEntry, LoreField } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { colorPalette } from '../kit/look/label-colors';
import { choiceIn, type DetailContent, detailsOf, entriesIn, textIn } from '../lore/custom-details';
import { loreEntryTypeIcon } from '../novel/entry-type-icon';
import { cardSx } from './card-sx';
import { loreEntryTypeLabel, type OverlayFloater, unnamedEntry } from './floaters';
import type { FloaterRect } from './layout';
import { rectStyle } from './rect-style';

interface FloaterPreviewCardProps {
  floater: OverlayFloater;
  card: FloaterRect;
}

/** The lore entry of a floater, to read. */
export function FloaterPreviewCard({ floater, card }: FloaterPreviewCardProps) {
  const text = useTexts('floaters.card');
  const { entry, label } = floater;
  // The queries sit in `Details`, below this return, so they do not run without an entry. A hook
  // added to this component must go above it.
  if (!entry) return null;
  const Icon = loreEntryTypeIcon(entry.type);
  const { aliases, tags } = entry;
  return (
    <Box role="region" aria-label={label ?? unnamedEntry()} style={rectStyle(card)} sx={cardSx}>
      <Chip size="small" icon={<Icon />} label={loreEntryTypeLabel(entry.type)} sx={{ alignSelf: 'start' }} />
      <Typography variant="h6">{label ?? unnamedEntry()}</Typography>
      {aliases.length > 0 && (
        <Typography variant="body2" color="text.secondary">
          {text('recognized', { aliases: aliases.join(', ') })}
        </Typography>
      )}
      <Stack spacing={1.5} sx={{ overflowY: 'auto', overscrollBehavior: 'contain', flex: 1, pt: 1 }}>
        {aliases.length > 0 && <Section title={text('aliases')}>{aliases.join(', ')}</Section>}
        {tags.length > 0 && (
          <Section title={text('tags')}>{chips(tags.map((tag) => ({ label: tag })))}</Section>
        )}
        <TextSection title={text('description')} text={entry.description} />
        <Details entry={entry} />
      </Stack>
    </Box>
  );
}

/** The custom details of an entry. */
function Details({ entry }: { entry: LoreEntry }) {
  // A map from field id to content. The fields are loaded by its keys and then matched back to it
  // by id.
  const contents = detailsOf(entry);
  // Empty until the records arrive, so the details appear later than the rest of the card.
  const { data: fields = [] } = useGetMany<LoreField>('loreFields', { ids: [...contents.keys()] });
  return fields.map((field) => <Detail key={field.id} field={field} content={contents.get(field.id)} />);
}

function Detail({ field, content }: { field: LoreField; content: DetailContent }) {
  // Runs for every field type, since hooks may not depend on a condition. Only `lore_reference`
  // uses the result.
  const { data: entries = [] } = useGetMany<LoreEntry>('loreEntries', { ids: entriesIn(content) });
  if (field.type === 'dropdown') {
    // The content stores the id of the choice. If the field no longer has that option, nothing is
    // found and the section is left out.
    const option = field.selectOptions?.find(({ id }) => id === choiceIn(content));
    return option && <Section title={field.name}>{chips([option])}</Section>;
  }
  // Every type but the two special ones is treated as text, so a new field type ends up here
  // unless it gets a branch.
  if (field.type !== 'lore_reference') return <TextSection title={field.name} text={textIn(content)} />;
  // Deleted entries drop out, and blank names get a placeholder. Of three loaded entries, one
  // deleted and one without a name, two chips remain.
  const names = entries
    .filter(({ state }) => state !== 'deleted')
    .map(({ name }) => ({ label: name?.trim() || unnamedEntry() }));
  return names.length > 0 && <Section title={field.name}>{chips(names)}</Section>;
}

function TextSection({ title, text }: { title: string; text: string | null | undefined }) {
  // Trimmed after the conversion, so a text of mere blank lines yields an empty string and no
  // section.
  const plainText = richTextToPlainText(text).trim();
  return plainText && <Section title={title}>{plainText}</Section>;
}

/**
 * `pre-wrap` keeps the line breaks, which are the remaining structure once rich text has become
 * plain text.
 */
const Section = ({ title, children }: { title: string; children: ReactNode }) => (
  <div>
    <Typography variant="overline" component="h3" color="text.secondary" sx={{ lineHeight: 1.6 }}>
      {title}
    </Typography>
    <Typography component="div" variant="body2" sx={{ whiteSpace: 'pre-wrap' }}>
      {children}
    </Typography>
  </div>
);

/**
 * The index is the key because labels may repeat, as with two entries of the same name. Colours
 * that are missing or not in the palette leave the chip in its default look.
 */
const chips = (items: { label: string; color?: string | null }[]) => (
  <Stack direction="row" useFlexGap spacing={0.5} sx={{ flexWrap: 'wrap' }}>
    {items.map(({ label, color }, index) => (
      <Chip
        key={index}
        size="small"
        label={label}
        sx={
          isLabelColor(color)
            ? {
                backgroundColor: colorPalette[color].tint,
                borderLeft: `3px solid ${colorPalette[color].backgroundColor}`,
              }
            : undefined
        }
      />
    ))}
  </Stack>
);
