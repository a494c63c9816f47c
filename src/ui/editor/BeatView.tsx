/*
 * Draws a beat as a framed block with a header and editable text. Whether it is folded is an
 * attribute of the node, so folding changes the document, and the view draws the result without a
 * state of its own. Dragging and deleting are offered only in an editable editor, while the fold
 * button is there in both cases.
 */
import DeleteOutline from '@mui/icons-material/DeleteOutline';
import ExpandLess from '@mui/icons-material/ExpandLess';
import ExpandMore from '@mui/icons-material/ExpandMore';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import { useTheme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import type { ReactNodeViewProps } from '@tiptap/react';
import type { ReactNode } from 'react';
import { useTexts } from '../i18n/use-texts';
import { BlockContent, BlockDragHandle, BlockFrame, BlockHeader, useBlockCollapse } from './BlockFrame';
import { deleteBlock } from './block-actions';
import { BeatIcon } from './icons';

/** The default view of a beat. `Beat.configure({ view })` replaces it. */
export function BeatView({
  editor,
  node,
  getPos,
  updateAttributes,
  children,
}: ReactNodeViewProps & { children?: ReactNode }) {
  const text = useTexts('editor.beatBlock');
  const { beatBlockBackground } = useTheme().palette.custom;
  // Folding treats the two parts of the body differently. The text stays mounted and is only
  // hidden, but the children are taken out of the tree, so they lose their local state and start
  // afresh when the beat is unfolded.
  const { isCollapsed, fold } = useBlockCollapse({ node, updateAttributes });
  // Names what a click will do, not the present state. A folded beat gives 'showBeat', and the
  // button then looks up 'showBeat_action_command'.
  const folding = isCollapsed ? 'showBeat' : 'hideBeat';
  // The delete button has only an icon, so this text is its name for screen readers.
  const deletion = text('deleteBeat_action_command');
  return (
    <BlockFrame
      id={node.attrs.id}
      borderColor={beatBlockBackground.lighter}
      backgroundColor={beatBlockBackground.main}
    >
      <BlockHeader isCollapsed={isCollapsed} sx={{ flexWrap: 'wrap' }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, color: 'text.secondary' }}>
          {editor.isEditable && <BlockDragHandle editor={editor} getPos={getPos} />}
          <BeatIcon fontSize="small" />
          <Typography variant="subtitle2" component="span">
            {text('sceneBeat_title')}
          </Typography>
        </Box>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, color: 'text.secondary' }}>
          <Button
            size="small"
            color="inherit"
            onClick={fold}
            startIcon={isCollapsed ? <ExpandMore /> : <ExpandLess />}
          >
            {text(`${folding}_action_command`)}
          </Button>
          {editor.isEditable && (
            <IconButton
              size="small"
              color="inherit"
              aria-label={deletion}
              onClick={() => deleteBlock(editor, getPos())}
            >
              <DeleteOutline fontSize="small" />
            </IconButton>
          )}
        </Box>
      </BlockHeader>
      <BlockContent isCollapsed={isCollapsed} />
      {!isCollapsed && children}
    </BlockFrame>
  );
}
