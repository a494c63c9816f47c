import AutoAwesome from '@mui/icons-material/AutoAwesomeOutlined';
import Close from '@mui/icons-material/Close';
import { Box, IconButton, Stack, TextField, Typography } from '@mui/material';
import { type KeyboardEvent, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { isEntryKeptFromAi, isFieldKeptFromAi } from '#shared/kept-from-ai';
import { useTexts } from '../i18n/use-texts';
import { LabeledField } from '../kit/fields/LabeledField';
import { usePageEvent } from '../kit/window-events';
import { FieldTools } from '../writing/field/FieldTools';
import { SteadyEditorToolbar } from '../writing/field/SteadyEditorToolbar';
import { useCustomDetails } from './custom-details';
import { entryUndoScope, useEntryField, useOpenEntry } from './entry-saving';
import { LoreCustomDetails } from './LoreCustomDetails';
import { LoreRichTextField } from './LoreRichTextField';
import { SharedToolbarContext, useSharedToolbar } from './shared-toolbar';

/** The tab with the aliases, the description and the custom details of an entry. */
export function LoreDetailsTab() {
  const toolbar = useSharedToolbar();
  return (
    <SharedToolbarContext value={toolbar}>
      {toolbar.isShown && <SharedToolbar toolbar={toolbar} />}
      <Stack spacing={3}>
        <Aliases />
        <Description />
        <LoreCustomDetails />
      </Stack>
    </SharedToolbarContext>
  );
}

function SharedToolbar({ toolbar: { active, bar, hide } }: { toolbar: ReturnType<typeof useSharedToolbar> }) {
  const translate = useTexts();
  const { entry } = useOpenEntry();
  const { data: details } = useCustomDetails();
  const detail = details?.find(({ id }) => id === active?.target.fieldId);
  const keptFromAi = isEntryKeptFromAi(entry)
    ? translate('lore.keptFromAi')
    : detail && isFieldKeptFromAi(detail, true)
      ? translate('lore.customDetailRow.keptFromAi')
      : undefined;
  const hideButton = translate('lore.sharedToolbar.hideButton');
  return (
    <Box
      ref={bar}
      data-lore-shared-rich-text-toolbar="true"
      sx={{
        position: 'sticky',
        top: 8,
        zIndex: 3,
        mb: 2,
        border: 1,
        borderColor: 'divider',
        borderRadius: 1,
        boxShadow: 3,
        '& [role=toolbar]': { borderBottom: 0 },
        // The label has a line of its own that is always there, so that the texts below do not move under the mouse.
        '& [role=toolbar] > .MuiTypography-root': { flexBasis: '100%', maxWidth: 'none' },
      }}
    >
      <SteadyEditorToolbar
        sticky={false}
        editor={active?.editor ?? null}
        label={active?.label ?? translate('lore.sharedToolbar.noActiveField')}
        toolbarSlot={
          <>
            <FieldTools editor={active?.editor ?? null} target={active?.target} keptFromAi={keptFromAi} />
            <IconButton size="small" aria-label={hideButton} onClick={hide} sx={{ ml: 'auto' }}>
              <Close fontSize="small" />
            </IconButton>
          </>
        }
      />
    </Box>
  );
}

/** The icon for fields that are sent to models. */
export function useReadByAi() {
  const translate = useTexts();
  return {
    endIcon: <AutoAwesome sx={{ fontSize: 16, color: 'text.secondary' }} />,
    endIconTooltip: translate('lore.customDetailRow.fieldReadByAI'),
  };
}

const Help = ({ title, children }: { title: string; children: ReactNode }) => (
  <>
    <Typography variant="subtitle2">{title}</Typography>
    {children}
  </>
);

const namesIn = (text: string) =>
  text
    .split(',')
    .map((name) => name.trim())
    .filter(Boolean);

/** Enter begins the next alias with a comma, as it does in the field for tags. */
function startNextName(event: KeyboardEvent<HTMLDivElement>) {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return;
  event.preventDefault();
  const { value, selectionStart } = event.target as HTMLInputElement;
  if (/[^,\s]\s*$/.test(value.slice(0, selectionStart!))) document.execCommand('insertText', false, ', ');
}

/**
 * Keeps the caret between the same letters when names are added before them. The browser would move it to the end of the
 * text. The old caret is read while rendering, because effects run only after React has replaced the text.
 */
function useSteadyCaret(text: string) {
  const input = useRef<HTMLInputElement>(null);
  const { value: before = text, selectionStart, selectionEnd } = input.current ?? {};
  useLayoutEffect(() => {
    const added = text.length - before.length;
    if (before !== text) input.current!.setSelectionRange(selectionStart! + added, selectionEnd! + added);
  });
  return input;
}

function Aliases() {
  const text = useTexts('lore.tabDetails');
  const aliases = useEntryField('aliases');
  /** The text as typed since the field has the focus, including the comma before an alias that is not typed yet. */
  const [typed, setTyped] = useState<string | null>(null);
  const typedNames = namesIn(typed ?? '');
  const isTyped = typed !== null && typedNames.every((name) => aliases.value.includes(name));
  // Names that others add meanwhile are shown before the typed ones, because the writer goes on at the end.
  const otherNames = aliases.value.filter((name) => !typedNames.includes(name));
  const shown = isTyped ? [...otherNames, typed].join(', ') : aliases.value.join(', ');
  const input = useSteadyCaret(shown);
  usePageEvent('tamberlyn:storyRestored', () => setTyped(null));
  return (
    <LabeledField
      source="lore-aliases"
      staticLabel={text('aliasesLabel')}
      helperDescription={text('aliasesHelperDescription')}
      {...useReadByAi()}
      infoPopover={
        <Help title={text('aliasesPopoverTitle')}>
          <Typography variant="body2" sx={{ my: 1 }}>
            {text('aliasesPopoverDescription')}
          </Typography>
          <Typography variant="body2" sx={{ mb: 1 }}>
            {text('aliasesPopoverForms')}
          </Typography>
          <Typography variant="body2" color="text.secondary">
            {text('aliasesPopoverExample')}
          </Typography>
        </Help>
      }
    >
      <TextField
        id="lore-aliases"
        size="small"
        margin="none"
        fullWidth
        inputRef={input}
        value={shown}
        onFocus={() => setTyped(shown)}
        onChange={(event) => {
          setTyped(event.target.value);
          aliases.change(namesIn(event.target.value));
        }}
        onKeyDown={startNextName}
        onBlur={() => setTyped(null)}
        placeholder={text('aliasesPlaceholder')}
        slotProps={{ htmlInput: { ...entryUndoScope, 'aria-label': text('aliasesAriaLabel') } }}
      />
    </LabeledField>
  );
}

function Description() {
  const text = useTexts('lore.tabDetails');
  const { entry } = useOpenEntry();
  return (
    <LoreRichTextField
      stored={entry.description ?? ''}
      changeTo={(description) => ({ description })}
      textOf={({ description }) => description ?? ''}
      fieldKind="description"
      fieldLabel={text('descriptionLabel')}
      staticLabel={text('descriptionLabel')}
      helperDescription={text('descriptionHelperDescription')}
      placeholder={text('descriptionPlaceholder_action_command')}
      minHeight={220}
      {...useReadByAi()}
      infoPopover={
        <Help title={text('descriptionPopoverTitle')}>
          <Typography variant="body2" sx={{ my: 1 }}>
            {text('descriptionPopoverDescription')}
          </Typography>
          <Typography variant="body2">{text('descriptionPopoverTip')}</Typography>
        </Help>
      }
    />
  );
}
