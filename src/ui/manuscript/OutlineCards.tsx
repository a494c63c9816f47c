import { memo } from 'react';
import { useTranslate } from 'react-admin';
import { useTexts } from '../i18n/use-texts';
import { useCopyStructureText } from '../novel/copy-structure-text';
import type { StructureAct, StructureChapter } from '../novel/novel-structure';
import { StructureActionsMenu } from '../novel/StructureActionsMenu';
import { useWordsOf } from '../novel/use-scene-texts';

interface ActOutlineCardProps {
  act: StructureAct;
  onDelete: (actId: string) => void;
}

/** The card beside the heading of an act, with the menu of the act. */
export const ActOutlineCard = memo(function ActOutlineCard({ act, onDelete }: ActOutlineCardProps) {
  const { handleCopyActText } = useCopyStructureText();
  const translate = useTranslate();
  const name = act.title || translate('novels.manuscript.novelViewSwitcher.untitledAct');
  return (
    <aside className="outline-panel" aria-label={translate('novels.parts.actOutline', { name })}>
      <StructureActionsMenu
        ariaLabelPrefix={translate('novels.parts.actTitled', { name })}
        onCopy={() => handleCopyActText(act)}
        onDelete={() => onDelete(act.id)}
      />
    </aside>
  );
});

interface ChapterOutlineCardProps {
  chapter: StructureChapter;
  onDelete: (chapterId: string) => void;
}

/** The card beside the heading of a chapter, with its word count and menu. */
export const ChapterOutlineCard = memo(function ChapterOutlineCard(props: ChapterOutlineCardProps) {
  const { chapter, onDelete } = props;
  const text = useTexts('novels.manuscript.chapterOutlineSidebar');
  const { handleCopyChapterText } = useCopyStructureText();
  const chapterTitle = chapter.title || text('untitledChapter');
  return (
    <aside className="outline-panel" aria-label={text('ariaLabel', { chapterTitle })}>
      <ChapterWords chapter={chapter} />
      <StructureActionsMenu
        ariaLabelPrefix={text('ariaLabelPrefix', { chapterTitle })}
        onCopy={() => handleCopyChapterText(chapter)}
        onDelete={() => onDelete(chapter.id)}
      />
    </aside>
  );
});

/** The word count of a chapter. It is a separate component, because it changes while the writer types. */
function ChapterWords({ chapter }: { chapter: StructureChapter }) {
  const translate = useTranslate();
  const wordCount = useWordsOf(chapter.scenes.map(({ id }) => id));
  return (
    <p className="outline-words">
      {translate('novels.manuscript.chapterOutlineSidebar.words', { wordCount })}
    </p>
  );
}
