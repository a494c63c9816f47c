import type { LoreEntry } from '#shared/records/lore';
import type {
  FloaterMode,
  FloaterSettings,
  FloaterView,
  LoreFloaterSetting,
} from '#shared/records/preferences';
import { texts } from '../i18n';
import { entryInitials } from '../lore/entry-initials';
import type { Position } from './bubbles';
import type { FloaterSide } from './layout';

/** A lore entry pinned over the manuscript. */
export interface OverlayFloater {
  /** Lives only as long as the page. */
  id: string;
  sourceId?: string;
  initials: string;
  label?: string;
  /** None until it was read. */
  entry?: LoreEntry;
  x: number;
  y: number;
  /** Where the writer has it. In a window that has no room there it stands elsewhere for the time being. */
  home?: Position;
  mode: FloaterMode;
  view: FloaterView;
  characterChatConversationId?: string;
  /** The writer has opened the chat; its card may begin a conversation. */
  allowChatCreate: boolean;
  compactSide?: FloaterSide;
  extendedWidth?: number;
  extendedHeight?: number;
}

export const unnamedEntry = () => texts.translate('lore.unnamedEntry');

/** One setting for each entry, or null when nothing is pinned. */
export function serializeFloaterSettings(floaters: readonly OverlayFloater[]): FloaterSettings | null {
  const settings = new Map<string, LoreFloaterSetting>();
  for (const { sourceId, x, y, home = { x, y }, mode, view, ...rest } of floaters) {
    if (!sourceId) continue;
    settings.set(sourceId, {
      sourceId,
      ...home,
      mode,
      view,
      characterChatConversationId: rest.characterChatConversationId ?? null,
      compactSide: rest.compactSide ?? null,
      extendedWidth: rest.extendedWidth ?? null,
      extendedHeight: rest.extendedHeight ?? null,
    });
  }
  return settings.size ? { loreFloaters: [...settings.values()] } : null;
}

/** Fills a floater from its entry; null when not even initials can stand for it. */
export function hydrateFloater(entry: LoreEntry, floater: OverlayFloater): OverlayFloater | null {
  const initials = normalizeInitials(entryInitials(entry.name, unnamedEntry()));
  if (!initials) return null;
  return {
    ...floater,
    initials,
    label: entry.name?.trim() || unnamedEntry(),
    entry,
    characterChatConversationId: floater.characterChatConversationId?.trim() || undefined,
  };
}

export const normalizeInitials = (text: string) =>
  [...text.toUpperCase().replace(/[^\p{L}\d]/gu, '')].slice(0, 3).join('');

/** A type that the program has no word for is shown as it is called: "magic_system" reads "Magic System". */
export function loreEntryTypeLabel(type: string | null | undefined): string {
  const name = type?.trim() || 'unknown';
  const parts = name.split('_').map((part) => part.charAt(0).toUpperCase() + part.slice(1));
  return texts.translate(`floaters.types.${name}`, { _: parts.join(' ') });
}

export const hasFloaterLabel = ({ label }: OverlayFloater) => Boolean(label?.trim());

export const hasFloaterPreview = ({ sourceId, entry }: OverlayFloater) => Boolean(sourceId && entry);

/** Not with somebody whom the writer keeps from the AI. */
export function canChatWithCharacter(floater: OverlayFloater): boolean {
  const { entry } = floater;
  return (
    hasFloaterPreview(floater) &&
    entry?.type === 'character' &&
    entry.aiVisibility !== 'hidden' &&
    entry.state === 'active'
  );
}

/** Equal exactly when novel and settings are. */
export const floaterStateKey = (novelId: string | null | undefined, settings: FloaterSettings | null) =>
  `${novelId ?? ''}:${JSON.stringify(settings)}`;
