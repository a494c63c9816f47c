import { useTexts } from '../../i18n/use-texts';
import { focusFieldWhenReady } from '../../kit/keys/focus-new-field';
import { selectDefaultTitle, useHeadingTitle } from '../../novel/heading-title';
import type { StructureAct, StructureChapter } from '../../novel/novel-structure';
import { headingTag } from '../../novel/part-names';
import { useStoryboardContext } from './storyboard-context';
import { summaryInCard } from './use-storyboard';

interface CardTitleProps {
  kind: 'act' | 'chapter';
  heading: StructureAct | StructureChapter;
  /** The default name, such as "Act 2". It is shown beside the title, or instead of it if there is none. */
  label: string;
  /** The name for screen readers, such as "Act: Fog". */
  part: string;
}

/** Moves the focus from a title into the card: to its first chapter or scene, or to the button that adds one. */
function focusFirstPart(title: HTMLElement) {
  const card = title.closest<HTMLElement>('.chapter-card, .act-card');
  if (!card) return;
  const { chapterId, actId } = card.dataset;
  const within = chapterId
    ? `.chapter-card[data-chapter-id="${chapterId}"] ${summaryInCard}`
    : `.act-card[data-act-id="${actId}"] .chapter-card .card-title`;
  if (card.querySelector('.scene-card, .chapter-card')) focusFieldWhenReady(within);
  else card.querySelector<HTMLElement>('[data-adds-card]')?.focus();
}

/** The title of an act or a chapter on its card. The writer can change it there. */
export function CardTitle({ kind, heading, label, part }: CardTitleProps) {
  const translate = useTexts();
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
        onClick={selectDefaultTitle}
        onChange={(event) => title.change(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) focusFirstPart(event.currentTarget);
        }}
        {...title.focusHandlers}
      />
    </Heading>
  );
}
