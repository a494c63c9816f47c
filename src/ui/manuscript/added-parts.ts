import type { Editor } from '@tiptap/core';
import type { ComponentType } from 'react';
import type { AddedEditorProps } from '../editor/FancyEditor';
import { part } from '../kit/frame/lazy-parts';
import type { StructureScene } from '../novel/novel-structure';
import type { StructureActionsMenuProps } from '../novel/StructureActionsMenu';
import { SceneChecks, SceneCheckUpdates } from '../textcheck/SceneChecks';
import { WritingChecksButton } from '../textcheck/WritingChecksButton';
import { BeatNodeView } from '../writing/beats/BeatNodeView';
import { SceneRewriting } from '../writing/rewrite/Rewriting';
import { useModelActions } from '../writing/summary/scene-actions';

/** The parts that other areas of the program add to the manuscript. */

/** Notices, listeners and controllers of the manuscript. */
export const manuscriptExtras: ComponentType<{ novelId: string }>[] = [
  SceneCheckUpdates,
  part(() => import('../floaters/FloaterOverlaySync'), 'FloaterOverlaySync'),
  part(() => import('../writing/summary/AutoSceneSummary'), 'AutoSceneSummary'),
  part(() => import('../writing/dialogue/DialogueLineController'), 'DialogueLineController'),
];

/** Buttons in the toolbar, before that for the revisions. */
export const toolbarButtons: ComponentType[] = [WritingChecksButton];

export interface ScenePartProps {
  scene: StructureScene;
  editor: Editor | null;
}

/** Parts below the text of each scene. */
export const sceneParts: ComponentType<ScenePartProps>[] = [SceneRewriting, SceneChecks];

/** Hooks for more properties of a scene's editor, such as the view of beats or the findings of checks. */
export const sceneEditorProps: ((scene: StructureScene) => AddedEditorProps)[] = [
  () => ({ beatView: BeatNodeView }),
];

export type AddedSceneActions = Partial<StructureActionsMenuProps>;

/** Hooks for more entries of a scene's actions menu. */
export const sceneActions: ((scene: StructureScene) => AddedSceneActions)[] = [useModelActions];
