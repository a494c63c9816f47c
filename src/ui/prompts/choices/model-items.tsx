/*
 * Builds the menu entries for choosing a model, as arrays of keyed elements that a menu can take
 * as children. The full list starts with the provider's default and then shows either a status
 * message or the models in groups, while the list for a prompt puts its models first and the
 * default last. Models and the default are both drawn as radio entries by one helper, and a click
 * hands the key, or null for the default, to `onSelectModel` of the given choices. The selection
 * itself is kept by the caller.
 */
import Check from '@mui/icons-material/Check';
import {
  Box,
  CircularProgress,
  Divider,
  ListItemIcon,
  ListItemText,
  ListSubheader,
  MenuItem,
} from '@mui/material';
import type { ReactElement } from 'react';
import { Tooltip } from '../../kit/look/Tooltip';
import type { ModelOption } from '../../models/model-options';

type Translate = (key: string) => string;

export interface ModelChoices {
  modelOptions: ModelOption[];
  selectedModelKey: string | null;
  /** Selects a model, or with null the provider's default. */
  onSelectModel: (key: string | null) => void;
  isModelLoading: boolean;
  /** The reason why the models could not be loaded. */
  modelError?: string;
}

/** Wraps `onSelectModel` so that it also closes the menu. */
export const closeOnSelect = (choices: ModelChoices, close: () => void): ModelChoices => ({
  ...choices,
  // Closes first and then passes the key on. Entries built from the returned copy call this
  // version, while the original choices stay unchanged.
  onSelectModel(key) {
    close();
    choices.onSelectModel(key);
  },
});

/** Names the connection of a model as in "Study • Ollama". */
export function connectionCaption({ connectionName, providerName, connectionId }: ModelOption): string {
  // Blank names are dropped and equal ones merged: "Ollama" and "Ollama" give "Ollama", not
  // "Ollama • Ollama". If both are blank, the id is shown so that the caption is never an empty
  // line.
  const names = [connectionName.trim(), providerName.trim()].filter(Boolean);
  return [...new Set(names)].join(' • ') || connectionId;
}

const fullNameOf = (option: ModelOption) => `${option.modelName} (${connectionCaption(option)})`;

/** Menu entries for all models. */
export function modelItems(translate: Translate, choices: ModelChoices): ReactElement[] {
  return [defaultItem(translate, choices), ...listItems(translate, choices)];
}

/** Menu entries for the models that a prompt recommends. */
export function promptModelItems(translate: Translate, choices: ModelChoices): ReactElement[] {
  // These models stand in one list without group headings, so each gets its full name with the
  // connection in a single line. Loading and errors are not looked at here; an empty list shows
  // the hint.
  const { modelOptions } = choices;
  return [
    ...(modelOptions.length > 0
      ? modelOptions.map((option) => modelItem(translate, choices, option, fullNameOf(option)))
      : [messageItem('none', translate('prompts.selector.promptModelsHint'))]),
    <Divider key="after the models" />,
    defaultItem(translate, choices),
  ];
}

function listItems(translate: Translate, choices: ModelChoices): ReactElement[] {
  const { isModelLoading, modelError, modelOptions } = choices;
  // The order of the checks matters. Loading hides an earlier error, and an error is shown in
  // place of any models that are still in the list. Only after both does an empty list mean that
  // there are no models.
  if (isModelLoading) {
    return [
      <MenuItem key="loading" disabled>
        <ListItemIcon>
          <CircularProgress size={16} />
        </ListItemIcon>
        {translate('prompts.selector.fetchingModels')}
      </MenuItem>,
    ];
  }
  if (modelError) return [messageItem('error', modelError, 'error.main')];
  if (modelOptions.length === 0) return [messageItem('none', translate('prompts.selector.noCachedModels'))];

  // Models for which tool support is unknown go to "other", as only `true` counts. Empty groups
  // are removed before the index is used below, so a divider appears only between two groups and
  // not above a single one.
  const groups = [
    { name: 'tools', options: modelOptions.filter(({ traits }) => traits.supportsTools === true) },
    { name: 'other', options: modelOptions.filter(({ traits }) => traits.supportsTools !== true) },
  ].filter(({ options }) => options.length > 0);
  return groups.flatMap(({ name, options }, index) => [
    ...(index > 0 ? [<Divider key={`before ${name}`} />] : []),
    <ListSubheader key={name} sx={{ lineHeight: 2.5 }}>
      {translate(`prompts.selector.modelGroups.${name}`)}
    </ListSubheader>,
    ...options.map((option) => modelItem(translate, choices, option)),
  ]);
}

const messageItem = (key: string, text: string, color?: string) => (
  <MenuItem key={key} disabled sx={{ whiteSpace: 'normal', ...(color && { color }) }}>
    {text}
  </MenuItem>
);

/**
 * With `fullName`, the connection is already part of the name, so the second line is left out. The
 * error dot has no text of its own. The entry therefore gets a spoken label that repeats the full
 * name and adds the warning, which replaces the label read from its content.
 */
function modelItem(translate: Translate, choices: ModelChoices, option: ModelOption, fullName?: string) {
  const warning = option.providerHasError ? translate('prompts.selector.providerErrorWarning') : null;
  return choiceItem({
    key: option.key,
    name: fullName ?? option.modelName,
    detail: fullName ? undefined : connectionCaption(option),
    mark: warning ? (
      <Tooltip title={warning}>
        <Box component="span" sx={errorDot} />
      </Tooltip>
    ) : null,
    label: warning ? `${fullNameOf(option)}. ${warning}` : undefined,
    isChosen: option.key === choices.selectedModelKey,
    onChoose: () => choices.onSelectModel(option.key),
  });
}

/**
 * Counts as chosen for null and also for an empty key, so one entry is marked even before the
 * writer has picked a model.
 */
const defaultItem = (translate: Translate, { selectedModelKey, onSelectModel }: ModelChoices) =>
  choiceItem({
    key: 'provider default',
    name: translate('prompts.selector.providerDefault'),
    detail: translate('prompts.selector.useDefaultModel'),
    isChosen: !selectedModelKey,
    onChoose: () => onSelectModel(null),
  });

interface Choice {
  key: string;
  name: string;
  detail?: string;
  mark?: ReactElement | null;
  label?: string;
  isChosen: boolean;
  onChoose: () => void;
}

/**
 * Returns the `MenuItem` itself and not a fragment around it, because a MUI menu handles focus and
 * selection through its direct children.
 */
const choiceItem = ({ key, name, detail, mark, label, isChosen, onChoose }: Choice) => (
  <MenuItem
    key={key}
    dense
    role="menuitemradio"
    aria-checked={isChosen}
    aria-label={label}
    selected={isChosen}
    onClick={onChoose}
    sx={{ whiteSpace: 'normal', overflowWrap: 'anywhere' }}
  >
    <ListItemText
      primary={
        <>
          {name}
          {mark}
        </>
      }
      secondary={detail}
      slotProps={{ primary: { variant: 'body2' }, secondary: { variant: 'caption' } }}
    />
    {isChosen && <Check fontSize="small" sx={{ ml: 2 }} />}
  </MenuItem>
);

const errorDot = {
  display: 'inline-block',
  width: 8,
  height: 8,
  ml: 1,
  borderRadius: '50%',
  backgroundColor: 'error.main',
} as const;
