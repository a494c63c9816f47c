import type { Editor } from '@tiptap/core';
import { part } from '../../kit/frame/lazy-parts';
import type { RewriteTarget } from '../../kit/window-events';
import type { ScenePartProps } from '../../novel/SceneSurroundings';
import { useRewriting } from './use-rewriting';

const RewriteDialog = part(() => import('./RewriteDialog'), 'RewriteDialog');
const RewriteProgressPanel = part(() => import('./RewriteProgressPanel'), 'RewriteProgressPanel');

interface RewritingProps {
  editor: Editor | null;
  target: RewriteTarget;
  /** The name of the text, when it is not a scene. */
  label?: string;
}

/** Lets models rewrite a text. This component belongs below the text's editor. */
export function Rewriting(props: RewritingProps) {
  const { key, dialogRequest, pass, start, closeDialog, ...actions } = useRewriting(props);
  return (
    <>
      {pass && <RewriteProgressPanel {...actions} runKey={key} pass={pass} />}
      {dialogRequest && <RewriteDialog request={dialogRequest} start={start} closeDialog={closeDialog} />}
    </>
  );
}

export const SceneRewriting = ({ scene: { id }, editor }: ScenePartProps) => (
  <Rewriting editor={editor} target={{ type: 'scene', id }} />
);
