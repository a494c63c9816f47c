/*
 * Binds one rich-text value of the open lore entry to an editor. The stored string is parsed into
 * an editor document and given to useTextSync, together with the functions that save it, read it
 * again and recognize it in the undo history. Typing comes back through sync.change. The callers'
 * changeTo and textOf hide whether the text is the description or a custom detail. Focus, the
 * toolbar key and the header button all work on the same shared toolbar state, which identifies
 * the active field by its key.
 */
import TextFormat from '@mui/icons-material/TextFormat';
import { IconButton } from '@mui/material';
import { useMemo } from 'react';
import { toEditorDocument } from '#shared/documents/index';
import type { LoreEntry, LoreEntryPatch } from '#shared/records/lore';
import type { UndoState } from '#shared/records/undo';
import { isSameValue } from '#shared/same-value';
import type { EditorValue } from '../editor/editor-value';
import { isEmptyText, type TextChange, useTextSync } from '../editor/text-sync';
import { useTexts } from '../i18n/use-texts';
import { bridge } from '../kit/bridge';
import { LabeledField, type LabeledFieldProps } from '../kit/fields/LabeledField';
import { Tooltip } from '../kit/look/Tooltip';
import { useOpenNovelId } from '../kit/open-novel-id';
import { useMarkedLore } from '../novel/lore-of-novel';
import { SteadyEditor } from '../writing/field/SteadyEditor';
import { Rewriting } from '../writing/rewrite/Rewriting';
import { type EntryChange, useEntryFailure, useOpenEntry } from './entry-saving';
import { type RichField, useDetailsToolbar } from './shared-toolbar';

interface LoreRichTextFieldProps extends Omit<LabeledFieldProps, 'source' | 'children' | 'headerActions'> {
  /** The text as it is stored: a document's JSON, or older HTML or plain text. */
  stored: string;
  /**
   * Receives null when the editor holds no text, and otherwise the document as a JSON string.
   */
  changeTo: (stored: string | null) => EntryChange;
  /** Finds this text in a newer version of the entry. */
  textOf: (entry: LoreEntry) => string;
  fieldKind: 'description' | 'custom_text';
  /**
   * When this is set, it decides the key and the place in the undo history, instead of fieldKind.
   */
  fieldId?: string;
  fieldLabel: string;
  placeholder?: string;
  minHeight: number;
}

/** A rich-text field of the open entry. All fields of the tab share one toolbar. */
export function LoreRichTextField({
  stored,
  changeTo,
  textOf,
  fieldKind,
  fieldId,
  fieldLabel,
  placeholder,
  minHeight,
  ...label
}: LoreRichTextFieldProps) {
  const { entry, save, unsent } = useOpenEntry();
  const loreEntries = useMarkedLore(useOpenNovelId());
  const toolbar = useDetailsToolbar();
  // With the fieldId "abc" the key is "custom:abc", and without one it is the fieldKind, such as
  // "description". The saving status, the label and the toolbar all use this key, so it must
  // differ between the fields of one entry.
  const key = fieldId ? `custom:${fieldId}` : fieldKind;
  const changeOf = (text: EditorValue) => changeTo(isEmptyText(text) ? null : JSON.stringify(text));
  // Parsing is repeated only when the stored string changes, so other renders pass on the same
  // document object.
  const document = useMemo(() => toEditorDocument(stored), [stored]);
  // The known text inside the edit goes through changeOf like the new text, so that both reach the
  // saving code as entry changes and not as editor values.
  const saveOptionsOf = ({ edit, ...change }: TextChange) => ({
    ...change,
    edit: { ...edit, known: changeOf(edit.known) },
  });
  // Saving and reading again both answer with a whole entry. This reduces it to the one text that
  // the sync handles, with the entry's time and displaced-text flag.
  const storedIn = (entry: LoreEntry) => ({
    text: toEditorDocument(textOf(entry)),
    updatedAt: entry.updatedAt,
    hasDisplacedText: entry.hasDisplacedText,
  });
  /** This text in a state of the undo history. */
  const valueIn = (state: UndoState) =>
    fieldId ? (state?.fields as LoreEntryPatch['fields'])?.[fieldId] : state?.description;
  const sync = useTextSync({
    statusKey: `lore-entry-${entry.id}-${key}`,
    thing: { entityType: 'lore_entry', entityId: entry.id },
    stored: { text: document, updatedAt: entry.updatedAt },
    displacedNotice: 'editor.textDisplaced',
    // A history step belongs to this field only if it updated an entry and this text differs
    // before and after it. A step that changed just the entry's name has equal values here and is
    // not counted.
    isTyped: ({ actionType, before, after }) =>
      actionType === 'lore.entry.update' && !isSameValue(valueIn(before), valueIn(after)),
    save: async (text, change) =>
      storedIn(await save(changeOf(text), { ...saveOptionsOf(change), hasOwnSteps: true })),
    asRequest: (text, change) => unsent(changeOf(text), saveOptionsOf(change)),
    async read() {
      const { data: present } = await bridge.loreEntries.getOne(entry.id);
      // An entry that is not found gives undefined, not an empty text.
      return present ? storedIn(present) : undefined;
    },
    onFailure: useEntryFailure(),
  });
  const { editor } = sync;
  const target = { type: 'loreEntry', id: entry.id, fieldKind, fieldId, fieldLabel } as const;
  // Without an editor there is no field to hand to the toolbar, and the header button stays
  // disabled.
  const field = editor && { key, label: fieldLabel, target, editor };
  // The keys are compared, not the field objects, since a new field object is built at each
  // render.
  const isActive = toolbar.active?.key === key;
  return (
    <LabeledField
      {...label}
      source={`lore-${key}`}
      headerActions={<FormatButton label={fieldLabel} field={field} />}
    >
      <SteadyEditor
        value={sync.initial}
        onChange={sync.change}
        onEditorReady={sync.onEditorReady}
        editorId={`${entry.id}-${fieldId ?? fieldKind}`}
        fieldKey={key}
        label={fieldLabel}
        loreEntries={loreEntries}
        placeholder={placeholder}
        minHeight={minHeight}
        onToolbarKey={toolbar.showAndFocus}
        isActive={isActive}
        onFocus={(focused) => toolbar.enter({ key, label: fieldLabel, target, editor: focused })}
      />
      <Rewriting
        editor={editor}
        target={target}
        label={[entry.name, fieldLabel].filter(Boolean).join(' > ')}
      />
    </LabeledField>
  );
}

/**
 * Takes the toolbar state from the same hook as the field, so the button looks pressed only while
 * the toolbar is shown for this very field.
 */
function FormatButton({ label, field }: { label: string; field: RichField | null }) {
  const translate = useTexts();
  const { active, isShown, toggle } = useDetailsToolbar();
  const name = translate('lore.sharedToolbar.openField', { fieldName: label });
  // The check for a field matters: without it, a missing field and a missing active field would
  // both have an undefined key and count as equal.
  const isPressed = isShown && Boolean(field) && active?.key === field?.key;
  // A disabled button fires no mouse events, so the span gives the tooltip an element that still
  // receives them.
  return (
    <Tooltip title={name}>
      <span>
        <IconButton
          size="small"
          aria-label={name}
          aria-pressed={isPressed}
          disabled={!field}
          onClick={(event) => {
            // Keeps the click from also reaching click handlers on the elements around the button.
            event.stopPropagation();
            if (field) toggle(field);
          }}
          sx={isPressed ? { backgroundColor: 'action.selected' } : undefined}
        >
          <TextFormat fontSize="small" />
        </IconButton>
      </span>
    </Tooltip>
  );
}
