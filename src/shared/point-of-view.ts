/** A stored point of view. `type` may be any text, since old values are not in today's list. */
export interface StoredPointOfView {
  type?: string | null;
  /** The lore entry of the point-of-view character. */
  characterId?: string | null;
}

/** The scene's point of view, or the novel's. */
export function effectivePov<Pov extends StoredPointOfView>(
  scenePov: Pov | null | undefined,
  novelPov: Pov | null | undefined,
): Pov | undefined {
  return scenePov ?? novelPov ?? undefined;
}

type LoreNames =
  readonly { id: string; name?: string | null }[] | ReadonlyMap<string, string | null | undefined>;

/** The name of the point-of-view character, or the kind of narration, such as "third person limited". */
export function resolvePointOfViewName(
  pov: StoredPointOfView | null | undefined,
  lore: LoreNames,
): string | undefined {
  const name = pov?.characterId && nameOf(pov.characterId, lore)?.trim();
  return name || pov?.type?.trim().replaceAll('_', ' ') || undefined;
}

function nameOf(id: string, lore: LoreNames): string | null | undefined {
  return lore instanceof Map
    ? lore.get(id)
    : (lore as readonly { id: string; name?: string | null }[]).find((entry) => entry.id === id)?.name;
}
