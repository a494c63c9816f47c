import { Box } from '@mui/material';
import type { ReactNodeViewProps } from '@tiptap/react';
import { useRef } from 'react';
import { BeatView } from '../../editor/BeatView';
import { texts } from '../../i18n';
import { keepFocus } from '../../kit/bars/keep-focus';
import { part } from '../../kit/parts';
import type { BeatControlsProps } from './BeatControls';
import { useNearScreen } from './near-screen';

const BeatControls = part(() => import('./BeatControls'), 'BeatControls');

/** As high as the controls of most beats: nothing moves when they come. */
const expectedHeight = 98;

/** A beat in the manuscript, with all that turns it into prose. */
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

/** They come once the writer is near. */
function Controls(props: BeatControlsProps) {
  const place = useRef<HTMLDivElement>(null);
  const isNear = useNearScreen(place);
  return (
    <Box ref={place} contentEditable={false} lang={texts.getLocale()} onMouseDown={keepFocus} sx={controls}>
      {isNear && <BeatControls {...props} />}
    </Box>
  );
}

const controls = {
  container: 'beat / inline-size',
  '&:empty': { minHeight: expectedHeight },
  fontFamily: 'fontFamily',
  // Elsewhere in a block they are as low as its header.
  '& .MuiButtonGroup-root button': { height: 'auto' },
};
