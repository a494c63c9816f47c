import ArrowDropDown from '@mui/icons-material/ArrowDropDown';
import Redo from '@mui/icons-material/Redo';
import Undo from '@mui/icons-material/Undo';
import { Box, CircularProgress, IconButton, ListItemText, Menu, MenuItem } from '@mui/material';
import { type UIEvent, useEffect, useMemo, useRef, useState } from 'react';
import { useLocaleState } from 'react-admin';
import type { UndoDirection, UndoHistoryEntry } from '#shared/records/undo';
import { useTexts } from '../../i18n/use-texts';
import { inTightBar, noDrag } from '../../kit/bars/WindowTitleBar';
import { bridge } from '../../kit/bridge';
import { Tooltip } from '../../kit/look/Tooltip';
import { useStore } from '../../kit/store';
import { useUndoRedo } from '../../kit/undo/UndoRedoProvider';
import { useLatestNovel } from '../../novel/NovelEditorProvider';
import { historyActionLabel, historyDetails } from './history-labels';
import { usePickEntry } from './use-pick-entry';

/** The buttons for undo and redo, each with a menu of its history. */
export const UndoRedoButtons = () => (
  <Box sx={{ display: 'flex', alignItems: 'center', ...noDrag }}>
    <HistoryControls direction="undo" />
    <HistoryControls direction="redo" />
    <HistoryMenu direction="undo" />
    <HistoryMenu direction="redo" />
  </Box>
);

function HistoryControls({ direction }: { direction: UndoDirection }) {
  const history = useUndoRedo();
  const [canStep, step] =
    direction === 'undo'
      ? [history.canUndo, history.handleUndoRequest]
      : [history.canRedo, history.handleRedoRequest];
  const isUnderWay = history.underWay === direction;
  const text = useTexts('history');
  const menuName = text(`open${direction === 'undo' ? 'Undo' : 'Redo'}Menu_action_command_undo_redo`);
  const Arrow = direction === 'undo' ? Undo : Redo;
  return (
    <>
      <Tooltip title={text(`${direction}_action_command_undo_redo`)}>
        <span>
          <IconButton
            ref={history.menu.buttons[direction]}
            aria-label={text(direction)}
            aria-busy={isUnderWay}
            disabled={!canStep}
            onClick={step}
            sx={{ width: 36, height: 36 }}
          >
            {isUnderWay ? <CircularProgress size={18} /> : <Arrow fontSize="small" />}
          </IconButton>
        </span>
      </Tooltip>
      <IconButton
        aria-label={menuName}
        aria-haspopup="menu"
        onClick={(event) => {
          event.stopPropagation();
          history.openMenu(direction, event.currentTarget);
        }}
        sx={{ width: 28, height: 28, ml: '-4px', [inTightBar]: { display: 'none' } }}
      >
        <ArrowDropDown fontSize="small" />
      </IconButton>
    </>
  );
}

function HistoryMenu({ direction }: { direction: UndoDirection }) {
  const { menu } = useUndoRedo();
  const opened = useStore(menu.opened);
  const anchor = opened?.direction === direction ? opened.anchor : null;
  const newest = useStableEntries(useStore(menu.lists)[direction], anchor);
  const { older, readOn } = useOlder(newest, direction, anchor);
  const entries = [...newest, ...older];
  const translate = useTexts();
  const novelStructure = useLatestNovel().structure.current;
  // A menu may open because of a shortcut. The writer did not ask for it, so clicks outside of it reach the page, also
  // while it closes.
  const [letsClicksPass, setLetsClicksPass] = useState(false);
  if (opened && anchor && letsClicksPass !== opened.isOpenedByKey) setLetsClicksPass(opened.isOpenedByKey);
  const placeAndTime = usePlaceAndTime();
  const pick = usePickEntry();
  // The first entry of this novel, or of the labels and prompts of all novels, gets the focus. A quick Enter must not
  // change another novel.
  const firstHere = entries.find(({ novelId }) => !novelId || novelId === novelStructure?.id);
  return (
    <Menu
      anchorEl={anchor}
      open={Boolean(anchor)}
      onClose={menu.close}
      disableAutoFocusItem
      // Otherwise the list would take the focus from that entry.
      autoFocus={!firstHere}
      anchorOrigin={{ vertical: 'bottom', horizontal: 'left' }}
      sx={{ pointerEvents: letsClicksPass ? 'none' : undefined }}
      slotProps={{
        paper: {
          onScroll: readOn,
          sx: { pointerEvents: anchor ? 'auto' : 'none', maxHeight: 360, minWidth: 320, maxWidth: 480 },
        },
      }}
    >
      {entries.length === 0 && <MenuItem disabled>{translate('history.empty_undo_redo')}</MenuItem>}
      {entries.map((entry) => (
        <MenuItem
          key={entry.id}
          autoFocus={Boolean(anchor) && entry === firstHere}
          onClick={() => pick(entry, direction)}
        >
          <ListItemText
            primary={historyActionLabel(entry, translate, novelStructure)}
            secondary={[...historyDetails(entry, translate, novelStructure), placeAndTime(entry)].join(' • ')}
            slotProps={{
              primary: { variant: 'body2', noWrap: true },
              // The time is at the end of the line, which therefore wraps after a long title.
              secondary: { variant: 'caption', sx: { whiteSpace: 'normal', overflowWrap: 'anywhere' } },
            }}
          />
        </MenuItem>
      ))}
    </Menu>
  );
}

/** Keeps the entries of an open or closing menu as they were, so that none moves away from the pointer. */
function useStableEntries(entries: UndoHistoryEntry[], anchor: HTMLElement | null) {
  const [kept, setKept] = useState({ entries, anchor });
  // The menu may open before the history is read. It is empty then, and nothing in it can move.
  const isFilling = anchor !== null && kept.entries.length === 0 && entries.length > 0;
  if (anchor === kept.anchor && !isFilling) return kept.entries;
  const next = { entries: anchor ? entries : kept.entries, anchor };
  setKept(next);
  return next.entries;
}

/** Loads older entries while the writer scrolls. */
function useOlder(newest: UndoHistoryEntry[], direction: UndoDirection, anchor: HTMLElement | null) {
  const [older, setOlder] = useState<UndoHistoryEntry[]>([]);
  const isReading = useRef(false);
  useEffect(() => {
    if (anchor) setOlder([]);
  }, [anchor]);
  const readOn = async ({ currentTarget }: UIEvent<HTMLElement>) => {
    const { scrollHeight, scrollTop, clientHeight } = currentTarget;
    if (isReading.current || scrollHeight - scrollTop > 3 * clientHeight) return;
    isReading.current = true;
    try {
      const loadedEntries = [...newest, ...older];
      const { data } = await bridge.undoHistory.list({ status: direction, offset: loadedEntries.length });
      // A new step may have been made in the meantime. The offset then returns an entry that is already shown.
      const next = data.filter(({ id }) => !loadedEntries.some((entry) => entry.id === id));
      if (next.length) setOlder([...older, ...next]);
    } finally {
      isReading.current = false;
    }
  };
  return { older, readOn };
}

function usePlaceAndTime() {
  const translate = useTexts();
  const [locale] = useLocaleState();
  // The buttons are drawn again after each save, and making a format takes several milliseconds.
  const format = useMemo(
    () => new Intl.DateTimeFormat(locale, { dateStyle: 'medium', timeStyle: 'short' }),
    [locale],
  );
  const placeOf = ({ entityType, novelLabel }: UndoHistoryEntry) => {
    if (entityType === 'prompt') return translate('history.promptsLabel');
    if (entityType === 'label' || entityType === 'labels') return translate('history.labelsLabel');
    return novelLabel?.trim() || translate('history.unknownNovel');
  };
  return (entry: UndoHistoryEntry) => {
    const time = new Date(entry.createdAt);
    const texts = [placeOf(entry), Number.isNaN(time.getTime()) ? '' : format.format(time)];
    return texts.filter(Boolean).join(' • ');
  };
}
