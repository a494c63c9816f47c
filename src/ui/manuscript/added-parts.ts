import type { ComponentType } from 'react';
import { part } from '../kit/frame/lazy-parts';
import type { ScenePartProps } from '../novel/SceneSurroundings';
import { SceneChecks, SceneCheckUpdates } from '../textcheck/SceneChecks';
import { WritingChecksButton } from '../textcheck/WritingChecksButton';
import { SceneRewriting } from '../writing/rewrite/Rewriting';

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

/** Parts below the text of each scene. */
export const sceneParts: ComponentType<ScenePartProps>[] = [SceneRewriting, SceneChecks];
