import type { LoreEntry } from '#shared/records/lore';
import { type FloaterSettings, LoreFloaterSetting } from '#shared/records/preferences';
import { texts } from '../i18n';
import { entryInitials } from '../lore/entry-initials';
import type { Position } from './bubbles';

/** A lore entry pinned over the manuscript. */
export interface OverlayFloater extends Omit<LoreFloaterSetting, 'sourceId'> {
  /** Valid for this page only; it is not stored. */
  id: string;
  sourceId?: string;
  initials: string;
  label?: string;
  /** Undefined until the entry is loaded. */
  entry?: LoreEntry;
  /** The position that the writer has chosen. In a smaller window the floater is shown elsewhere for the time being. */
  home?: Position;
  /** Whether the chat card may create a conversation, because the writer has opened it. */
  allowChatCreate: boolean;
}

export const unnamedEntry = () => texts.translate('lore.unnamedEntry');

/** One setting for each entry, or null when nothing is pinned. */
export function serializeFloaterSettings(floaters: readonly OverlayFloater[]): FloaterSettings | null {
  const settings = new Map<string, LoreFloaterSetting>();
  for (const floater of floaters) {
    const { sourceId, home } = floater;
    if (sourceId) settings.set(sourceId, LoreFloaterSetting.parse({ ...floater, ...home }));
  }
  return settings.size ? { loreFloaters: [...settings.values()] } : null;
}

/** Fills in name and initials from the entry. */
export function hydrateFloater(entry: LoreEntry, floater: OverlayFloater): OverlayFloater {
  const initials = normalizeInitials(entryInitials(entry.name, unnamedEntry()));
  return { ...floater, initials, label: entry.name?.trim() || unnamedEntry(), entry };
}

export const normalizeInitials = (text: string) =>
  [...text.toUpperCase().replace(/[^\p{L}\d]/gu, '')].slice(0, 3).join('');

/** Translates the type of an entry. An unknown type is made readable: "magic_system" becomes "Magic System". */
export function loreEntryTypeLabel(type: string | null | undefined): string {
  const name = type?.trim() || 'unknown';
  const parts = name.split('_').map((part) => part.charAt(0).toUpperCase() + part.slice(1));
  return texts.translate(`floaters.types.${name}`, { _: parts.join(' ') });
}

export const hasFloaterLabel = ({ label }: OverlayFloater) => Boolean(label?.trim());

export const hasFloaterPreview = ({ sourceId, entry }: OverlayFloater) => Boolean(sourceId && entry);

/** A character that is hidden from the AI has no chat. */
export function canChatWithCharacter(floater: OverlayFloater): boolean {
  const { entry } = floater;
  return (
    hasFloaterPreview(floater) &&
    entry?.type === 'character' &&
    entry.aiVisibility !== 'hidden' &&
    entry.state === 'active'
  );
}

/** A key for comparisons: it is the same exactly when the novel and the settings are the same. */
export const floaterStateKey = (novelId: string | null | undefined, settings: FloaterSettings | null) =>
  `${novelId ?? ''}:${JSON.stringify(settings)}`;
