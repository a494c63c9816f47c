import { useTranslate } from 'react-admin';
import { useCopyStructureText } from '../novel/copy-structure-text';
import type { StructureAct, StructureChapter } from '../novel/novel-structure';
import { StructureActionsMenu } from '../novel/StructureActionsMenu';
import { useWordsOf } from '../novel/use-scene-texts';

interface ActOutlineCardProps {
  act: StructureAct;
  onDelete: (actId: string) => void;
}

/** Beside the heading of an act: what can be done with all of it. */
export function ActOutlineCard({ act, onDelete }: ActOutlineCardProps) {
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
}

interface ChapterOutlineCardProps {
  chapter: StructureChapter;
  onDelete: (chapterId: string) => void;
}

/** The same for a chapter, with its length. */
export function ChapterOutlineCard({ chapter, onDelete }: ChapterOutlineCardProps) {
  const translate = useTranslate();
  const text = (key: string, options?: object) =>
    translate(`novels.manuscript.chapterOutlineSidebar.${key}`, options);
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
}

/** By itself, since it changes while the writer types. */
function ChapterWords({ chapter }: { chapter: StructureChapter }) {
  const translate = useTranslate();
  const wordCount = useWordsOf(chapter.scenes.map(({ id }) => id));
  return (
    <p className="outline-words">
      {translate('novels.manuscript.chapterOutlineSidebar.words', { wordCount })}
    </p>
  );
}
