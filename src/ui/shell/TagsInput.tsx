/*
 * Edits a list of tags that the parent owns. Only the typed text is local state. Adding or
 * deleting passes a new array to `onChange`, and the chips change once the parent hands it back as
 * `value`.
 */
import { Box, Chip, InputBase } from '@mui/material';
import { useRef, useState } from 'react';
import { useTranslate } from 'react-admin';

interface TagsInputProps {
  /**
   * The tags must differ from one another, since each is the key of its chip and deleting one
   * removes all equal ones.
   */
  value: readonly string[];
  onChange: (tags: string[]) => void;
}

/** Short texts side by side. A comma, Enter or leaving the field adds what was typed. */
export function TagsInput({ value, onChange }: TagsInputProps) {
  const translate = useTranslate();
  const input = useRef<HTMLInputElement>(null);
  const [typed, setTyped] = useState('');
  const add = () => {
    // With `value` ['war'] and the text 'sea, war,, sea', the set drops the second 'sea' and the
    // filter drops 'war' and the empty piece. The parent gets ['war', 'sea'].
    const named = typed.split(',').map((tag) => tag.trim());
    const added = [...new Set(named)].filter((tag) => tag && !value.includes(tag));
    // Leaving an empty field also gets here, and must not report a change.
    if (added.length) onChange([...value, ...added]);
    setTyped('');
  };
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
      {value.map((tag) => (
        <Chip
          key={tag}
          size="small"
          label={tag}
          onDelete={() => onChange(value.filter((other) => other !== tag))}
        />
      ))}
      <InputBase
        inputRef={input}
        value={typed}
        onChange={(event) => setTyped(event.target.value)}
        onKeyDown={(event) => {
          if (event.key !== 'Enter' && event.key !== ',') return;
          // Keeps the comma out of the field, and keeps Enter from submitting a surrounding form.
          event.preventDefault();
          add();
        }}
        onBlur={add}
        placeholder={translate('lore.tagsInput.addTagsPlaceholder')}
        inputProps={{ 'aria-label': translate('lore.tagsInput.newTag') }}
        sx={{ flex: '1 1 80px', fontSize: '0.875rem', '& input': { py: 0.25 } }}
      />
    </Box>
  );
}
