import type { Editor } from '@tiptap/core';
import type { ComponentType, ReactNode } from 'react';
import type { FancyEditorProps } from '../editor/FancyEditor';
import type { StructureScene } from '../novel/novel-structure';

/** What other areas add to the manuscript, one line each. Nothing shows for a place that is empty. */

/** Around the toolbar and the text, outermost first. */
export const manuscriptProviders: ComponentType<{ children: ReactNode }>[] = [];

/** Beside the text: notices, listeners, controllers. */
export const manuscriptFixtures: ComponentType<{ novelId: string }>[] = [];

/** In the toolbar, before the button of the novel's revisions. */
export const toolbarButtons: ComponentType[] = [];

export interface ScenePartProps {
  scene: StructureScene;
  editor: Editor | null;
}

/** Below a scene's text, in its card. */
export const sceneParts: ComponentType<ScenePartProps>[] = [];

const noProps: Partial<FancyEditorProps> = {};

/** More properties of a scene's editor, such as the view of beats or the findings of checks. */
export const useSceneEditorProps = (_scene: StructureScene): Partial<FancyEditorProps> => noProps;

/** Told after a scene's text was stored. */
export const afterSceneSaved: ((sceneId: string) => void)[] = [];
