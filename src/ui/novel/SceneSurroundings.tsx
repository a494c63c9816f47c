import type { Editor } from '@tiptap/core';
import { type ReactNode, useLayoutEffect, useMemo, useState } from 'react';
import type { LoreEntryOutline } from '#shared/records/lore';
import type { SpellcheckSettings } from '#shared/records/textcheck';
import { useNovelPreferences } from '../kit/records/novel-preferences';
import { createRequiredContext } from '../kit/required-context';
import { Store } from '../kit/store';
import { useMarkedLore } from './lore-of-novel';
import type { StructureScene } from './novel-structure';

/** The properties of a part below the text of a scene. The editor is null until it is ready. */
export interface ScenePartProps {
  scene: StructureScene;
  editor: Editor | null;
}

interface SceneSurroundings {
  novelId: string;
  loreEntries: Store<readonly LoreEntryOutline[]>;
  spellcheckSettings: SpellcheckSettings | null;
}

export const [SceneSurroundingsContext, useSceneSurroundings] = createRequiredContext<SceneSurroundings>(
  'useSceneSurroundings must be used within a SceneSurroundingsProvider',
);

/** Provides all scenes of a novel with its lore and the settings of the writing checks, which are read only once. */
export function SceneSurroundingsProvider({ novelId, children }: { novelId: string; children: ReactNode }) {
  const marked = useMarkedLore(novelId);
  const [loreEntries] = useState(() => new Store(marked));
  useLayoutEffect(() => loreEntries.set(marked), [loreEntries, marked]);
  const spellcheckSettings = useNovelPreferences(novelId).preferences?.spellcheckSettings ?? null;
  const value = useMemo(
    () => ({ novelId, loreEntries, spellcheckSettings }),
    [novelId, loreEntries, spellcheckSettings],
  );
  return <SceneSurroundingsContext value={value}>{children}</SceneSurroundingsContext>;
}
