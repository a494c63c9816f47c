/** Who tells a scene. Stored values are older than the list of types, so any text is read. */
export interface StoredPointOfView {
  type?: string | null;
  /** The lore entry that sees. */
  characterId?: string | null;
}

/** A scene's own point of view, or else that of its novel. */
export function effectivePov<Pov extends StoredPointOfView>(
  scenePov: Pov | null | undefined,
  novelPov: Pov | null | undefined,
): Pov | undefined {
  return scenePov ?? novelPov ?? undefined;
}

type LoreNames =
  readonly { id: string; name?: string | null }[] | ReadonlyMap<string, string | null | undefined>;

/** The name of the character who sees, or else how it is told: "third person limited". */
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
