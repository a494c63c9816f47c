/*
 * Lists the types of custom details with the name key and icon of each, and looks up an icon by
 * type. The order of the list is the order in which a caller that maps over it shows the types.
 */
import ArrowDropDownCircle from '@mui/icons-material/ArrowDropDownCircleOutlined';
import LinkIcon from '@mui/icons-material/Link';
import Notes from '@mui/icons-material/Notes';
import ShortText from '@mui/icons-material/ShortText';
import type SvgIcon from '@mui/material/SvgIcon';
import type { LoreFieldType } from '#shared/records/lore';

interface DetailType {
  type: LoreFieldType;
  /** The last part of the name's key. */
  name: string;
  icon: typeof SvgIcon;
}

/** The types of custom details. */
export const detailTypes: readonly DetailType[] = [
  { type: 'text', name: 'text', icon: Notes },
  { type: 'line', name: 'line', icon: ShortText },
  { type: 'dropdown', name: 'dropdown', icon: ArrowDropDownCircle },
  { type: 'lore_reference', name: 'loreReference', icon: LinkIcon },
];

/**
 * Accepts any string, and an unknown type gets the same icon as "line".
 */
export const detailTypeIcon = (type: string): typeof SvgIcon =>
  detailTypes.find((known) => known.type === type)?.icon ?? ShortText;
