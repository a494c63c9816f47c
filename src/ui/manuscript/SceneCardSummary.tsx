import type { ReactNode } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import type { StructureScene } from '../novel/novel-structure';
import { SceneLabelChips } from '../novel/SceneLabels';
import { SceneLoreChips } from '../novel/SceneLore';
import { bridge } from '../shell/bridge';
import { SceneSummary } from './SceneSummary';

interface SceneCardSummaryProps {
  scene: StructureScene;
  novelId: string;
  onLabelChange?: () => void;
  onLoreChange?: () => void;
  labelMenu?: ReactNode;
  loreMenu?: ReactNode;
  actionsMenu?: ReactNode;
  isSummaryGenerating?: boolean;
  isSummarySyncing?: boolean;
  /** The scene's place in the novel, for find. */
  searchOrderIndex?: number;
}

/** What a scene is about: its summary, its labels and the lore linked to it, with the menus that change them. */
export function SceneCardSummary(props: SceneCardSummaryProps) {
  const { scene, novelId, onLabelChange, onLoreChange, searchOrderIndex, ...summary } = props;
  const translate = useTranslate();
  const notify = useNotify();
  const remove = async (request: Promise<unknown>, onRemoved: (() => void) | undefined, failure: string) => {
    try {
      await request;
      onRemoved?.();
    } catch {
      notify(translate(failure), { type: 'error' });
    }
  };
  const hasChips = scene.labels.length + scene.manuallyAddedLoreEntryIds.length > 0;
  return (
    <>
      <SceneSummary scene={scene} orderIndex={searchOrderIndex} {...summary} />
      {hasChips && (
        <div className="scene-chips">
          <SceneLabelChips
            labels={scene.labels}
            handleDeleteLabel={(labelId) =>
              remove(
                bridge.scenesToLabels.delete(`${scene.id}:${labelId}`),
                onLabelChange,
                'novels.sceneCard.labels.removeError',
              )
            }
          />
          <SceneLoreChips
            novelId={novelId}
            assignedEntryIds={scene.manuallyAddedLoreEntryIds}
            handleDeleteEntry={(entryId) =>
              remove(
                bridge.scenesToLoreEntries.delete(`${scene.id}:${entryId}`),
                onLoreChange,
                'novels.sceneCard.lore.unassignError',
              )
            }
          />
        </div>
      )}
      <div className="scene-menus">
        {props.actionsMenu}
        {props.labelMenu}
        {props.loreMenu}
      </div>
    </>
  );
}
