import { positionToNumber } from '#shared/scene-labels';
import { offerNewTitle, useHeadingTitle } from './heading-title';
import type { StructureAct, StructureChapter } from './novel-structure';
import { usePartName } from './part-names';

interface HeadingTitleProps {
  kind: 'act' | 'chapter';
  heading: StructureAct | StructureChapter;
}

const names = { act: 'Act', chapter: 'Chapter' };

/** The title over an act or a chapter, written where it is read. Without one its number stands there. */
export function HeadingTitle({ kind, heading }: HeadingTitleProps) {
  const title = useHeadingTitle(kind, heading);
  const label = usePartName()(kind, positionToNumber(heading.position));
  return (
    <div className={`heading ${kind}-heading`} data-top-entry-type={kind} data-entry-id={heading.id}>
      <span className="heading-number">{title.value && label}</span>
      <textarea
        rows={1}
        aria-label={`${names[kind]} title`}
        placeholder={label}
        data-undo-scope={kind}
        value={title.value}
        onClick={offerNewTitle}
        onChange={(event) => title.change(event.target.value.replace(/\n/g, ' '))}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
          event.preventDefault();
          enterTextBelow(event.currentTarget);
        }}
        {...title.visit}
      />
    </div>
  );
}

/** Enter leads on to what the heading stands over. */
function enterTextBelow(title: HTMLElement) {
  const texts = document.querySelectorAll<HTMLElement>('.scene-text .ProseMirror');
  const isBelow = (text: Node) => title.compareDocumentPosition(text) & Node.DOCUMENT_POSITION_FOLLOWING;
  const below = [...texts].find(isBelow);
  if (below) below.focus();
  else title.blur();
}
