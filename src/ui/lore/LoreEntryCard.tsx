/*
 * Draws one lore entry as a button with its name, type and visibility, followed by a text preview,
 * details and tags where the entry has them. The pin is a second button beside the first and not
 * inside it, because HTML does not allow a button within a button. The card is memoized, so a
 * render of the list reaches it only when a prop has a new identity. The list must therefore pass
 * stable callbacks and keep the objects of unchanged entries.
 */
import { IconButton } from '@mui/material';
import { memo } from 'react';
import type { LoreEntryOutline } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { visibilityOf } from './entry-types';

interface LoreEntryCardProps {
  entry: LoreEntryOutline;
  isActive: boolean;
  onSelect: (id: string) => void;
  /** Whether the Tab key reaches this card. The arrow keys reach every card. */
  isTabStop: boolean;
  showFloaterPin: boolean;
  onPinEntry: (entry: LoreEntryOutline) => void;
  isFloaterPinned: boolean;
}

/**
 * Cuts the preview before it reaches the page, so a description of 500 characters puts only its
 * first 80 into the DOM. The class is still chosen from the full text.
 */
const PREVIEW_CHARACTERS = 80;
/** A long text may need an ellipsis, whose layout slows down every key. A short text always fits and needs none. */
const lengthOf = (text: string) => (text.length > 20 ? 'long' : 'short');

/** One card of the list. There may be hundreds, so their styles are in one sheet in `LoreEntryGroupedList`. */
export const LoreEntryCard = memo(function LoreEntryCard({
  entry,
  isActive,
  onSelect,
  isTabStop,
  showFloaterPin,
  onPinEntry,
  isFloaterPinned,
}: LoreEntryCardProps) {
  const translate = useTexts();
  const { id, name, type, color, description, tags, shownDetails } = entry;
  // An empty name falls back to the translated text, which is shown in italics and also read out
  // in the labels of both buttons.
  const shownName = name || translate('lore.entryDetail.unnamedEntry');
  // The card and its pin share this value, so the Tab key reaches both or neither.
  const tabIndex = isTabStop ? 0 : -1;
  const visibility = visibilityOf(entry);
  // Names what a click will do, not the present state. It completes the text keys, so a pinned
  // entry uses `lore.sidebar.buttons.unpin` and `lore.sidebar.buttons.unpinAria`.
  const pin = isFloaterPinned ? 'unpin' : 'pin';
  return (
    <div className="lore-card">
      <button
        type="button"
        data-stop={id}
        tabIndex={tabIndex}
        aria-label={translate('lore.sidebar.cardAria', { name: shownName })}
        aria-current={isActive || undefined}
        onClick={() => onSelect(id)}
        className={showFloaterPin ? 'with-pin' : undefined}
        data-color={color ?? undefined}
      >
        <span className="lore-card-name">
          <span className="lore-card-type" data-type={type} />
          {name ? <b className={lengthOf(name)}>{name}</b> : <i>{shownName}</i>}
          <span
            className="lore-card-visibility"
            data-visibility={visibility}
            title={translate(`lore.entryDetail.tabTracking.${visibility}`)}
          />
        </span>
        {description && (
          <span className={`lore-card-text ${lengthOf(description)}`}>
            {description.slice(0, PREVIEW_CHARACTERS)}
          </span>
        )}
        {tags.length + shownDetails.length > 0 && (
          <span className="lore-card-tags">
            {shownDetails.map(({ fieldId, value }) => (
              <span key={fieldId} className={`lore-card-detail ${lengthOf(value)}`}>
                {value}
              </span>
            ))}
            {tags.map((tag) => (
              <span key={tag} className={`lore-card-tag ${lengthOf(tag)}`}>
                {tag}
              </span>
            ))}
          </span>
        )}
      </button>
      {showFloaterPin && (
        <IconButton
          size="small"
          tabIndex={tabIndex}
          title={translate(`lore.sidebar.buttons.${pin}`)}
          aria-label={translate(`lore.sidebar.buttons.${pin}Aria`, { name: shownName })}
          aria-pressed={isFloaterPinned}
          onClick={() => onPinEntry(entry)}
        >
          <span className="lore-card-pin" />
        </IconButton>
      )}
    </div>
  );
});
