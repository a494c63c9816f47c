import type { ReactNode } from 'react';
import { useNotify, useTranslate } from 'react-admin';
import { bridge } from '../kit/bridge';
import type { StructureScene } from '../novel/novel-structure';
import { SceneLabelChips, SceneLabelMenu } from '../novel/SceneLabels';
import { SceneLoreChips, SceneLoreMenu } from '../novel/SceneLore';
import { SceneSummary } from './SceneSummary';

interface SceneCardSummaryProps {
  scene: StructureScene;
  novelId: string;
  /** Called after the scene's labels or its lore have changed. */
  onChanged: () => void;
  /** For who hears the page. */
  sceneName: string;
  actionsMenu?: ReactNode;
  /** The scene's place in the novel, for find. */
  searchOrderIndex?: number;
}

/** What a scene is about: its summary, its labels and the lore linked to it, with the menus that change them. */
export function SceneCardSummary(props: SceneCardSummaryProps) {
  const { scene, novelId, onChanged, actionsMenu, searchOrderIndex, sceneName } = props;
  const translate = useTranslate();
  const notify = useNotify();
  const remove = async (request: Promise<unknown>, failure: string) => {
    try {
      await request;
      onChanged();
    } catch {
      notify(translate(failure), { type: 'error' });
    }
  };
  const hasChips = scene.labels.length + scene.manuallyAddedLoreEntryIds.length > 0;
  return (
    <>
      <SceneSummary scene={scene} sceneName={sceneName} orderIndex={searchOrderIndex} />
      {hasChips && (
        <div className="scene-chips">
          <SceneLabelChips
            labels={scene.labels}
            handleDeleteLabel={(labelId) =>
              remove(
                bridge.scenesToLabels.delete(`${scene.id}:${labelId}`),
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
                'novels.sceneCard.lore.unassignError',
              )
            }
          />
        </div>
      )}
      <div className="scene-menus">
        {actionsMenu}
        <SceneLabelMenu
          sceneId={scene.id}
          assignedLabels={scene.labels}
          onLabelChange={onChanged}
          novelId={novelId}
        />
        <SceneLoreMenu
          sceneId={scene.id}
          assignedEntryIds={new Set(scene.manuallyAddedLoreEntryIds)}
          onEntryChange={onChanged}
          novelId={novelId}
        />
      </div>
    </>
  );
}
