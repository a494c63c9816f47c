/*
 * Draws the lore entries in sections by type, with the archived ones last. The entries are grouped
 * first, and then their ids are joined into one list in the order shown. That order serves both
 * the arrow keys and the gradual drawing, in which the first cards appear at once and the others
 * follow in steps. Which parts of the cards are hidden is only an attribute on the list that the
 * shared styles react to, so the memoized cards need not render for it.
 */
import { Box, type SxProps, type Theme } from '@mui/material';
import { useEventCallback } from '@mui/material/utils';
import { useEffect, useMemo, useState } from 'react';
import { LABEL_COLORS } from '#shared/records/labels';
import { type LoreEntryOutline, LoreEntryType } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { useArrowKeyList } from '../kit/lists/arrow-key-list';
import { stripeColor } from '../kit/look/label-colors';
import { iconStyles } from './card-icons';
import { useCardParts } from './card-parts';
import { typeOf } from './entry-types';
import { LoreEntryCard } from './LoreEntryCard';
import { usePinnedEntries } from './pinned-entries';

interface LoreEntryGroupedListProps {
  entries: readonly LoreEntryOutline[];
  activeEntryId: string | null;
  onSelectEntry: (id: string) => void;
}

/** The estimated height of a card that has not been drawn yet, in pixels. */
const ESTIMATED_CARD_HEIGHT = 76;
/** The height of a card that shows only a name, in pixels. */
const LEAST_CARD_HEIGHT = 50;
const CARDS_PER_STEP = 60;
/** The longest wait for a pause of the page, in milliseconds. */
const LONGEST_WAIT = 200;
/**
 * Sets the order of the sections. 'archived' is not a type but a state, and it takes precedence:
 * an archived entry leaves the section of its type.
 */
const groups = [...LoreEntryType.options, 'archived'] as const;

/** The entries grouped by type, each group with its title. Archived entries come last. */
export function LoreEntryGroupedList({ entries, activeEntryId, onSelectEntry }: LoreEntryGroupedListProps) {
  const translate = useTexts();
  const { hidden } = useCardParts();
  const { showFloaterPin, pinnedEntryIds, onPinEntry } = usePinnedEntries();
  // Within a group the entries keep the order in which they were passed in. Groups without members
  // are dropped, so no title stands above an empty section.
  const grouped = useMemo(() => {
    const groupOf = (entry: LoreEntryOutline) => (entry.state === 'archived' ? 'archived' : typeOf(entry));
    return groups
      .map((group) => ({ group, members: entries.filter((entry) => groupOf(entry) === group) }))
      .filter(({ members }) => members.length);
  }, [entries]);
  // The ids must follow the order on the page, because both the arrow keys and the choice of the
  // cards to draw go by it.
  const ids = useMemo(() => grouped.flatMap(({ members }) => members.map(({ id }) => id)), [grouped]);
  // Gets all ids, including those whose cards are not drawn yet.
  const { list, stopOf } = useArrowKeyList(ids, activeEntryId);
  // The cards in view are drawn at once. The others follow when the page has appeared, also if it was prerendered.
  const [drawnCount, setDrawnCount] = useState(() => Math.ceil(window.innerHeight / LEAST_CARD_HEIGHT));
  // Each step changes the count, which runs this effect again for the next step. In a window 900
  // pixels high with 100 entries, 900 / 50 gives 18 cards at first, then 78, then 138, and there
  // it stops. If the list later grows beyond the count, the steps go on.
  useEffect(() => {
    if (drawnCount >= ids.length) return;
    const drawMore = () => setDrawnCount(drawnCount + CARDS_PER_STEP);
    // Waits for an idle moment, but the timeout makes sure that the cards also come while the page
    // is busy.
    const next = requestIdleCallback(drawMore, { timeout: LONGEST_WAIT });
    // Drops the waiting step when the list is unmounted or its length changes. Otherwise an
    // outdated step could still run beside the new one.
    return () => cancelIdleCallback(next);
  }, [drawnCount, ids.length]);
  // Takes the ids from the top, so the sections fill from first to last. A set keeps the lookup
  // for each of hundreds of cards fast.
  const drawnIds = useMemo(() => new Set(ids.slice(0, drawnCount)), [ids, drawnCount]);
  // Both callbacks keep one identity and call the latest prop. Without this, a parent that passes
  // a new function on each render would make every memoized card render again.
  const select = useEventCallback(onSelectEntry);
  const pin = useEventCallback(onPinEntry);
  // A section out of view is skipped by the browser and reserves an estimated height instead: 10
  // members hold 10 * 76 = 760 pixels, so the scrollbar is about right from the start. The number
  // in the title counts all members, also those not drawn yet.
  return (
    <Box {...list} data-hidden={hidden.join(' ')} sx={style}>
      {grouped.map(({ group, members }) => (
        <section
          key={group}
          aria-label={translate(`lore.sidebar.groups.${group}`)}
          style={{ containIntrinsicBlockSize: `auto ${members.length * ESTIMATED_CARD_HEIGHT}px` }}
        >
          <h2>
            {translate(`lore.sidebar.groups.${group}`)}
            <span>{translate('prompts.masterView.entryCount.label', { smart_count: members.length })}</span>
          </h2>
          {members.map(
            (entry) =>
              drawnIds.has(entry.id) && (
                <LoreEntryCard
                  key={entry.id}
                  entry={entry}
                  isActive={entry.id === activeEntryId}
                  onSelect={select}
                  isTabStop={stopOf(entry.id).tabIndex === 0}
                  showFloaterPin={showFloaterPin}
                  onPinEntry={pin}
                  isFloaterPinned={pinnedEntryIds.includes(entry.id)}
                />
              ),
          )}
        </section>
      ))}
    </Box>
  );
}

/**
 * Makes one rule for each label color, matched by the `data-color` of the card. A card without a
 * color has no such attribute and keeps the plain border. The rules must come after the general
 * button style: the one for `aria-current` is just as specific and sets all border colors, so in
 * the other order the active card would lose its stripe.
 */
const stripesOf = (theme: Theme): Record<string, { borderLeftColor: string }> =>
  Object.fromEntries(
    LABEL_COLORS.map((color) => [
      `.lore-card > button[data-stop][data-color=${color}]`,
      { borderLeftColor: stripeColor(color, theme) },
    ]),
  );

/** The styles for all cards. One sheet is faster than styles on each of hundreds of cards. */
const style: SxProps<Theme> = (theme) => ({
  h2: {
    display: 'flex',
    alignItems: 'baseline',
    m: 0,
    pt: 2,
    pb: 1,
    fontSize: '0.8rem',
    fontWeight: 600,
    color: 'text.secondary',
  },
  'h2 > span': { ml: 'auto', fontWeight: 400 },
  'section:first-of-type h2': { pt: 0 },
  section: { contentVisibility: 'auto' },
  '.lore-card': { display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', pb: 1 },
  '.lore-card > *': { gridArea: '1 / 1' },
  '.lore-card > button[data-stop]': {
    display: 'block',
    width: '100%',
    p: 1.25,
    border: `1px solid ${theme.palette.divider}`,
    borderLeftWidth: 4,
    borderRadius: 1,
    font: `0.875rem/1.43 ${theme.typography.fontFamily}`,
    textAlign: 'left',
    color: 'text.primary',
    background: 'none',
    cursor: 'pointer',
    '&:hover': { backgroundColor: 'action.hover' },
    '&[aria-current]': { borderColor: 'primary.light', backgroundColor: 'action.selected' },
    '&[aria-current] .lore-card-text': { color: 'text.primary' },
    '&:focus-visible': { outlineOffset: -2 },
  },
  ...stripesOf(theme),
  '.lore-card > button.with-pin[data-stop]': { pr: 5.5 },
  '.lore-card > .MuiIconButton-root': { placeSelf: 'start end', m: 0.5 },
  // The button gets a layer of its own only when it is pressed, because layers slow down every key.
  '.lore-card > .MuiIconButton-root:not(:has(> .MuiTouchRipple-root))': { position: 'static' },
  '.lore-card-name': { display: 'flex', alignItems: 'center', gap: 0.75 },
  ...iconStyles(theme.palette),
  '.lore-card-name > :is(b, i)': { fontWeight: 500 },
  '.lore-card-text': { display: 'block', color: 'text.secondary' },
  '.lore-card-tags': { display: 'flex', flexWrap: 'wrap', gap: 0.5, mt: 0.75 },
  '.lore-card-tags > span': {
    maxWidth: '100%',
    px: 0.9,
    borderRadius: 4,
    fontSize: '0.75rem',
    lineHeight: '20px',
    backgroundColor: 'action.selected',
  },
  '.lore-card .long': { overflow: 'hidden', textOverflow: 'ellipsis', whiteSpace: 'nowrap' },
  '&[data-hidden~=description] .lore-card-text': { display: 'none' },
  '&[data-hidden~=details] .lore-card-detail': { display: 'none' },
  '&[data-hidden~=tags] .lore-card-tag': { display: 'none' },
  '&[data-hidden~=details][data-hidden~=tags] .lore-card-tags': { display: 'none' },
  '.lore-card-tags > .lore-card-detail': {
    backgroundColor: 'transparent',
    boxShadow: `inset 0 0 0 1px ${theme.palette.divider}`,
  },
});
