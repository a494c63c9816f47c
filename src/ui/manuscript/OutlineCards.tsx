import { useTexts } from '../i18n/use-texts';
import { useCopyStructureText } from '../novel/copy-structure-text';
import type { StructureAct, StructureChapter } from '../novel/novel-structure';
import { StructureActionsMenu } from '../novel/StructureActionsMenu';
import { useWordsOf } from '../novel/use-scene-texts';
import { useManuscript } from './manuscript-context';

/** The card beside the heading of an act, with the menu of the act. */
export function ActOutlineCard({ act }: { act: StructureAct }) {
  const { copyAct } = useCopyStructureText();
  const { handleDeleteAct } = useManuscript().actions;
  const translate = useTexts();
  const name = act.title || translate('novels.manuscript.novelViewSwitcher.untitledAct');
  return (
    <aside className="outline-panel" aria-label={translate('novels.parts.actOutline', { name })}>
      <StructureActionsMenu
        ariaLabelPrefix={translate('novels.parts.actTitled', { name })}
        onCopy={() => copyAct(act)}
        onDelete={() => handleDeleteAct(act.id)}
      />
    </aside>
  );
}

/** The card beside the heading of a chapter, with its word count and menu. */
export function ChapterOutlineCard({ chapter }: { chapter: StructureChapter }) {
  const text = useTexts('novels.manuscript.chapterOutlineSidebar');
  const { copyChapter } = useCopyStructureText();
  const { handleDeleteChapter } = useManuscript().actions;
  const chapterTitle = chapter.title || text('untitledChapter');
  return (
    <aside className="outline-panel" aria-label={text('ariaLabel', { chapterTitle })}>
      <ChapterWords chapter={chapter} />
      <StructureActionsMenu
        ariaLabelPrefix={text('ariaLabelPrefix', { chapterTitle })}
        onCopy={() => copyChapter(chapter)}
        onDelete={() => handleDeleteChapter(chapter.id)}
      />
    </aside>
  );
}

/** The word count of a chapter. It is a separate component, because it changes while the writer types. */
function ChapterWords({ chapter }: { chapter: StructureChapter }) {
  const text = useTexts('novels.manuscript.chapterOutlineSidebar');
  const wordCount = useWordsOf(chapter.scenes.map(({ id }) => id));
  return <p className="outline-words">{text('words', { wordCount })}</p>;
}
