import { useTranslate } from 'react-admin';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { offerNewTitle, useHeadingTitle } from '../../novel/heading-title';
import type { StructureAct, StructureChapter } from '../../novel/novel-structure';
import { headingTag } from '../../novel/part-names';
import { useStoryboardContext } from './storyboard-context';
import { summaryInCard } from './use-table';

interface CardTitleProps {
  kind: 'act' | 'chapter';
  heading: StructureAct | StructureChapter;
  /** "Act 2": stands for the title where there is none, else beside it. */
  label: string;
  /** "Act: Fog", for who hears the page. */
  part: string;
}

/** Whoever names a card goes on with what lies in it: a chapter's title, a scene's summary, or the button for the first. */
function goOn(title: HTMLElement) {
  const card = title.closest<HTMLElement>('.chapter-card, .act-card');
  if (!card) return;
  const { chapterId, actId } = card.dataset;
  const within = chapterId
    ? `.chapter-card[data-chapter-id="${chapterId}"] ${summaryInCard}`
    : `.act-card[data-act-id="${actId}"] .chapter-card .card-title`;
  if (card.querySelector('.scene-card, .act-card .chapter-card')) focusFieldWhenReady(within);
  else card.querySelector<HTMLElement>('[data-adds-card]')?.focus();
}

export function CardTitle({ kind, heading, label, part }: CardTitleProps) {
  const translate = useTranslate();
  const title = useHeadingTitle(kind, heading);
  const Heading = headingTag(kind, useStoryboardContext().structureMode);
  return (
    <Heading className="card-heading">
      {title.value && <span className="card-number">{kind === 'act' ? `${label}:` : label}</span>}
      <input
        className="card-title"
        aria-label={translate('novels.storyboard.titleFor', { part })}
        data-undo-scope={kind}
        placeholder={label}
        value={title.value}
        onClick={offerNewTitle}
        onChange={(event) => title.change(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) goOn(event.currentTarget);
        }}
        {...title.visit}
      />
    </Heading>
  );
}
