import ExpandLess from '@mui/icons-material/ExpandLess';
import ExpandMore from '@mui/icons-material/ExpandMore';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import { useTheme } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import type { ReactNodeViewProps } from '@tiptap/react';
import { useTranslate } from 'react-admin';
import { BlockContent, BlockDragHandle, BlockFrame, BlockHeader, useBlockCollapse } from './BlockFrame';
import { BeatIcon } from './icons';

/** A beat as an editor shows it by itself; `Beat.configure({ view })` brings another view. */
export function BeatView({ editor, node, getPos, updateAttributes }: ReactNodeViewProps) {
  const translate = useTranslate();
  const { beatBlockBackground } = useTheme().palette.custom;
  const { isCollapsed, foldButton } = useBlockCollapse({ editor, node, getPos, updateAttributes });
  const folding = isCollapsed ? 'editor.beatBlock.showBeat' : 'editor.beatBlock.hideBeat';
  return (
    <BlockFrame borderColor={beatBlockBackground.lighter} backgroundColor={beatBlockBackground.main}>
      <BlockHeader isCollapsed={isCollapsed}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, color: 'text.secondary' }}>
          {editor.isEditable && <BlockDragHandle />}
          <BeatIcon fontSize="small" />
          <Typography variant="subtitle2" component="span">
            {translate('editor.beatBlock.sceneBeat', { context: 'title' })}
          </Typography>
        </Box>
        <Button
          size="small"
          {...foldButton}
          startIcon={isCollapsed ? <ExpandMore /> : <ExpandLess />}
          sx={{ color: 'text.secondary' }}
        >
          {translate(folding, { context: 'action_command' })}
        </Button>
      </BlockHeader>
      <BlockContent isCollapsed={isCollapsed} />
    </BlockFrame>
  );
}
