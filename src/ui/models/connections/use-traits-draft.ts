/*
 * Keeps edited traits in memory until they are stored, and reports their state to the saving
 * register under a key for each model. An edit replaces the draft and marks it dirty. Both the
 * registered handler and `save` run the same `store`, which writes or removes the overrides,
 * reloads the models and then drops the draft.
 */
import { useQueryClient } from '@tanstack/react-query';
import { useEffect, useRef, useState } from 'react';
import { useNotify } from 'react-admin';
import { isEmptyModelTraits } from '#shared/models/traits';
import type { ModelTraits } from '#shared/records/models';
import { bridge } from '../../kit/bridge';
import { useSavingRegister } from '../../kit/saving/SavingStatusProvider';
import { MODELS_QUERY_KEY } from '../use-models';

interface OverriddenModel {
  connectionId: string;
  modelId: string;
  stored?: ModelTraits;
}

/**
 * The writer's unsaved corrections to the traits of a model. They are saved when the window closes, and discarded when
 * only the editor closes.
 */
export function useTraitsDraft({ connectionId, modelId, stored }: OverriddenModel) {
  const notify = useNotify();
  const client = useQueryClient();
  const { reportStatus, registerSaveHandler } = useSavingRegister();
  const [draft, setDraft] = useState<ModelTraits | null>(null);
  const statusKey = `llm-provider-traits-${connectionId}-${modelId}`;

  // Without a draft there is nothing to write, so it resolves at once and `save` reports success.
  const store = async () => {
    if (!draft) return;
    const overrides = withoutUnusedTag(draft);
    const model = { providerId: connectionId, modelId };
    reportStatus(statusKey, 'saving');
    try {
      // Traits that say nothing are removed rather than stored as an empty entry.
      if (isEmptyModelTraits(overrides)) await bridge.llmProviderModelOverrides.remove(model);
      else await bridge.llmProviderModelOverrides.upsert({ ...model, overrides });
    } catch (error) {
      console.error('Failed to save model trait overrides', error);
      reportStatus(statusKey, 'error');
      // The error is passed on so that callers learn of it: `save` turns it into false. The draft
      // is kept, so the edits can be stored again.
      throw error;
    }
    // The reload comes before the draft is dropped. Otherwise `traits` would fall back to the old
    // stored values for a moment.
    await client.invalidateQueries({ queryKey: [MODELS_QUERY_KEY] });
    setDraft(null);
    reportStatus(statusKey, 'saved');
  };
  // The handler is registered once for each key, but `store` closes over the draft of its render.
  // Going through the ref makes the handler save the latest draft.
  const latest = useRef(store);
  latest.current = store;
  useEffect(() => registerSaveHandler(statusKey, () => latest.current()), [registerSaveHandler, statusKey]);

  // An empty draft still wins over the stored traits, so clearing them all is shown and saved.
  return {
    traits: draft ?? stored ?? {},
    change(traits: ModelTraits) {
      setDraft(traits);
      reportStatus(statusKey, 'dirty');
    },
    /** Returns whether the corrections were saved. */
    save: () =>
      store().then(
        () => true,
        () => {
          notify('ai.providers.dialog.modelTraits.notifications.saveError', { type: 'error' });
          return false;
        },
      ),
  };
}

/** Removes the reasoning tag unless the model uses one. */
function withoutUnusedTag({ reasoningTag, ...traits }: ModelTraits): ModelTraits {
  // One filled end is enough to keep the tag. With another wrapper, or with both ends empty, it is
  // left out.
  const isTagged = traits.reasoningWrapper === 'think-tag' && (reasoningTag?.start || reasoningTag?.end);
  return isTagged ? { ...traits, reasoningTag } : traits;
}
