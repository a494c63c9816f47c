/*
 * Renders the header shared by act, chapter and scene cards: a drag handle, the title passed as
 * children, and an end with the count and the tools. The kind selects the handle's class, the
 * manuscript view and the hint, while the callbacks for copying and deleting come from the card.
 */
import Edit from '@mui/icons-material/EditOutlined';
import { IconButton } from '@mui/material';
import type { ReactNode } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { returnToWriting } from '../../kit/keys/focus-new-field';
import { useLink } from '../../kit/link';
import { DragHandle } from '../../kit/sorting/DragHandle';
import { StructureActionsMenu } from '../../novel/StructureActionsMenu';
import { useStoryboardContext } from './storyboard-context';

/**
 * A scene opens in the view `all`, so scene `s1` of novel `n1` leads to
 * `/novels/n1/manuscript/all/s1`.
 */
const kinds = {
  act: { view: 'act', editHint: 'actCard.editAct_action_command' },
  chapter: { view: 'chapter', editHint: 'chapterCard.editChapter_action_command' },
  scene: { view: 'all', editHint: 'sceneCard.editScene_action_command' },
};

interface CardHeaderProps {
  /**
   * Also forms the class of the drag handle. The lists name the same class, such as
   * `act-drag-handle`, as their `handle`, so the two must change together.
   */
  kind: keyof typeof kinds;
  id: string;
  /** The name for screen readers, such as "Act: Fog". */
  part: string;
  count: ReactNode;
  onCopy: () => void;
  onDelete: () => void;
  /** The title of the card. */
  children: ReactNode;
}

/** The header of a card. Its end shows a count, which the tools replace under the pointer or focus. */
export function CardHeader({ kind, id, part, count, onCopy, onDelete, children }: CardHeaderProps) {
  const text = useTexts('novels.storyboard');
  const { novelId } = useStoryboardContext();
  const { view, editHint } = kinds[kind];
  // The state travels with the navigation, and `returnToWriting` is passed to run before it.
  const link = useLink(`/novels/${novelId}/manuscript/${view}/${id}`, {
    state: { isChosen: true },
    before: returnToWriting,
  });
  return (
    <header>
      <DragHandle className={`${kind}-drag-handle`} label={text('drag', { part })} />
      {children}
      <div className="card-end">
        <span className="card-count">{count}</span>
        <div className="card-tools">
          <IconButton {...link} size="small" title={text(editHint)} aria-label={text('edit', { part })}>
            <Edit fontSize="small" />
          </IconButton>
          <StructureActionsMenu renderAs="icon" ariaLabelPrefix={part} onCopy={onCopy} onDelete={onDelete} />
        </div>
      </div>
    </header>
  );
}
