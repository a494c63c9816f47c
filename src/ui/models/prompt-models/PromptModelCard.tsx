/*
 * Shows one recommended model as a card that can be dragged, cloned, deleted and unfolded. Edits
 * go into an autosaved draft, which is sent through `changes.update`. The header, the fields and
 * the cloning all read this draft and not the stored model, so they include edits that are not
 * saved yet. Which card is unfolded is decided by the list.
 */
import ContentCopy from '@mui/icons-material/ContentCopyOutlined';
import Delete from '@mui/icons-material/DeleteOutline';
import { Box, ButtonBase, Card, Collapse, IconButton, Typography } from '@mui/material';
import { useMemo, useState } from 'react';
import { useNotify } from 'react-admin';
import { promptModels } from '#shared/channels/prompts';
import type { PromptModel } from '#shared/records/prompts';
import { isSameValue } from '#shared/same-value';
import { useTexts } from '../../i18n/use-texts';
import { Tooltip } from '../../kit/look/Tooltip';
import { DeletionDialog } from '../../kit/notices/DeletionDialog';
import { useAutosave } from '../../kit/saving/autosave';
import { requestOf } from '../../kit/saving/unsent-requests';
import { DragHandle } from '../../kit/sorting/DragHandle';
import { useModels } from '../use-models';
import { ModelChoice } from './ModelChoice';
import { ModelSettingRows } from './ModelSettingRows';
import type { PromptModelChanges } from './PromptModelList';
import { connectionDisplayName, modelDisplayLabel, type PromptModelDraft } from './prompt-model';

/**
 * Set as the class of the drag handle here and passed to `SortableList` as its `handle`. Both must
 * use the same name, or the cards cannot be dragged.
 */
export const modelHandle = 'model-drag-handle';

interface PromptModelCardProps {
  model: PromptModel;
  changes: PromptModelChanges;
  isExpanded: boolean;
  onToggle: () => void;
}

/** A model that a prompt recommends. Unfolded, the card shows the fields to change it. */
export function PromptModelCard({ model, changes, isExpanded, onToggle }: PromptModelCardProps) {
  const notify = useNotify();
  const text = useTexts('prompts.modelEditor');
  const { id, name, connectionId, modelId, settings } = model;
  // Stays the same object until one of the four fields changes. The other fields of the record are
  // left out, because the draft holds only what can be edited here.
  const stored = useMemo(
    () => ({ name, connectionId, modelId, settings }),
    [name, connectionId, modelId, settings],
  );
  // The key contains the id, so each card has a save status of its own.
  const draft = useAutosave<PromptModelDraft>({
    statusKey: `prompt-model-${id}`,
    stored,
    isSame: isSameValue,
    delay: 400,
    // The promise is returned because `update` rejects instead of reporting its errors. The writer
    // gets the message from `onFailure`.
    save: (edited, undoGroupId) => changes.update(id, edited, undoGroupId),
    // Describes the same change as a request, with the undo group as a field of the data and not
    // as an argument.
    asRequest: (edited, __undoGroupId) => requestOf(promptModels.update, id, { ...edited, __undoGroupId }),
    onFailure: (message) => notify(message, { type: 'warning' }),
  });
  /** Saves a choice from a menu at once. Only typed text is saved with a delay. */
  const choose = (chosen: PromptModelDraft) => {
    // The order matters: `saveNow` takes no draft, so the choice has to be in place before.
    draft.change(chosen);
    draft.saveNow();
  };
  const remove = () => {
    // Comes first, so that an edit still waiting for its delay is not sent for an entry that is
    // gone.
    draft.discard();
    changes.remove(id);
  };
  // `ModelChoice` hands over a whole draft, but the settings are put into the current draft by a
  // function. A name typed just before is thus kept when a number changes.
  return (
    <Card variant="outlined" sx={{ mb: 1 }}>
      <Header
        draft={draft.value}
        isExpanded={isExpanded}
        onToggle={onToggle}
        onClone={() =>
          changes.create(
            { ...draft.value, name: text('copyName', { name: draft.value.name }).trim() },
            'Cloned',
          )
        }
        onDelete={remove}
      />
      <Collapse in={isExpanded} unmountOnExit>
        <Box sx={{ display: 'grid', gap: 2, p: 2, pt: 1 }}>
          <ModelChoice
            entryId={id}
            draft={draft.value}
            onType={draft.change}
            focusHandlers={draft.focusHandlers}
            onChoose={choose}
          />
          <ModelSettingRows
            settings={draft.value.settings}
            onChange={(settings) => draft.change((current) => ({ ...current, settings }))}
            focusHandlers={draft.focusHandlers}
          />
        </Box>
      </Collapse>
    </Card>
  );
}

interface HeaderProps {
  draft: PromptModelDraft;
  isExpanded: boolean;
  onToggle: () => void;
  onClone: () => void;
  /**
   * Called by the dialog, after the writer was asked, and not by the button itself.
   */
  onDelete: () => void;
}

function Header({ draft, isExpanded, onToggle, onClone, onDelete }: HeaderProps) {
  const translate = useTexts();
  const { enabledConnections } = useModels();
  const [isAsking, setAsking] = useState(false);
  // Undefined for a connection that is not enabled. The second line then names an unknown
  // provider, followed by the bare model id if there is one.
  const connection = enabledConnections.find(({ id }) => id === draft.connectionId);
  const model = modelDisplayLabel(translate, draft, connection);
  // A blank name counts as none. With the name ' ' and a model called Alpha, the title is Alpha.
  const title = draft.name.trim() || model;
  const text = useTexts('prompts.modelEditor');
  // The handle and the icon buttons stand beside the `ButtonBase`, because HTML allows no button
  // inside a button, and their clicks would also fold the card. `minWidth: 0` lets long titles
  // shrink to an ellipsis.
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.5, p: 1 }}>
      <DragHandle className={modelHandle} label={title} />
      <ButtonBase
        aria-expanded={isExpanded}
        onClick={onToggle}
        sx={{ display: 'block', flex: 1, minWidth: 0, textAlign: 'left', borderRadius: 1, p: 0.5 }}
      >
        <Typography variant="subtitle2" noWrap>
          {title}
        </Typography>
        <Typography variant="body2" color="text.secondary" noWrap>
          {`${connectionDisplayName(translate, connection)} • ${model}`}
        </Typography>
      </ButtonBase>
      <Tooltip title={translate('prompts.modelEditor.cloneModel', { context: 'action_command' })}>
        <IconButton size="small" onClick={onClone}>
          <ContentCopy fontSize="small" />
        </IconButton>
      </Tooltip>
      <Tooltip title={translate('prompts.modelEditor.deleteModel', { context: 'action_command' })}>
        <IconButton size="small" onClick={() => setAsking(true)}>
          <Delete fontSize="small" />
        </IconButton>
      </Tooltip>
      {isAsking && (
        <DeletionDialog
          question={text('deleteQuestion')}
          action={translate('prompts.modelEditor.deleteModel', { context: 'action_command' })}
          onDelete={onDelete}
          onClose={() => setAsking(false)}
        />
      )}
    </Box>
  );
}
