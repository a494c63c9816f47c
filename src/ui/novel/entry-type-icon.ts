/*
 * Maps the type of a lore entry to its icon.
 */
import AutoStories from '@mui/icons-material/AutoStories';
import Category from '@mui/icons-material/Category';
import Label from '@mui/icons-material/Label';
import Person from '@mui/icons-material/Person';
import Place from '@mui/icons-material/Place';
import Timeline from '@mui/icons-material/Timeline';
import type SvgIcon from '@mui/material/SvgIcon';
import type { LoreEntryType } from '#shared/records/lore';

/**
 * The `Record` makes the compiler demand an icon for each type.
 */
const icons: Record<LoreEntryType, typeof SvgIcon> = {
  character: Person,
  location: Place,
  object: Category,
  lore: AutoStories,
  subplot: Timeline,
  other: Label,
};

/**
 * The cast checks nothing at run time, so null, undefined and unknown types fall back to `Label`.
 */
export const loreEntryTypeIcon = (type: string | null | undefined): typeof SvgIcon =>
  icons[type as LoreEntryType] ?? Label;
