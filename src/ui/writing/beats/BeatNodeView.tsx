import { Box } from '@mui/material';
import type { ReactNodeViewProps } from '@tiptap/react';
import { useRef } from 'react';
import { BeatView } from '../../editor/BeatView';
import { texts } from '../../i18n';
import { part } from '../../kit/frame/lazy-parts';
import type { BeatControlsProps } from './BeatControls';
import { useNearScreen } from './near-screen';

const BeatControls = part(() => import('./BeatControls'), 'BeatControls');

/** The height of the controls in most beats. It is reserved so that nothing moves when they appear. */
const expectedHeight = 98;

/** A beat in the manuscript, with the controls for writing from it. */
export function BeatNodeView(props: ReactNodeViewProps) {
  const { node, editor, extension } = props;
  const { sceneId } = extension.options;
  const beatId = node.attrs.id;
  return (
    <BeatView {...props}>
      {editor.isEditable && sceneId && beatId && <Controls {...props} sceneId={sceneId} beatId={beatId} />}
    </BeatView>
  );
}

/** The controls are rendered only when the beat comes near the screen. */
function Controls(props: BeatControlsProps) {
  const container = useRef<HTMLDivElement>(null);
  const isNear = useNearScreen(container);
  return (
    <Box ref={container} contentEditable={false} lang={texts.getLocale()} sx={controls}>
      {isNear && <BeatControls {...props} />}
    </Box>
  );
}

const controls = {
  container: 'beat / inline-size',
  '&:empty': { minHeight: expectedHeight },
  fontFamily: 'fontFamily',
  // Other buttons in a block are only as high as its header.
  '& .MuiButtonGroup-root button': { height: 'auto' },
};
