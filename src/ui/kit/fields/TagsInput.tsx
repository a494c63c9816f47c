import { Box, Chip, InputBase } from '@mui/material';
import { memo, useCallback, useEffect, useRef, useState } from 'react';
import { useTexts } from '../../i18n/use-texts';
import { focusAfterDeletion } from '../keys/focus-after-deletion';
import { useSavingRegister } from '../saving/SavingStatusProvider';
import { usePageEvent } from '../window-events';

interface TagsInputProps {
  value: readonly string[];
  onChange: (tags: string[]) => void;
  placeholder?: string;
  /** Reports a tag of the story while it is still being typed, so that it is saved even if the page closes. */
  reportsTyping?: boolean;
}

/** A field for a list of short texts. A comma, Enter or leaving the field completes the typed one. */
export function TagsInput({ value, onChange, placeholder, reportsTyping = false }: TagsInputProps) {
  const translate = useTexts();
  const { saveNow } = useSavingRegister();
  const input = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState('');
  const [unfinished, setUnfinished] = useState<readonly string[]>([]);
  const finished = value.filter((tag) => !unfinished.includes(tag));
  const newTagsIn = (text: string) => {
    const tags = text.split(',').map((tag) => tag.trim());
    return [...new Set(tags)].filter((tag) => tag && !finished.includes(tag));
  };
  const type = (text: string) => {
    setTyped(text);
    if (!reportsTyping) return;
    setUnfinished(newTagsIn(text));
    onChange([...finished, ...newTagsIn(text)]);
  };
  const add = () => {
    if (newTagsIn(typed).length) onChange([...finished, ...newTagsIn(typed)]);
    forgetTyped();
  };
  const forgetTyped = () => {
    setTyped('');
    setUnfinished([]);
  };
  usePageEvent('tamberlyn:storyRestored', forgetTyped);
  const leave = useRef(add);
  leave.current = () => reportsTyping || add();
  // The "back" button of a mouse closes the page without leaving the field first.
  useEffect(() => () => leave.current(), []);
  const removeTag = useRef((_: string) => {});
  removeTag.current = (tag) => {
    focusAfterDeletion();
    onChange(value.filter((other) => other !== tag));
    // A click leaves the writer in their text. The next words there are newer than this change.
    saveNow();
  };
  const remove = useCallback((tag: string) => removeTag.current(tag), []);
  return (
    <Box
      role="group"
      aria-label={translate('lore.tagsInput.ariaLabel')}
      onClick={({ target, currentTarget }) => target === currentTarget && input.current?.focus()}
      sx={{
        display: 'flex',
        flexWrap: 'wrap',
        alignItems: 'center',
        gap: 0.5,
        px: 1,
        py: 0.5,
        border: 1,
        borderColor: 'divider',
        borderRadius: 1,
        cursor: 'text',
        '&:focus-within': { borderColor: 'primary.light' },
      }}
    >
      {finished.map((tag) => (
        <Tag key={tag} tag={tag} remove={remove} />
      ))}
      <InputBase
        inputRef={input}
        value={typed}
        onChange={(event) => type(event.target.value)}
        onKeyDown={(event) => {
          if ((event.key !== 'Enter' && event.key !== ',') || event.nativeEvent.isComposing) return;
          event.preventDefault();
          add();
        }}
        onBlur={add}
        placeholder={placeholder ?? translate('lore.tagsInput.addTagsPlaceholder')}
        inputProps={{
          'aria-label': translate('lore.tagsInput.newTag'),
          'data-undo-scope': reportsTyping ? 'lore' : undefined,
        }}
        sx={{ flex: '1 1 80px', fontSize: '0.875rem', '& input': { py: 0.25 } }}
      />
    </Box>
  );
}

/**
 * A tag, which is not rendered again while the writer types the next one. The dictionary of a novel can have thousands.
 */
const Tag = memo(({ tag, remove }: { tag: string; remove: (tag: string) => void }) => (
  <Chip size="small" label={tag} onDelete={() => remove(tag)} />
));
