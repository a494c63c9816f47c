/*
 * Shows the models of a prompt as sortable cards, with a notice if there are none and a button to
 * add one. The models come in as a prop, and changes to them leave through `changes`, which is
 * also handed to each card. The only state here is the id of the unfolded card, so at most one is
 * open.
 */
import Add from '@mui/icons-material/Add';
import { Alert, Box, Button, CircularProgress, Typography } from '@mui/material';
import { useEffect, useState } from 'react';
import { useNotify } from 'react-admin';
import type { PromptModel } from '#shared/records/prompts';
import { useTexts } from '../../i18n/use-texts';
import { SortableList } from '../../kit/sorting/SortableList';
import { useModels } from '../use-models';
import { modelHandle, PromptModelCard } from './PromptModelCard';
import { defaultModelChoice, type PromptModelDraft } from './prompt-model';

/** Changes to the models of a prompt. All report their errors to the writer, except `update`, which rejects. */
export interface PromptModelChanges {
  /**
   * The notice is passed for a copy and left out for a new entry.
   */
  create: (model: PromptModelDraft, notice?: 'Cloned') => unknown;
  /**
   * Takes all editable fields, not only the changed ones.
   */
  update: (id: string, model: PromptModelDraft, undoGroupId: string) => Promise<void>;
  remove: (id: string) => void;
  /**
   * Takes the whole list in its new order.
   */
  reorder: (models: PromptModel[]) => void;
}

interface PromptModelListProps {
  models: PromptModel[];
  changes: PromptModelChanges;
}

/** The models that a prompt recommends, each with its own settings. */
export function PromptModelList({ models, changes }: PromptModelListProps) {
  const notify = useNotify();
  const { enabledConnections, availabilityMap, isModelLoading, modelError } = useModels();
  const [expandedId, setExpandedId] = useExpanded(models);
  const text = useTexts('prompts.models');

  const add = () => {
    // Null only if no connection is enabled. A connection without enabled models still gives an
    // entry, with null as its model. The name stays empty, so the card shows the label of the
    // model as its title.
    const first = defaultModelChoice(enabledConnections, availabilityMap);
    if (first) changes.create({ name: '', settings: {}, ...first });
    else notify(text('needsProvider'), { type: 'warning' });
  };
  // The notice waits for the end of loading, since until then a missing provider could not be told
  // from one still to come.
  return (
    <>
      {models.length === 0 && !isModelLoading && (
        <Alert severity={modelError ? 'error' : 'info'} role="status" sx={{ mb: 2 }}>
          {modelError || text(enabledConnections.length > 0 ? 'none' : 'noProviders')}
        </Alert>
      )}
      <SortableList
        list={models}
        setList={changes.reorder}
        group="prompt-models"
        handle={modelHandle}
        swapThreshold={0.65}
      >
        {models.map((model) => (
          <PromptModelCard
            key={model.id}
            model={model}
            changes={changes}
            isExpanded={model.id === expandedId}
            onToggle={() => setExpandedId(model.id === expandedId ? null : model.id)}
          />
        ))}
      </SortableList>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, mt: 1 }}>
        <Button
          variant="outlined"
          startIcon={<Add />}
          disabled={isModelLoading || Boolean(modelError)}
          onClick={add}
        >
          {text('addModel_action_command')}
        </Button>
        {isModelLoading && (
          <>
            <CircularProgress size={16} />
            <Typography variant="body2">{text('loadingProviders')}</Typography>
          </>
        )}
      </Box>
    </>
  );
}

/** Expands the last model at first, and after a change of the list if no model is expanded. */
function useExpanded(models: PromptModel[]) {
  // Null while all cards are folded.
  const [expandedId, setExpandedId] = useState<string | null>(null);
  // A string such as 'a,b' changes when entries are added, removed or moved, but not when one is
  // edited.
  const ids = models.map(({ id }) => id).join();
  // biome-ignore lint/correctness/useExhaustiveDependencies: only changes of the list count, not clicks on a card
  useEffect(() => {
    // If c is open in a, b, c and gets removed, b opens. If b is open and d is added, b stays
    // open. An empty list gives null.
    if (!models.some(({ id }) => id === expandedId)) setExpandedId(models.at(-1)?.id ?? null);
  }, [ids]);
  return [expandedId, setExpandedId] as const;
}
