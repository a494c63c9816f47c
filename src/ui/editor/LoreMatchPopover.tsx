import Box from '@mui/material/Box';
import Chip from '@mui/material/Chip';
import Paper from '@mui/material/Paper';
import Popper, { type PopperProps } from '@mui/material/Popper';
import Typography from '@mui/material/Typography';
import type { Editor } from '@tiptap/core';
import { type MouseEvent, useEffect, useMemo, useRef, useState } from 'react';
import { richTextToPlainText } from '#shared/documents/index';
import type { LoreEntry } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { isModifier } from '../kit/keys/input';
import { useWindowListeners } from '../kit/window-events';
import { loreEntryTypeIcon } from '../novel/entry-type-icon';
import {
  elementRect,
  isUsableRect,
  placePopoverAvoiding,
  type Rect,
  rectAt,
  visibleElementRect,
} from './popover-placement';

export type LoreEntryOfMatch = Pick<
  LoreEntry,
  'id' | 'name' | 'aliases' | 'aiVisibility' | 'updatedAt' | 'type' | 'description' | 'tags'
>;

interface LoreMatch {
  entryId: string;
  /** The position of the highlight when it was made. Together with the entry it identifies the match. */
  from: string | undefined;
  to: string | undefined;
}

interface OpenLoreMatch extends LoreMatch {
  entry: LoreEntryOfMatch;
  anchorElement: Element;
  anchorRect: Rect | null;
}

/** Opens the card of a lore entry for a click on its name, and closes it with the next key or the next press elsewhere. */
export function useLorePopover(loreEntries: readonly LoreEntryOfMatch[]) {
  const [match, setMatch] = useState<OpenLoreMatch | null>(null);
  const close = () => setMatch(null);
  const listeners = {
    mousedown({ target }: Event) {
      const pressed = matchElementAt(target);
      if (!pressed || !match || !isSameMatch(readMatch(pressed), match)) close();
    },
    // The card would cover the lines that the writer types. Escape closes only the card, and no dialog or panel around it.
    keydown(event: KeyboardEvent) {
      if (!isModifier(event)) close();
      return event.key === 'Escape';
    },
  };
  useWindowListeners(listeners, { isOn: match !== null, capture: true });
  const openAt = ({ target }: MouseEvent) => {
    const anchorElement = matchElementAt(target);
    if (!anchorElement) return;
    const clicked = readMatch(anchorElement);
    const entry = loreEntries.find(({ id }) => id === clicked.entryId);
    if (!entry) return;
    if (match && isSameMatch(clicked, match)) close();
    else setMatch({ ...clicked, entry, anchorElement, anchorRect: elementRect(anchorElement) });
  };
  return { match, openAt };
}

const matchElementAt = (target: EventTarget | null): HTMLElement | null =>
  target instanceof Element ? target.closest<HTMLElement>('.lore-match[data-lore-entry-id]') : null;

const readMatch = ({ dataset }: HTMLElement): LoreMatch => ({
  entryId: dataset.loreEntryId ?? '',
  from: dataset.loreFrom,
  to: dataset.loreTo,
});

const isSameMatch = (one: LoreMatch, other: LoreMatch) =>
  one.entryId === other.entryId && one.from === other.from && one.to === other.to;

interface LorePopoverProps {
  editor: Editor;
  match: OpenLoreMatch;
}

/** The card below the clicked name, clear of a popover of the writing checks that the same click has opened. */
export function LorePopover({ editor, match }: LorePopoverProps) {
  const popper = useRef<{ update: () => Promise<unknown> }>(null);
  /** The size of the card, estimated until it has been drawn. */
  const size = useRef({ width: 320, height: 170 });
  const anchor = useMemo(
    () => ({
      contextElement: editor.view.dom,
      getBoundingClientRect: () => {
        const { x, y, width, height } = referenceRect(editor, match, size);
        return new DOMRect(x, y, width, height);
      },
    }),
    [editor, match],
  );
  usePlacementPasses(() => void popper.current?.update());
  return (
    <Popper
      open
      popperRef={popper as PopperProps['popperRef']}
      anchorEl={anchor}
      placement="bottom-start"
      sx={{ zIndex: 'tooltip', pointerEvents: 'none' }}
    >
      <LoreMatchPopover entry={match.entry} />
    </Popper>
  );
}

const findCard = () => document.querySelector('[data-testid="lore-match-popover"]');
const findObstacle = () => document.querySelector('[data-testid="writing-check-popover-surface"]');

function referenceRect(
  editor: Editor,
  match: OpenLoreMatch,
  size: { current: { width: number; height: number } },
) {
  const anchorRect = anchorRectOf(editor, match);
  const obstacleRect = visibleElementRect(findObstacle());
  if (!anchorRect) return rectAt(0, 0, 0, 0);
  if (!obstacleRect) return anchorRect;
  const cardRect = visibleElementRect(findCard());
  if (cardRect) size.current = cardRect;
  const { width, height } = size.current;
  const popupRect = rectAt(anchorRect.left, anchorRect.bottom, width, height);
  const viewport = { width: window.innerWidth, height: window.innerHeight };
  return placePopoverAvoiding({ anchorRect, popupRect, obstacleRect, viewport });
}

/**
 * The place of the clicked name. When the text is drawn again, its element is replaced by that of the same match, or
 * else of the same entry.
 */
function anchorRectOf(
  editor: Editor,
  { entryId, from, to, anchorElement, anchorRect }: OpenLoreMatch,
): Rect | null {
  const ofEntry = `.lore-match[data-lore-entry-id="${CSS.escape(entryId)}"]`;
  const candidates = [
    anchorElement.isConnected ? anchorElement : null,
    editor.view.dom.querySelector(`${ofEntry}[data-lore-from="${from}"][data-lore-to="${to}"]`),
    editor.view.dom.querySelector(ofEntry),
  ];
  return candidates.map(elementRect).find(isUsableRect) ?? anchorRect;
}

/** The numbers of frames in which the card is placed again: alone, and beside another popover. */
const passes = 3;
const passesForBoth = 8;

/** Places the card again after a click, scroll or resize, until it and the other popover have settled. */
function usePlacementPasses(place: () => void) {
  const frame = useRef(0);
  const run = (pass: number) => {
    frame.current = 0;
    place();
    const hasBoth = visibleElementRect(findObstacle()) && visibleElementRect(findCard());
    if (pass < (hasBoth ? passesForBoth : passes)) frame.current = requestAnimationFrame(() => run(pass + 1));
  };
  const trigger = () => {
    frame.current ||= requestAnimationFrame(() => run(0));
  };
  useWindowListeners({ resize: trigger, scroll: trigger, click: trigger }, { capture: true });
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs when the card opens
  useEffect(() => {
    trigger();
    return () => cancelAnimationFrame(frame.current);
  }, []);
}

function LoreMatchPopover({ entry }: { entry: LoreEntryOfMatch }) {
  const translate = useTexts();
  const TypeIcon = loreEntryTypeIcon(entry.type);
  const description = richTextToPlainText(entry.description).replace(/[\r\n]+/g, ' ');
  return (
    <Paper
      elevation={4}
      data-testid="lore-match-popover"
      sx={{ padding: 1.5, minWidth: 300, maxWidth: 320, minHeight: 70 }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <TypeIcon fontSize="large" />
        <Typography variant="subtitle1" noWrap>
          {entry.name || translate('lore.unnamedEntry')}
        </Typography>
      </Box>
      {description && (
        <Typography variant="body2" color="text.secondary" sx={{ fontStyle: 'italic', mt: 1 }}>
          {description.slice(0, 120)}...
        </Typography>
      )}
      {!!entry.tags?.length && (
        <Box sx={{ display: 'flex', flexWrap: 'wrap', gap: 0.5, mt: 1 }}>
          {entry.tags.slice(0, 5).map((tag) => (
            <Chip key={tag} label={tag} size="small" />
          ))}
        </Box>
      )}
    </Paper>
  );
}
