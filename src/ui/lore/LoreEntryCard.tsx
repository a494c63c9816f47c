import AllInclusive from '@mui/icons-material/AllInclusive';
import PanTool from '@mui/icons-material/PanToolOutlined';
import PushPin from '@mui/icons-material/PushPin';
import PushPinOutlined from '@mui/icons-material/PushPinOutlined';
import VisibilityOff from '@mui/icons-material/VisibilityOffOutlined';
import Visibility from '@mui/icons-material/VisibilityOutlined';
import { IconButton } from '@mui/material';
import { memo } from 'react';
import type { LoreEntryOutline } from '#shared/records/lore';
import { useTexts } from '../i18n/use-texts';
import { keepFocus } from '../kit/bars/keep-focus';
import { loreEntryTypeIcon } from '../novel/entry-type-icon';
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

const PREVIEW_CHARACTERS = 80;

const visibilityIcons = { visible: Visibility, always: AllInclusive, manual: PanTool, hidden: VisibilityOff };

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
  const shownName = name || translate('lore.entryDetail.unnamedEntry');
  const tabIndex = isTabStop ? 0 : -1;
  const TypeIcon = loreEntryTypeIcon(type);
  const visibility = visibilityOf(entry);
  const VisibilityIcon = visibilityIcons[visibility];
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
          <TypeIcon />
          {name ? <b>{name}</b> : <i>{shownName}</i>}
          <VisibilityIcon titleAccess={translate(`lore.entryDetail.tabTracking.${visibility}`)} />
        </span>
        {description && <span className="lore-card-text">{description.slice(0, PREVIEW_CHARACTERS)}</span>}
        {tags.length + shownDetails.length > 0 && (
          <span className="lore-card-tags">
            {shownDetails.map(({ fieldId, value }) => (
              <span key={fieldId} className="lore-card-detail">
                {value}
              </span>
            ))}
            {tags.map((tag) => (
              <span key={tag} className="lore-card-tag">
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
          onMouseDown={keepFocus}
          onClick={() => onPinEntry(entry)}
        >
          {isFloaterPinned ? <PushPin fontSize="small" /> : <PushPinOutlined fontSize="small" />}
        </IconButton>
      )}
    </div>
  );
});
