import { Box } from '@mui/material';
import type { ReactNode } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { SortableList } from '../../kit/sorting/SortableList';
import { useEdgeScrolling } from './edge-scrolling';

interface EdgeScrolledListProps<Card> {
  className: string;
  list: readonly Card[];
  setList: (list: Card[]) => void;
  group: string;
  handle: string;
  /** The act or chapter of the list. The undo shortcuts use it to find the focused part. */
  'data-act-id'?: string;
  'data-chapter-id'?: string;
  children: ReactNode;
}

/** A long list of cards. The page scrolls while a card is dragged near its top or bottom, and marks these edges. */
export function EdgeScrolledList<Card>({ className, children, ...list }: EdgeScrolledListProps<Card>) {
  const translate = useTexts();
  const { isDragging, isAtEdge, onStart, onEnd } = useEdgeScrolling();
  const strip = (edge: 'top' | 'bottom') =>
    isDragging && <Box className={`edge-strip ${edge}`} sx={{ opacity: isAtEdge ? 1 : 0.35 }} />;
  return (
    <Box sx={{ position: 'relative' }}>
      {strip('top')}
      <SortableList
        className={`flat-cards ${className}`}
        aria-label={translate('novels.storyboard.actsStoryboard')}
        swapThreshold={0.3}
        scroll={false}
        onStart={onStart}
        onEnd={onEnd}
        {...list}
      >
        {children}
      </SortableList>
      {strip('bottom')}
    </Box>
  );
}
