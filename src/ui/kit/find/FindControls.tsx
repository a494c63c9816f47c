/*
 * Builds the controls of a search: a surface, a query field, toggles for options and plain
 * buttons. They hold no search state; the query and the on/off values come in as props, and
 * changes go out through the callbacks of `FindActions` or of the single control. Key presses
 * start in the field, which handles Enter itself and lets other keys bubble up to the surface.
 */
import Search from '@mui/icons-material/Search';
import { Box, type BoxProps, IconButton, InputBase, ToggleButton } from '@mui/material';
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { Tooltip } from '../look/Tooltip';

interface FindActions {
  setQuery: (query: string) => void;
  goToNextMatch: () => void;
  goToPreviousMatch: () => void;
  closeSearch: () => void;
  /** Moves the caret to the match, in texts that can be edited. */
  writeAtMatch?: () => void;
}

/** The box around the controls of a search. Escape closes the search from each of them. */
export const FindSurface = ({ search, ...box }: BoxProps & { search: FindActions }) => (
  <Box
    role="search"
    onKeyDown={(event) => {
      // While an input method is composing, Escape belongs to it and must not end the search. A
      // caller that passes its own `onKeyDown` replaces this handler, because `box` is spread
      // after it.
      if (event.key !== 'Escape' || event.nativeEvent.isComposing) return;
      event.preventDefault();
      search.closeSearch();
    }}
    {...box}
  />
);

interface FindFieldProps {
  search: FindActions;
  query: string;
  /** The field takes the focus whenever this number changes. */
  focusKey: number;
  placeholder: string;
  label: string;
  testId?: string;
}

export function FindField({ search, query, focusKey, placeholder, label, testId }: FindFieldProps) {
  const input = useRef<HTMLInputElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: see `focusKey`
  useEffect(() => {
    // This also runs on mount, so a field that appears takes the focus at once. Selecting the old
    // query lets the next typed text replace it.
    input.current?.focus();
    input.current?.select();
  }, [focusKey]);
  const onKeyDown = (event: KeyboardEvent) => {
    // The Enter that confirms a composed word must not move to another match.
    if (event.nativeEvent.isComposing || event.key !== 'Enter') return;
    event.preventDefault();
    // Without `writeAtMatch`, Ctrl+Enter falls through and acts like plain Enter, or like
    // Shift+Enter if Shift is held too.
    if (search.writeAtMatch && (event.ctrlKey || event.metaKey)) search.writeAtMatch();
    else if (event.shiftKey) search.goToPreviousMatch();
    else search.goToNextMatch();
  };
  return (
    <InputBase
      inputRef={input}
      value={query}
      placeholder={placeholder}
      startAdornment={<Search fontSize="small" sx={{ mr: 1, color: 'text.secondary' }} />}
      inputProps={{ 'aria-label': label, 'data-testid': testId, spellCheck: false }}
      onChange={(event) => search.setQuery(event.target.value)}
      onKeyDown={onKeyDown}
      sx={{
        flexGrow: 1,
        minWidth: 120,
        height: 36,
        px: 1.5,
        borderRadius: 18,
        border: 1,
        borderColor: 'divider',
        fontSize: '0.9rem',
      }}
    />
  );
}

interface FindOptionProps {
  label: string;
  help: string;
  testId?: string;
  isOn: boolean;
  disabled?: boolean;
  onToggle: () => void;
  children: ReactNode;
}

/**
 * A toggle controlled by `isOn`: a click only calls `onToggle`, and the look changes when the
 * caller passes the new value. The span around the button gives the tooltip an element that still
 * receives pointer events while the button is disabled.
 */
export const FindOption = (props: FindOptionProps) => {
  const { label, help, testId, isOn, disabled, onToggle, children } = props;
  return (
    <Tooltip title={help}>
      <span>
        <ToggleButton
          value={label}
          selected={isOn}
          disabled={disabled}
          aria-label={label}
          data-testid={testId}
          onChange={onToggle}
          sx={{
            width: 36,
            height: 36,
            border: 'none',
            borderRadius: 2,
            fontWeight: 600,
          }}
        >
          {children}
        </ToggleButton>
      </span>
    </Tooltip>
  );
};

interface FindButtonProps {
  label: string;
  testId?: string;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

export const FindButton = ({ label, testId, disabled, onClick, children }: FindButtonProps) => (
  <Tooltip title={label}>
    <span>
      <IconButton size="small" aria-label={label} data-testid={testId} disabled={disabled} onClick={onClick}>
        {children}
      </IconButton>
    </span>
  </Tooltip>
);
