import type { TiptapEditorHTMLElement } from '@tiptap/core';
import { positionToNumber } from '#shared/scene-labels';
import { useTexts } from '../i18n/use-texts';
import { focusText } from '../kit/keys/text-caret';
import { selectDefaultTitle, useHeadingTitle } from '../novel/heading-title';
import type { StructureAct, StructureChapter } from '../novel/novel-structure';
import { headingTag, usePartName } from '../novel/part-names';
import { useManuscript } from './manuscript-context';

interface HeadingTitleProps {
  kind: 'act' | 'chapter';
  heading: StructureAct | StructureChapter;
}

/** The editable title of an act or a chapter in the text. Without a title, it shows the number. */
export function HeadingTitle({ kind, heading }: HeadingTitleProps) {
  const translate = useTexts();
  const title = useHeadingTitle(kind, heading);
  const Heading = headingTag(kind, useManuscript().structureMode);
  const label = usePartName()(kind, positionToNumber(heading.position));
  return (
    <Heading
      className={`heading ${kind}-heading`}
      data-top-entry-type={kind}
      data-entry-id={heading.id}
      {...{ [`data-${kind}-id`]: heading.id }}
    >
      <span className="heading-number">{title.value && label}</span>
      {/* Outside of a form, each focus would have the browser look at all other fields of the novel, to fill them in. */}
      <form>
        <textarea
          rows={1}
          aria-label={translate(`novels.parts.${kind}Title`)}
          placeholder={label}
          data-undo-scope={kind}
          value={title.value}
          onClick={selectDefaultTitle}
          // After Tab, the browser selects the content of a single-line field, but not of this text area.
          onKeyUp={(event) => event.key === 'Tab' && selectDefaultTitle(event)}
          onChange={(event) => title.change(event.target.value.replace(/\n/g, ' '))}
          onKeyDown={(event) => {
            if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
            event.preventDefault();
            focusNextText(event.currentTarget, kind);
          }}
          {...title.focusHandlers}
        />
      </form>
    </Heading>
  );
}

const nextTexts = '.scene-text .ProseMirror, .add-buttons button';

/** Moves the focus from a title to the text below it, or to the button that adds one. */
function focusNextText(title: HTMLElement, kind: HeadingTitleProps['kind']) {
  const nextSelector = kind === 'chapter' ? `${nextTexts}, .heading` : nextTexts;
  const isBelow = (element: Node) =>
    title.compareDocumentPosition(element) & Node.DOCUMENT_POSITION_FOLLOWING;
  const next = [...document.querySelectorAll<TiptapEditorHTMLElement>(nextSelector)].find(isBelow);
  if (next?.editor) {
    focusText(next.editor);
    next.editor.commands.scrollIntoView();
  } else if (next) {
    // Below an empty chapter, this may be the next heading. It takes no focus, so the writer stays in the title.
    next.focus();
  } else title.blur();
}
