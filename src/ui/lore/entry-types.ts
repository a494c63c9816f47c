import type { LoreAiVisibility, LoreEntryType } from '#shared/records/lore';

/** In the order in which they are offered and shown. */
export const loreEntryTypes: readonly LoreEntryType[] = [
  'character',
  'location',
  'object',
  'lore',
  'subplot',
  'other',
];

/** The keys of what one entry of each type is called, and several. */
export const typeNames: Record<LoreEntryType, string> = {
  character: 'lore.sidebar.entryTypes.character',
  location: 'lore.sidebar.entryTypes.location',
  object: 'lore.sidebar.entryTypes.object',
  lore: 'lore.sidebar.entryTypes.world',
  subplot: 'lore.sidebar.entryTypes.subplot',
  other: 'lore.sidebar.entryTypes.other',
};

export const isLoreEntryType = (type: string | null | undefined): type is LoreEntryType =>
  loreEntryTypes.some((known) => known === type);

/** An entry that nobody has given a type is something else. */
export const typeOf = ({ type }: { type?: string | null }) => type || 'other';

export const visibilities: readonly LoreAiVisibility[] = ['visible', 'always', 'manual', 'hidden'];

/** When the AI hears of an entry: whenever it is named, unless the writer has said something else. */
export const visibilityOf = ({ aiVisibility }: { aiVisibility?: string | null }) =>
  visibilities.find((known) => known === aiVisibility) ?? 'visible';
