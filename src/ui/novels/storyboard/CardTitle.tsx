import { offerNewTitle, useHeadingTitle } from '../../novel/heading-title';
import type { StructureAct, StructureChapter } from '../../novel/novel-structure';

interface CardTitleProps {
  kind: 'act' | 'chapter';
  heading: StructureAct | StructureChapter;
  /** "Act 2": stands for the title where there is none, else beside it. */
  label: string;
  name: string;
}

export function CardTitle({ kind, heading, label, name }: CardTitleProps) {
  const title = useHeadingTitle(kind, heading);
  return (
    <>
      {title.value && <span className="card-number">{kind === 'act' ? `${label}:` : label}</span>}
      <input
        className="card-title"
        aria-label={`Title for ${kind === 'act' ? 'Act' : 'Chapter'}: ${name}`}
        data-undo-scope={kind}
        placeholder={label}
        value={title.value}
        onClick={offerNewTitle}
        onChange={(event) => title.change(event.target.value)}
        onKeyDown={(event) => {
          if (event.key === 'Enter' && !event.nativeEvent.isComposing) event.currentTarget.blur();
        }}
        {...title.visit}
      />
    </>
  );
}
