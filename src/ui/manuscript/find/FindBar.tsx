import Close from '@mui/icons-material/Close';
import KeyboardArrowDown from '@mui/icons-material/KeyboardArrowDown';
import KeyboardArrowUp from '@mui/icons-material/KeyboardArrowUp';
import NotesOutlined from '@mui/icons-material/NotesOutlined';
import Search from '@mui/icons-material/Search';
import { Box, IconButton, InputBase, ToggleButton, Tooltip, Typography } from '@mui/material';
import { type KeyboardEvent, type ReactNode, useEffect, useRef } from 'react';
import { useTranslate } from 'react-admin';
import { useUIState } from '../../shell/UIStateProvider';
import { useNovelSearch } from './NovelSearchProvider';

function useTexts() {
  const translate = useTranslate();
  return (key: string, options?: object) => translate(`editor.novelEditor.appBar.search.${key}`, options);
}

/** Find in the manuscript, in the place of the toolbar. */
export function FindBar() {
  const text = useTexts();
  const { search, matches } = useNovelSearch();
  return (
    <Box role="search" sx={{ display: 'flex', alignItems: 'center', flexGrow: 1, gap: 0.5, minWidth: 0 }}>
      <QueryField />
      <Options />
      <Results />
      <FindButton
        label={text('previous')}
        testId="novel-search-previous"
        disabled={matches.length <= 1}
        onClick={search.goToPreviousMatch}
      >
        <KeyboardArrowUp />
      </FindButton>
      <FindButton
        label={text('next')}
        testId="novel-search-next"
        disabled={matches.length <= 1}
        onClick={search.goToNextMatch}
      >
        <KeyboardArrowDown />
      </FindButton>
      <FindButton
        label={text('close', { context: 'action_command' })}
        testId="novel-search-close"
        onClick={search.closeSearch}
      >
        <Close />
      </FindButton>
    </Box>
  );
}

function QueryField() {
  const text = useTexts();
  const { search, query, searchInputFocusKey } = useNovelSearch();
  const input = useRef<HTMLInputElement>(null);
  // biome-ignore lint/correctness/useExhaustiveDependencies: each new key asks for the focus once
  useEffect(() => {
    input.current?.focus();
    input.current?.select();
  }, [searchInputFocusKey]);
  const onKeyDown = (event: KeyboardEvent) => {
    if (event.nativeEvent.isComposing || !['Escape', 'Enter'].includes(event.key)) return;
    event.preventDefault();
    if (event.key === 'Escape') search.closeSearch();
    else if (event.shiftKey) search.goToPreviousMatch();
    else search.goToNextMatch();
  };
  return (
    <InputBase
      inputRef={input}
      value={query}
      placeholder={text('placeholder')}
      startAdornment={<Search fontSize="small" sx={{ mr: 1, color: 'text.secondary' }} />}
      inputProps={{
        'aria-label': text('inputAria', { context: 'action' }),
        'data-testid': 'novel-search-input',
        spellCheck: false,
      }}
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

function Options() {
  const text = useTexts();
  const { isOutlineSidebarOpen } = useUIState();
  const { search, caseSensitive, wholeWord, searchSummaries } = useNovelSearch();
  const label = (key: string) => text(key, { context: 'action_behavior' });
  const isLost = searchSummaries && !isOutlineSidebarOpen;
  useEffect(() => {
    if (isLost) search.setOptions({ searchSummaries: false });
  }, [search, isLost]);
  return (
    <>
      <Option
        label={label('caseSensitive')}
        help={text('caseSensitiveHelp')}
        testId="novel-search-case-toggle"
        isOn={caseSensitive}
        onToggle={() => search.setOptions({ caseSensitive: !caseSensitive })}
      >
        Aa
      </Option>
      <Option
        label={label('wholeWord')}
        help={text('wholeWordHelp')}
        testId="novel-search-whole-word-toggle"
        isOn={wholeWord}
        onToggle={() => search.setOptions({ wholeWord: !wholeWord })}
      >
        <Box component="span" sx={{ borderBottom: 2, lineHeight: 1.2, px: '1px' }}>
          ab
        </Box>
      </Option>
      <Option
        label={label('summaries')}
        help={isOutlineSidebarOpen ? label('summaries') : text('summariesUnavailableHelp')}
        testId="novel-search-summary-toggle"
        isOn={searchSummaries}
        disabled={!isOutlineSidebarOpen}
        onToggle={() => search.setOptions({ searchSummaries: !searchSummaries })}
      >
        <NotesOutlined fontSize="small" />
      </Option>
    </>
  );
}

interface OptionProps {
  label: string;
  help: string;
  testId: string;
  isOn: boolean;
  disabled?: boolean;
  onToggle: () => void;
  children: ReactNode;
}

const Option = ({ label, help, testId, isOn, disabled, onToggle, children }: OptionProps) => (
  <Tooltip title={help}>
    <span>
      <ToggleButton
        value={testId}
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
          textTransform: 'none',
          fontWeight: 600,
        }}
      >
        {children}
      </ToggleButton>
    </span>
  </Tooltip>
);

function Results() {
  const text = useTexts();
  const { query, matches, activeMatch, indexedTotal } = useNovelSearch();
  const total = matches.length || indexedTotal;
  const current = activeMatch ? matches.indexOf(activeMatch) + 1 : 0;
  const result = () => {
    if (!query.trim()) return '';
    if (!total) return text('resultsNone');
    return current ? text('resultsActive', { current, total }) : text('resultsTotal', { total });
  };
  return (
    <Typography
      variant="body2"
      role="status"
      data-testid="novel-search-results"
      sx={{ minWidth: 110, textAlign: 'center', color: 'text.secondary', fontVariantNumeric: 'tabular-nums' }}
    >
      {result()}
    </Typography>
  );
}

interface FindButtonProps {
  label: string;
  testId: string;
  disabled?: boolean;
  onClick: () => void;
  children: ReactNode;
}

const FindButton = ({ label, testId, disabled, onClick, children }: FindButtonProps) => (
  <Tooltip title={label}>
    <span>
      <IconButton size="small" aria-label={label} data-testid={testId} disabled={disabled} onClick={onClick}>
        {children}
      </IconButton>
    </span>
  </Tooltip>
);
