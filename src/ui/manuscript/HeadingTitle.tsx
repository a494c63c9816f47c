import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { memo } from 'react';
import { useTranslate } from 'react-admin';
import type { StructureMode } from '#shared/records/novels';
import { positionToNumber } from '#shared/scene-labels';
import { focusText } from '../kit/keys/focus-new-field';
import { offerNewTitle, useHeadingTitle } from '../novel/heading-title';
import type { StructureAct, StructureChapter } from '../novel/novel-structure';
import { headingTag, usePartName } from '../novel/part-names';

interface HeadingTitleProps {
  kind: 'act' | 'chapter';
  heading: StructureAct | StructureChapter;
  mode: StructureMode;
}

/** The title over an act or a chapter, written where it is read. Without one its number stands there. */
export const HeadingTitle = memo(function HeadingTitle({ kind, heading, mode }: HeadingTitleProps) {
  const translate = useTranslate();
  const title = useHeadingTitle(kind, heading);
  const Heading = headingTag(kind, mode);
  const label = usePartName()(kind, positionToNumber(heading.position));
  return (
    <Heading className={`heading ${kind}-heading`} data-top-entry-type={kind} data-entry-id={heading.id}>
      <span className="heading-number">{title.value && label}</span>
      <textarea
        rows={1}
        aria-label={translate(`novels.parts.${kind}Title`)}
        placeholder={label}
        data-undo-scope={kind}
        value={title.value}
        onClick={offerNewTitle}
        // Who comes by the keyboard finds the caret before the title, where a field of one line would be marked.
        onKeyUp={(event) => event.key === 'Tab' && offerNewTitle(event)}
        onChange={(event) => title.change(event.target.value.replace(/\n/g, ' '))}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
          event.preventDefault();
          goOnBelow(event.currentTarget, kind);
        }}
        {...title.visit}
      />
    </Heading>
  );
});

const placesToGoOn = '.scene-text .ProseMirror, .add-buttons button';

/** Enter leads on to the text that the title stands over, or to the button that begins one. */
function goOnBelow(title: HTMLElement, kind: HeadingTitleProps['kind']) {
  const places = kind === 'chapter' ? `${placesToGoOn}, .heading` : placesToGoOn;
  const isBelow = (place: Node) => title.compareDocumentPosition(place) & Node.DOCUMENT_POSITION_FOLLOWING;
  const next = [...document.querySelectorAll<TiptapEditorHTMLElement>(places)].find(isBelow);
  // A heading takes no focus: who names a chapter that is still empty stays with its title.
  if (!next) title.blur();
  else if (next.editor) {
    focusText(next.editor);
    next.editor.commands.scrollIntoView();
  } else next.focus();
}
