/*
 * Renders an act as a card that holds its chapters. The header carries the title and the button
 * for a new chapter, and the sortable list below holds one chapter card per chapter. Changes are
 * not made here: each one is passed to an action from the storyboard context, with the act or its
 * id.
 */
import { memo } from 'react';
import { positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../../i18n/use-texts';
import { SortableList } from '../../kit/sorting/SortableList';
import type { StructureAct } from '../../novel/novel-structure';
import { usePartName } from '../../novel/part-names';
import { AddCardButton } from './AddCardButton';
import { CardHeader } from './CardHeader';
import { CardTitle } from './CardTitle';
import { StoryboardChapterCard } from './StoryboardChapterCard';
import { useStoryboardContext } from './storyboard-context';

/**
 * With `memo`, a card renders again only if its `act` is a different object or a context or hook
 * it uses changes. An act changed in place would therefore keep its old card.
 */
export const StoryboardActCard = memo(function StoryboardActCard({ act }: { act: StructureAct }) {
  const translate = useTexts();
  const text = useTexts('novels.storyboard.actCard');
  const actions = useStoryboardContext();
  const label = usePartName()('act', positionToNumber(act.position));
  // An empty title falls back to the label, so an untitled act is still announced by a name.
  // `CardTitle` gets the label separately, because it shows it beside the title or as the
  // placeholder.
  const name = act.title || label;
  const part = translate('novels.parts.actTitled', { name });
  return (
    <section className="act-card" data-act-id={act.id} aria-label={text('card', { name })}>
      <CardHeader
        kind="act"
        id={act.id}
        part={part}
        count={text('chapters', { count: act.chapters.length })}
        onCopy={() => actions.onCopyAct(act)}
        onDelete={() => actions.onDeleteAct(act.id)}
      >
        <CardTitle kind="act" heading={act} label={label} part={part} />
        <AddCardButton
          variant="outlined"
          size="small"
          aria-label={text('newChapterAriaLabel_action_command', { actTitle: name })}
          onClick={() => actions.onAddChapter(act.id)}
        >
          {text('newChapter_action_command')}
        </AddCardButton>
      </CardHeader>
      <SortableList
        className="act-chapters"
        data-act-id={act.id}
        aria-label={text('chapterList', { part })}
        list={act.chapters}
        onDrop={actions.onChapterMoveEnd}
        group="chapters"
        handle="chapter-drag-handle"
        swapThreshold={0.25}
      >
        {act.chapters.map((chapter) => (
          <StoryboardChapterCard key={chapter.id} chapter={chapter} />
        ))}
      </SortableList>
    </section>
  );
});
