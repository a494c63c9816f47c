/*
 * Draws a lore addition inside the text as a framed block with a header and a foldable body. The
 * node supplies the field name for the title and goes with `updateAttributes` to the collapse
 * hook, whose `fold` is called by the arrow button. The drag handle and the delete action find the
 * block through `getPos`.
 */
import ExpandLess from '@mui/icons-material/ExpandLess';
import ExpandMore from '@mui/icons-material/ExpandMore';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import { useTheme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import type { ReactNodeViewProps } from '@tiptap/react';
import { useTexts } from '../i18n/use-texts';
import { BlockContent, BlockDragHandle, BlockFrame, BlockHeader, useBlockCollapse } from './BlockFrame';
import { BlockOptionsMenu } from './BlockOptionsMenu';
import { deleteBlock } from './block-actions';
import { LoreIcon } from './icons';

export function LoreAdditionView({ editor, node, getPos, updateAttributes }: ReactNodeViewProps) {
  const text = useTexts('fancyEditor.loreAddition');
  // `main` fills the block and `lighter` draws its border. `light` colours the buttons, icons and
  // bold title in the header.
  const { main, light, lighter } = useTheme().palette.custom.loreBlockBackground;
  const { isCollapsed, fold } = useBlockCollapse({ node, updateAttributes });
  // The body is rendered in both states and only told whether it is collapsed, so folding does not
  // take it out of this tree.
  return (
    <BlockFrame borderColor={lighter} backgroundColor={main}>
      <BlockHeader
        isCollapsed={isCollapsed}
        sx={{ cursor: 'default', '& button, & svg, & strong': { color: light } }}
      >
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, flex: 1 }}>
          {editor.isEditable && <BlockDragHandle editor={editor} getPos={getPos} />}
          <IconButton size="small" aria-expanded={!isCollapsed} aria-label={text('addTo')} onClick={fold}>
            {isCollapsed ? <ExpandMore fontSize="small" /> : <ExpandLess fontSize="small" />}
          </IconButton>
          <LoreIcon fontSize="small" />
          <Typography variant="button" component="strong" sx={{ fontWeight: 'bold' }}>
            {text('addTo')} {node.attrs.field || 'DESCRIPTION'}
          </Typography>
        </Box>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <Typography variant="caption" color="text.secondary">
            {text('noEntrySelected')}
          </Typography>
          <BlockOptionsMenu
            label={text('delete')}
            items={[
              {
                id: 'delete',
                label: text('delete'),
                color: 'error.main',
                // The position is read at the click, because edits earlier in the text move the
                // block after it was drawn.
                action: () => deleteBlock(editor, getPos()),
              },
            ]}
          />
        </Box>
      </BlockHeader>
      <BlockContent isCollapsed={isCollapsed} />
    </BlockFrame>
  );
}
