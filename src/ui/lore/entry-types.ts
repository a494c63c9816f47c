import { type LoreAiVisibility, LoreEntryType } from '#shared/records/lore';

export const isLoreEntryType = (type: string | null | undefined): type is LoreEntryType =>
  LoreEntryType.options.some((known) => known === type);

/** The type of an entry; 'other' if it has none. */
export const typeOf = ({ type }: { type?: string | null }) => type || 'other';

export const visibilities: readonly LoreAiVisibility[] = ['visible', 'always', 'manual', 'hidden'];

/** When an entry is sent to models. By default it is when the text mentions it. */
export const visibilityOf = ({ aiVisibility }: { aiVisibility?: string | null }) =>
  visibilities.find((known) => known === aiVisibility) ?? 'visible';
