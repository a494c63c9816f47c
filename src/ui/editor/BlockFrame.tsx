/*
 * Supplies the parts that block views are put together from, and the folding that they share. A
 * view nests header and content in the frame; the frame is Tiptap's wrapper for a node view, and
 * the content marks where the editor puts the node's own text. The frame turns text selection off
 * and the content turns it on again, which leaves the header out of a selection by mouse.
 */
import DragIndicator from '@mui/icons-material/DragIndicator';
import Box, { type BoxProps } from '@mui/material/Box';
import { NodeViewContent, NodeViewWrapper, type ReactNodeViewProps } from '@tiptap/react';
import type { ReactNode } from 'react';
import { dragBlock } from './drag-between-editors';

interface BlockFrameProps {
  /** The id of the block, by which links find it. */
  id?: string;
  borderColor: string;
  backgroundColor: string;
  /**
   * Sets the thickness too: 2px for a solid border, 1.5px for a dashed one.
   */
  borderStyle?: 'solid' | 'dashed';
  /**
   * Comes after the frame's own styles and so wins over them, as the left margin of a section
   * does.
   */
  sx?: BoxProps['sx'];
  children: ReactNode;
}

/** The frame that beats, sections and lore additions share. */
export function BlockFrame({
  id,
  borderColor,
  backgroundColor,
  borderStyle = 'solid',
  sx,
  children,
}: BlockFrameProps) {
  return (
    <Box
      component={NodeViewWrapper}
      data-id={id}
      sx={[
        {
          margin: '1rem 0',
          border: `${borderStyle === 'solid' ? 2 : 1.5}px ${borderStyle} ${borderColor}`,
          backgroundColor,
          borderRadius: '8px',
          transition: 'border-color 0.3s, background-color 0.3s',
          userSelect: 'none',
          '& button': { height: 28 },
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      {children}
    </Box>
  );
}

interface BlockHeaderProps {
  isCollapsed: boolean;
  sx?: BoxProps['sx'];
  children: ReactNode;
}

/**
 * The header lies inside the editable text, so it is made non-editable to keep typing out of it.
 * When unfolded, data-collapsed is undefined instead of false, and React then leaves the attribute
 * out.
 */
export function BlockHeader({ isCollapsed, sx, children }: BlockHeaderProps) {
  return (
    <Box
      contentEditable={false}
      data-collapsed={isCollapsed || undefined}
      sx={[
        {
          display: 'flex',
          justifyContent: 'space-between',
          alignItems: 'center',
          gap: 1,
          padding: '4px 8px',
          fontFamily: (theme) => theme.typography.fontFamily,
        },
        ...(Array.isArray(sx) ? sx : [sx]),
      ]}
    >
      {children}
    </Box>
  );
}

export const BlockDragHandle = ({ editor, getPos }: Pick<ReactNodeViewProps, 'editor' | 'getPos'>) => (
  <Box
    component="span"
    data-drag-handle
    draggable
    onDragStart={(event) => {
      // The editor library would select the block, and the next letter would replace it.
      event.stopPropagation();
      // The position is asked for when the drag starts, since edits above the block move it. The
      // assertion relies on the block still being in the document.
      dragBlock(event, editor.view, getPos()!);
    }}
    sx={{ display: 'flex', cursor: 'grab' }}
  >
    <DragIndicator fontSize="small" />
  </Box>
);

/** The text of the block. Folding only hides it, because the editor needs its element. */
export const BlockContent = ({ isCollapsed }: { isCollapsed: boolean }) => (
  <Box
    sx={[
      { display: isCollapsed ? 'none' : 'block', padding: '4px 16px 12px', userSelect: 'text' },
      (theme) => ({ color: theme.palette.text.primary }),
    ]}
  >
    <NodeViewContent />
  </Box>
);

/** Folds a block. */
export function useBlockCollapse({
  node,
  updateAttributes,
}: Pick<ReactNodeViewProps, 'node' | 'updateAttributes'>) {
  // Only true itself folds a block, so one without the attribute is unfolded, and its first fold
  // writes true.
  const isCollapsed = node.attrs.collapsed === true;
  return { isCollapsed, fold: () => updateAttributes({ collapsed: !isCollapsed }) };
}
